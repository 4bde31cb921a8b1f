/*
 * Connects the pages' messages to functions that the main process registers under a channel name.
 * Once attach is called on a window, a call runs one handler and its result or error goes back
 * under the same id, while a send runs a listener and gets no answer. Registering a second
 * function under a channel name replaces the first.
 */
import { userMessageOf } from '../road/user-message.ts';
import type { MainWindow } from '../shell/window.ts';
import type { WindowSession } from '../shell/session.ts';
import type { Channels, DesktopChannel } from '../shell/types.ts';

interface Handler {
  refusal: string;
  answer(...args: unknown[]): unknown;
}

/**
 * The channels through which pages call the main process. A call is refused unless it comes from the main window's main frame
 * while that shows the cloud's origin.
 */
export function createChannels(
  getWindow: () => MainWindow | null,
  session: Pick<WindowSession, 'fetchBytes'>,
): Channels & { attach(window: MainWindow): void } {
  const handlers = new Map<string, Handler>();
  const listeners = new Map<string, (value: unknown) => void>();

  async function answer(channel: string, args: unknown[], trusted: boolean): Promise<unknown> {
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    if (!trusted) throw new Error(handler.refusal);
    return handler.answer(...args.map(session.fetchBytes));
  }

  return {
    handle(channel, refusal, answer) {
      handlers.set(channel, { refusal, answer: answer as Handler['answer'] });
    },
    listen: (channel, on) => void listeners.set(channel, on),
    // Without a window the push is dropped; nothing is queued for a later one.
    push: (channel: DesktopChannel, value) => getWindow()?.push(channel, value),

    attach(window) {
      window.on('message', async (message, trusted) => {
        // An untrusted send is dropped in silence, since nobody waits for it. An untrusted call
        // still goes on to answer, which throws the handler's refusal, so the caller gets an error
        // and doesn't wait forever.
        if (message.type === 'send' && trusted) listeners.get(message.channel)?.(message.value);
        if (message.type !== 'call') return;
        const { id, channel, args } = message;
        try {
          window.deliver({ type: 'answer', id, value: await answer(channel, args, trusted) });
        } catch (error) {
          const text = userMessageOf(error, String(error));
          window.deliver({ type: 'answer', id, error: `Error invoking remote method '${channel}': Error: ${text}` });
        }
      });
    },
  };
}
