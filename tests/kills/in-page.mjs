/**
 * Runs in every frame before the page's own scripts. Holds back the database write during which the test kills the program, and
 * tells whether the page is waiting for something. All frames share `top.killProbe`. The function is sent to pages as text, so it
 * can't use anything from outside.
 */
export function probePage(advanceClock, first) {
  if (top === window) window.killProbe = { ahead: 0, aim: null, hit: null, ...first };
  let shared;
  try {
    shared = top.killProbe;
  } catch {
    return;
  }
  if (!shared) return;

  const frame = { waiting: 0, runTimers: advanceClock(() => shared.ahead, 1000) };
  window.killProbeFrame = frame;
  if (top === window) {
    const below = view => [view.killProbeFrame, ...Array.from({ length: view.length }, (_, index) => below(view[index])).flat()];
    const frames = () => below(window).filter(Boolean);
    shared.isIdle = () => frames().every(one => !one.waiting);
    shared.runTimers = () => frames().map(one => one.runTimers());
  }

  const { fetch } = window;
  window.fetch = (...values) => {
    frame.waiting++;
    return fetch(...values).finally(() => frame.waiting--);
  };

  const held = new WeakMap();
  const { transaction } = IDBDatabase.prototype;
  IDBDatabase.prototype.transaction = function (...values) {
    const made = transaction.apply(this, values);
    frame.waiting++;
    made.addEventListener('abort', () => frame.waiting--);
    // This listener comes first, so it can hide the end of a held write from the page's own listeners.
    made.addEventListener('complete', event => {
      frame.waiting--;
      if (held.get(made) !== 'after') return;
      event.stopImmediatePropagation();
      shared.hit = { durability: made.durability };
    });
    return made;
  };
  const { commit } = IDBTransaction.prototype;
  IDBTransaction.prototype.commit = function () {
    if (held.get(this) !== 'before') commit.call(this);
  };

  const fits = (aim, store, value) =>
    aim.database === store.transaction.db.name && (!aim.store || aim.store === store.name) && (!aim.holds || aim.holds(value));
  // A transaction commits only when it has nothing more to do.
  const keepOpen = store => store.count(0).addEventListener('success', () => keepOpen(store));
  for (const name of ['put', 'add']) {
    const real = IDBObjectStore.prototype[name];
    IDBObjectStore.prototype[name] = function (...values) {
      const request = real.apply(this, values);
      const { aim } = shared;
      if (!aim || !fits(aim, this, values[0]) || aim.skip-- > 0) return request;
      shared.aim = null;
      held.set(this.transaction, aim.when);
      if (aim.when === 'before') {
        keepOpen(this);
        shared.hit = { durability: this.transaction.durability };
      }
      return request;
    };
  }
}
