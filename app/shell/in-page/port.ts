// Connects the bridges, which run in the page's own world, to the main process.
import { type FromPage, PRIVATE_PATHS, type SentAhead, type ToPage } from '../messages.ts';
import { isMain, tell } from './guard.ts';

declare global {
  /** The main process calls this function in this isolated world. */
  var deliver: (message: ToPage) => void;
}

/** One call of a bridge, as the page's own world sends it. */
export interface BridgeCall {
  id: number;
  channel: string;
  args: unknown[];
}

const listeners = new Map<string, (value: unknown) => void>();
/** Registers a listener for messages that the main process pushes to this script. */
export const onPush = (channel: string, listener: (value: unknown) => void): void => void listeners.set(channel, listener);
export const send = (channel: string, value?: unknown): void => tell({ type: 'send', channel, value });

/** Sends bytes ahead, as the body of a request. As text in a message they would block the page. */
async function sendAhead(value: unknown): Promise<unknown> {
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value) || value instanceof Blob) {
    const reply = await fetch(PRIVATE_PATHS.bytes, { method: 'POST', body: new Blob([value as BlobPart]) });
    return { $bytes: await reply.text() } satisfies SentAhead;
  }
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return value;
  return Object.fromEntries(await Promise.all(Object.entries(value).map(async ([key, part]) => [key, await sendAhead(part)])));
}

if (isMain) {
  let bridges: MessagePort | undefined;
  globalThis.deliver = message => {
    if (message.type === 'push') listeners.get(message.channel)?.(message.value);
    bridges?.postMessage(message);
  };
  addEventListener(
    'message',
    function take(event) {
      if (event.data !== 'desktop-port' || event.source !== window) return;
      event.stopImmediatePropagation();
      removeEventListener('message', take, true);
      bridges = event.ports[0]!;
      bridges.onmessage = async ({ data }: MessageEvent<BridgeCall>) => {
        const { id, channel } = data;
        try {
          const args = await Promise.all(data.args.map(sendAhead));
          tell({ type: 'call', id, channel, args } satisfies FromPage);
        } catch {
          // The main process never got the call, so it can't answer.
          bridges?.postMessage({ type: 'answer', id, error: '连接中断，请重试' } satisfies ToPage);
        }
      };
      tell({ type: 'ready' });
    },
    true,
  );
}
