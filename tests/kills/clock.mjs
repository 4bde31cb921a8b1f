/**
 * Lets a page or the main process be `ahead()` milliseconds later than the machine. The function that it returns runs the timers
 * of at least `leastMs` that have become due that way. Its text is also sent into pages, so it uses nothing from outside.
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
