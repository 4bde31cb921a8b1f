// Runs the actions of buttons, one at a time. Presses during a running action are ignored: if they waited, a double click would
// run the same action twice.

export interface Actions {
  readonly busy: boolean;
  /** Returns false if another action was running or this one failed. */
  run(work: () => unknown): Promise<boolean>;
}

interface ActionOptions {
  /** Called when an action begins and when it has ended, to redraw. */
  onChange?(busy: boolean): void;
  report(error: unknown): void;
}

export function createActions({ onChange, report }: ActionOptions): Actions {
  let busy = false;
  return {
    get busy() {
      return busy;
    },
    async run(work) {
      if (busy) return false;
      busy = true;
      try {
        onChange?.(true);
        await work();
        return true;
      } catch (error) {
        report(error);
        return false;
      } finally {
        busy = false;
        onChange?.(false);
      }
    },
  };
}
