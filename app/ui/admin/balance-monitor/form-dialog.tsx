/*
 * Opens a console dialog around a form whose fields and buttons come from the caller. Submitting
 * goes through run(), which callers also receive for operations of their own, so both share one
 * lock and one message line. While an operation runs, the form is disabled and the monitor counts
 * it.
 */
import type { ComponentChildren } from 'preact';
import { failed, Group } from '../forms/controls.tsx';
import { type Message, openConsoleDialog, StatusLine, submitting } from '../frame/parts.tsx';
import type { BalanceMonitor } from './monitor.ts';

interface FormDialogOptions {
  id: string;
  title: string;
  line?: string;
  fields(): ComponentChildren;
  buttons(close: () => void): ComponentChildren;
  submit(): Promise<unknown>;
  unsaved(): boolean;
  onClose?(): void;
}

/** A dialog with a form in which one operation runs at a time. A failure leaves it open with what was typed. */
export function openFormDialog(
  monitor: BalanceMonitor,
  { id, title, line, fields, buttons, submit, unsaved, onClose }: FormDialogOptions,
) {
  let busy = false;
  let message: Message | null = null;

  /** If `work` returns a text, it is shown as a success message. */
  async function run(work: () => Promise<unknown>): Promise<void> {
    // Returns silently, so a second click neither queues nor repeats the operation.
    if (busy) return;
    busy = true;
    message = null;
    // A counter instead of a flag, since other operations may overlap with this one. Each increase
    // is matched below, because the `catch` lets a failed `work` reach the decrease too.
    monitor.operations += 1;
    monitor.redraw();
    try {
      const text = await work();
      if (typeof text === 'string') message = { text, kind: 'ok' };
    } catch (error) {
      message = failed(error);
    }
    busy = false;
    monitor.operations -= 1;
    monitor.redraw();
  }

  const body = (close: () => void) => (
    <form aria-busy={busy} onSubmit={submitting(() => run(submit))}>
      <div class="dialog-scroll">
        <Group disabled={busy}>{fields()}</Group>
      </div>
      <StatusLine message={message} />
      <fieldset class="actions" disabled={busy}>
        {buttons(close)}
      </fieldset>
    </form>
  );

  const { finish } = openConsoleDialog(monitor, {
    id,
    class: 'medium',
    dismiss: 'escape',
    busy: () => busy,
    unsaved,
    onClose,
    content: close => ({ title, line, body: body(close) }),
  });
  // run() doesn't close the dialog after success; a caller that wants that uses `finish`.
  return { run, finish };
}
