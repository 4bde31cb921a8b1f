/**
 * Sets the clock of a page or the main process `ahead()` milliseconds ahead of the machine's. Returns a function that runs the
 * timers which are due by that clock. Timers shorter than `leastMs` keep the machine's time. The text of `advanceClock` is also
 * sent into pages, so it may use nothing that is declared outside it.
 */
export function advanceClock(ahead, leastMs) {
  const RealDate = Date;
  const now = () => RealDate.now() + ahead();
  globalThis.Date = new Proxy(RealDate, {
    construct: (target, values, made) => Reflect.construct(target, values.length ? values : [now()], made),
    get: (target, name) => (name === 'now' ? now : target[name]),
  });

  const timers = new Map();
  const clear = globalThis.clearTimeout.bind(globalThis);
  for (const name of ['setTimeout', 'setInterval']) {
    const real = globalThis[name];
    const repeats = name === 'setInterval';
    const set = (callback, ms, ...values) => {
      if (!(ms >= leastMs)) return real(callback, ms, ...values);
      const timer = {
        due: now() + ms,
        run() {
          timer.due = now() + ms;
          if (!repeats) globalThis.clearTimeout(id);
          callback(...values);
        },
      };
      const id = real(timer.run, ms);
      timers.set(id, timer);
      return id;
    };
    globalThis[name] = Object.assign(set, real);
  }
  globalThis.clearTimeout = globalThis.clearInterval = id => {
    timers.delete(id);
    clear(id);
  };
  return () => {
    for (const [id, timer] of [...timers]) if (timers.has(id) && timer.due <= now()) timer.run();
  };
}
