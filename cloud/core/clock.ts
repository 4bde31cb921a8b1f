/** The simulated cloud's own time, which decides how far its tasks are. Tests can move this time or let it run faster. */
export interface Clock {
  now(): number;
  /** Waits in the cloud's time: a clock that runs a hundred times faster waits a hundredth. */
  sleep(ms: number): Promise<void>;
  speed: number;
  advance(ms: number): void;
}

export function createClock(o: { speed?: number; at?: number } = {}): Clock {
  let speed = o.speed ?? 1;
  let since = Date.now();
  let base = o.at ?? since;
  const sleepers = new Set<{ due: number; timer?: ReturnType<typeof setTimeout>; wake(): void }>();
  const now = () => base + (Date.now() - since) * speed;

  /** Ends the waits that are due, and sets new timers for the others. */
  const settle = () => {
    for (const sleeper of sleepers) {
      clearTimeout(sleeper.timer);
      const left = sleeper.due - now();
      if (left <= 0) sleeper.wake();
      else sleeper.timer = setTimeout(settle, Math.min(Math.ceil(left / speed), 2 ** 31 - 1));
    }
  };

  return {
    now: () => Math.floor(now()),
    sleep: ms =>
      ms <= 0
        ? Promise.resolve()
        : new Promise(done => {
            const sleeper = {
              due: now() + ms,
              wake: () => {
                sleepers.delete(sleeper);
                done();
              },
            };
            sleepers.add(sleeper);
            settle();
          }),
    get speed() {
      return speed;
    },
    set speed(value) {
      base = now();
      since = Date.now();
      speed = Math.max(value, 0.000_001);
      settle();
    },
    advance(ms) {
      base += ms;
      settle();
    },
  };
}
