// Runs the video page's own code without a window, with a database in memory, the simulated cloud, and a clock that tests move.
// A test can kill the page at any request or write. The next page then finds what was stored.
import { join } from 'node:path';
import { build } from 'esbuild';
import { IDBFactory } from 'fake-indexeddb';
import { JSDOM } from 'jsdom';
import { createCloud, type SimulatedCloud } from '../cloud/index.ts';
import { SAMPLE_PASSWORD } from '../cloud/account/accounts.ts';
import type { Pace } from '../cloud/video/tasks.ts';
import { type Client, client } from '../cloud/test-client.ts';
import type { ReferenceImageItem } from '../app/ui/video/tasks/record.ts';

// Node.js 20 doesn't have this function; the browsers that show the pages do.
(Promise as { withResolvers?: unknown }).withResolvers ??= <T>() => {
  let resolve!: (value: T | PromiseLike<T>) => void;
  let reject!: (reason?: unknown) => void;
  const promise = new Promise<T>((yes, no) => {
    resolve = yes;
    reject = no;
  });
  return { promise, resolve, reject };
};

const folder = join(import.meta.dirname, '../app/ui/video');
const MODULES = {
  storage: 'storage.ts',
  account: 'account/state.ts',
  list: 'tasks/state.ts',
  tables: 'models/state.ts',
  models: 'models/catalog.ts',
  prices: 'models/prices.ts',
  selects: 'models/selects.ts',
  loading: 'models/loading.ts',
  queue: 'submit/queue.ts',
  obstacles: 'submit/batch/obstacles.ts',
  clearing: 'list/clearing.ts',
  accountChange: 'account-change.ts',
  generation: 'submit/generate.ts',
  regeneration: 'submit/regeneration.ts',
  entries: 'tasks/entries.ts',
  historySync: 'tasks/history-sync.ts',
  order: 'tasks/order.ts',
  ownership: 'tasks/ownership.ts',
  polling: 'tasks/polling.ts',
  record: 'tasks/record.ts',
  recovery: 'tasks/recovery.ts',
  removal: 'tasks/removal.ts',
  restore: 'tasks/restore.ts',
  selection: 'tasks/selection.ts',
} as const;

interface PageModules {
  storage: typeof import('../app/ui/video/storage.ts');
  account: typeof import('../app/ui/video/account/state.ts');
  list: typeof import('../app/ui/video/tasks/state.ts');
  tables: typeof import('../app/ui/video/models/state.ts');
  models: typeof import('../app/ui/video/models/catalog.ts');
  prices: typeof import('../app/ui/video/models/prices.ts');
  selects: typeof import('../app/ui/video/models/selects.ts');
  loading: typeof import('../app/ui/video/models/loading.ts');
  queue: typeof import('../app/ui/video/submit/queue.ts');
  obstacles: typeof import('../app/ui/video/submit/batch/obstacles.ts');
  clearing: typeof import('../app/ui/video/list/clearing.ts');
  accountChange: typeof import('../app/ui/video/account-change.ts');
  generation: typeof import('../app/ui/video/submit/generate.ts');
  regeneration: typeof import('../app/ui/video/submit/regeneration.ts');
  entries: typeof import('../app/ui/video/tasks/entries.ts');
  historySync: typeof import('../app/ui/video/tasks/history-sync.ts');
  order: typeof import('../app/ui/video/tasks/order.ts');
  ownership: typeof import('../app/ui/video/tasks/ownership.ts');
  polling: typeof import('../app/ui/video/tasks/polling.ts');
  record: typeof import('../app/ui/video/tasks/record.ts');
  recovery: typeof import('../app/ui/video/tasks/recovery.ts');
  removal: typeof import('../app/ui/video/tasks/removal.ts');
  restore: typeof import('../app/ui/video/tasks/restore.ts');
  selection: typeof import('../app/ui/video/tasks/selection.ts');
}

const dom = new JSDOM();

/** The globals that the page's code gets. Each one hides Node's own global of the same name. */
type Box = Record<string, unknown>;
let compiled: Promise<(box: Box) => PageModules> | undefined;

async function compile() {
  const contents = Object.entries(MODULES)
    .map(([name, file]) => `export * as ${name} from './${file}';`)
    .join('\n');
  const { outputFiles } = await build({
    stdin: { contents, resolveDir: folder, loader: 'ts' },
    bundle: true,
    write: false,
    outdir: '/',
    format: 'iife',
    globalName: 'boxed',
    jsx: 'automatic',
    jsxImportSource: 'preact',
    loader: { '.svg': 'text', '.css': 'empty' },
    logLevel: 'error',
  });
  const code = `${outputFiles[0]!.text}\nreturn boxed;`;
  // The DOM classes that the page's code names, such as HTMLElement.
  const kinds = Object.getOwnPropertyNames(dom.window).filter(name => /^[A-Z]\w+$/.test(name) && !(name in globalThis));
  const known = Object.fromEntries(kinds.filter(name => code.includes(name)).map(name => [name, Reflect.get(dom.window, name)]));
  return (box: Box) => {
    const all = { ...known, ...box };
    return new Function(...Object.keys(all), code)(...Object.values(all)) as PageModules;
  };
}

/** A clock with timers. It moves only when a test lets time pass. */
class FakeClock {
  now = Date.UTC(2026, 0, 5, 8);
  private next = 1;
  private timers = new Map<number, { due: number; run: () => void }>();

  set(run: () => void, ms = 0): number {
    this.timers.set(this.next, { due: this.now + Math.max(0, Number(ms) || 0), run });
    return this.next++;
  }
  clear(id: number): void {
    this.timers.delete(id);
  }
  /** Fires the earliest timer that is due by `until`. Returns false if there is none. */
  step(until: number): boolean {
    let first: [id: number, due: number, run: () => void] | undefined;
    for (const [id, { due, run }] of this.timers) if (due <= until && (!first || due < first[1])) first = [id, due, run];
    if (!first) return false;
    this.timers.delete(first[0]);
    this.now = Math.max(this.now, first[1]);
    first[2]();
    return true;
  }
}

const immediate = () => new Promise<void>(resolve => setImmediate(resolve));
const never = () => new Promise<never>(() => {});

export interface Page extends PageModules {
  readonly dead: boolean;
  /** How often the list had to be drawn again, and how many database transactions have completed. */
  drawn: number;
  written: number;
  diskFull: boolean;
  window: Record<string, unknown>;
  document: Document;
  /** Lets time pass and runs everything that is due. Returns immediately when the page is killed. */
  passTime(ms: number): Promise<void>;
  /**
   * Kills the page at its n-th contact with the cloud or the database from now on. Contacts are: before a request leaves, before
   * its reply arrives, while a transaction runs, and after it has completed. Kills between two contacts would leave the same data
   * in the cloud and the database, so they need no tests.
   */
  killAtContact(contacts: number, options?: { loseWrites?: boolean }): void;
}

export interface World {
  cloud: SimulatedCloud;
  person: Client;
  /** A test may set `now` ahead, as if the computer had been asleep. */
  time: FakeClock;
  /** Starts a page as the program does, for the person who is signed in. */
  open(): Promise<Page>;
  /** Signs in to the browser's session. Pages that are already open get no message about it. */
  signIn(username?: string): Promise<void>;
}

export async function createWorld(
  account = 'demo',
  { pace, withLocks = true }: { pace?: Pace; withLocks?: boolean } = {},
): Promise<World> {
  const time = new FakeClock();
  let sleeping = 0;
  const clock = {
    speed: 1,
    now: () => time.now,
    advance: (ms: number) => void (time.now += ms),
    async sleep(ms: number) {
      if (ms <= 0) return;
      sleeping++;
      await new Promise<void>(resolve => time.set(resolve, ms));
      sleeping--;
    },
  };
  const cloud = createCloud({ clock, pace });
  const person = await client(cloud, account);
  const disk = new IDBFactory();
  const storage = new Map<string, string>();
  const locked = new Map<string, Page>();
  compiled ??= compile();
  const start = await compiled;

  const open = async (): Promise<Page> => {
    let dead = false;
    let contactsLeft = Number.POSITIVE_INFINITY;
    let loseWrites = false;
    let fetching = 0;
    let opening = 0;
    const connections: IDBDatabase[] = [];
    const writing = new Set<IDBTransaction>();

    const kill = () => {
      if (dead) return;
      dead = true;
      for (const tx of writing) {
        try {
          if (loseWrites) tx.abort();
        } catch {}
      }
      for (const db of connections) db.close();
      for (const [name, holder] of locked) if (holder === page) locked.delete(name);
    };
    const countContact = () => {
      if (!dead && --contactsLeft <= 0) kill();
    };

    const boxedFetch = async (input: string | Request, init?: RequestInit): Promise<Response> => {
      const request = new Request(input instanceof Request ? input : new URL(input, cloud.hosts.cloud), init);
      countContact();
      if (dead) return never();
      fetching++;
      try {
        const { signal } = request;
        const aborted = new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
        const reply = await Promise.race([person.fetch(request), aborted]);
        // Read the whole body first, so that the page can't be killed between the start of the reply and its body.
        const whole = new Response(await reply.arrayBuffer(), { status: reply.status, headers: reply.headers });
        countContact();
        return dead ? await never() : whole;
      } finally {
        fetching--;
      }
    };

    const boxedDisk = {
      open(name: string, version?: number) {
        if (dead) throw new Error('dead');
        opening++;
        const request = disk.open(name, version);
        request.addEventListener('error', () => opening--);
        request.addEventListener('success', () => {
          opening--;
          const db = request.result;
          if (dead) return db.close();
          connections.push(db);
          const begin = db.transaction.bind(db);
          db.transaction = (...args: Parameters<IDBDatabase['transaction']>) => {
            if (page.diskFull) throw Object.assign(new Error('full'), { name: 'QuotaExceededError' });
            const tx = begin(...args);
            writing.add(tx);
            tx.addEventListener('abort', () => writing.delete(tx));
            tx.addEventListener('complete', () => {
              writing.delete(tx);
              page.written++;
              countContact();
            });
            countContact();
            return tx;
          };
        });
        return request;
      },
    };

    /** The part of the browser's locks that the pages use: a page gets a lock immediately or not at all. */
    const locks = {
      async request(name: string, _options: object, work: (lock: object | null) => unknown) {
        if (locked.has(name)) return work(null);
        locked.set(name, page);
        await work({ name });
        if (locked.get(name) === page) locked.delete(name);
      },
      query: async () => ({ held: [...locked.keys()].map(name => ({ name })) }),
    };

    const { Event: DomEvent } = dom.window;
    const document = dom.window.document.implementation.createHTMLDocument();
    document.body.innerHTML = '<div id="editor"></div><select id="derodoModel"></select><p id="statusLine"></p>';
    const events = new dom.window.EventTarget();
    const window: Record<string, unknown> = {
      innerWidth: 1440,
      innerHeight: 940,
      crypto,
      addEventListener: events.addEventListener.bind(events),
      removeEventListener: events.removeEventListener.bind(events),
      dispatchEvent: events.dispatchEvent.bind(events),
    };
    const after = (run: () => void, ms?: number) => time.set(() => dead || run(), ms);
    const box: Box = {
      window,
      globalThis: window,
      document,
      Event: DomEvent,
      location: new URL(cloud.hosts.cloud),
      navigator: { onLine: true, ...(withLocks && { locks }) },
      localStorage: {
        getItem: (key: string) => storage.get(key) ?? null,
        setItem: (key: string, value: string) => void (dead || storage.set(key, String(value))),
        removeItem: (key: string) => void (dead || storage.delete(key)),
      },
      indexedDB: boxedDisk,
      fetch: boxedFetch,
      setTimeout: after,
      clearTimeout: (id: number) => time.clear(id),
      Date: class extends Date {
        constructor(...args: [] | [string | number]) {
          super(...((args.length ? args : [time.now]) as [number]));
        }
        static override now = () => time.now;
      },
    };

    /** Waits until the page can only continue when time passes. The cloud delays its replies with the same clock. */
    const quiet = async () => {
      for (let calm = 0; calm < 4 && !dead; ) {
        await immediate();
        calm = writing.size || opening || fetching > sleeping ? 0 : calm + 1;
      }
    };
    const page: Page = {
      ...start(box),
      window,
      document,
      drawn: 0,
      written: 0,
      diskFull: false,
      get dead() {
        return dead;
      },
      async passTime(ms) {
        const end = time.now + ms;
        do await quiet();
        while (!dead && time.step(end));
        if (!dead) time.now = end;
      },
      killAtContact(contacts, options = {}) {
        contactsLeft = contacts;
        loseWrites = options.loseWrites ?? false;
      },
    };
    page.list.taskList.onChange(() => void page.drawn++);
    page.queue.startTaskQueue();

    const { body } = await person.get('/auth/me');
    page.account.authState.set({ authenticated: body.authenticated, user: body.user ?? null });
    void page.accountChange.switchTaskStateForAuth();
    void page.loading.loadDerodoModels({ silent: true });
    const sync = () => {
      page.historySync.syncVisibleTaskHistory();
      after(sync, 15_000);
    };
    after(sync, 15_000);
    return page;
  };

  return {
    cloud,
    person,
    time,
    open,
    async signIn(username = account) {
      await person.post('/auth/login', { username, password: SAMPLE_PASSWORD });
    },
  };
}

/** What a click on "开始生成" does once the composer has been read. */
export function generate(
  page: Page,
  options: { model?: string; prompt?: string; resolution?: string; count?: number; images?: ReferenceImageItem[] } = {},
) {
  const { list, tables, record, queue, models } = page;
  const model = options.model ?? Object.keys(tables.videoModels.modelCapabilities)[0] ?? '';
  const [seconds = 5] = tables.videoModels.modelDurations[model] ?? [];
  const tasks = Array.from({ length: options.count ?? 1 }, (_, index) =>
    record.makeGenerationTask({
      taskNo: list.taskList.takeTaskNo(),
      prompt: options.prompt ?? '雨夜，一盏灯慢慢亮起。',
      fixedPrompt: '',
      requestPrompt: options.prompt ?? '雨夜，一盏灯慢慢亮起。',
      images: options.images ?? [],
      media: [],
      requestIndex: index + 1,
      options: {
        model,
        resolution: options.resolution ?? tables.videoModels.modelVariants[model]?.[0]?.resolution,
        video_aspect_ratio: '16:9',
        duration_ms: seconds * 1000,
        modelName: models.modelDisplayName(model),
      },
    }),
  );
  queue.enqueueTasks(tasks);
  return tasks;
}
