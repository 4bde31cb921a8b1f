/**
 * The page bundles on this computer. A downloaded bundle doesn't change open pages: it is used from the next start on, first on
 * trial. If it fails, the previous pages come back.
 */
import { randomUUID } from 'node:crypto';
import { lstat, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isMissing, readIfIntact, replaceFile, writeRecord } from '../../disk/record-file.ts';
import type { Fetch } from '../../road/fetch.ts';
import { userMessageOf } from '../../road/user-message.ts';
import { readBounded } from '../../rules/bytes.ts';
import { Failure } from '../../rules/failure.ts';
import { type PageBundleManifest, UPDATE_PATHS } from '../../rules/releases.ts';
import { withReply } from '../with-reply.ts';
import { BUNDLED_MANIFEST, digest, hash, MAX_FILE, validateManifest } from './ui-update-core.ts';
import { PUBLIC_KEY, type SignedManifest, verifyUiSignature } from './ui-update-signature.ts';
import { verifyFiles } from './verify-files.ts';

export type UiUpdateStatus =
  | 'idle'
  | 'checking'
  | 'downloading'
  /** A bundle waits for the next start. */
  | 'ready'
  | 'current'
  /** A new bundle is in use, on trial. */
  | 'activating'
  | 'rolled-back'
  /** The published pages are made for another build of the program. */
  | 'incompatible'
  | 'failed';

interface State {
  /** The bundle in use, and the one that comes back if it fails. Null means the installed pages. */
  active: string | null;
  previous: string | null;
  pending: string | null;
  /** The bundle that became active at this start and is still on trial. */
  attempt: string | null;
  /** Bundles that failed, the newest last. */
  blocked: string[];
  /** A bundle from the cloud must be signed at this time or later. */
  highestSignedAt: number;
}

interface UiUpdatesOptions {
  directory: string;
  /** Folder of the installed pages. */
  bundledRoot: string;
  origin: string;
  /** Fingerprint of this build. */
  runtime: string;
  fetcher?: Fetch;
  verificationKey?: string;
  /** If true, installed pages without a manifest count as a damaged installation. */
  requireBundledManifest?: boolean;
}

const NOTHING: State = { active: null, previous: null, pending: null, attempt: null, blocked: [], highestSignedAt: 0 };
const MAX_BLOCKED = 12;
const MAX_MANIFEST = 2 ** 20;
const FETCH_MS = 45_000;
const SNAPSHOT_MANIFEST = '.manifest.json';

const isIdOrNothing = (value: unknown): value is string | null | undefined => (value ?? null) === null || digest(value);

/** Returns null for a damaged record, because its other parts could name a bundle that has failed. */
function stateOf(value: unknown): State | null {
  const given = (value ?? {}) as Partial<State>;
  const { active = null, previous = null, pending = null, attempt = null, blocked, highestSignedAt } = given;
  if (![active, previous, pending, attempt].every(isIdOrNothing) || !Array.isArray(blocked)) return null;
  return {
    active,
    previous,
    pending,
    attempt,
    blocked: blocked.filter(digest).slice(-MAX_BLOCKED),
    highestSignedAt: Number.isSafeInteger(highestSignedAt) ? highestSignedAt! : 0,
  };
}

export class UiUpdates {
  readonly directory: string;
  readonly bundledRoot: string;
  readonly origin: string;
  readonly runtime: string;
  readonly fetcher: Fetch;
  readonly verificationKey: string;
  readonly requireBundledManifest: boolean;
  bundledManifest: SignedManifest | null = null;
  bundledSignedAt = 0;
  state: State = NOTHING;
  status: UiUpdateStatus = 'idle';
  error = '';
  /** Folder of the pages in use. */
  root: string;
  checking: Promise<ReturnType<UiUpdates['info']>> | null = null;
  #bundledLoaded = false;

  constructor(options: UiUpdatesOptions) {
    const { origin } = options;
    if (!origin.startsWith('https://') || URL.parse(origin)?.origin !== origin) throw new Failure('页面更新服务地址无效');
    this.origin = origin;
    this.directory = options.directory;
    this.bundledRoot = options.bundledRoot;
    this.runtime = options.runtime;
    this.fetcher = options.fetcher ?? fetch;
    this.verificationKey = options.verificationKey ?? PUBLIC_KEY;
    this.requireBundledManifest = options.requireBundledManifest ?? false;
    this.root = options.bundledRoot;
  }

  info() {
    const { status, error, state } = this;
    return { status, active: state.active, pending: state.pending, error };
  }

  snapshot(id: string): string {
    if (!digest(id)) throw new Failure('页面更新版本无效');
    return join(this.directory, 'snapshots', id);
  }

  /** Saves the state. `this.state` changes only after the write has succeeded. */
  async save(next: State = this.state): Promise<void> {
    await writeRecord(join(this.directory, 'state.json'), next, { verify: false, indent: 0 });
    this.state = next;
  }

  verifyFiles(root: string, manifest: PageBundleManifest): Promise<void> {
    return verifyFiles(root, manifest);
  }

  async loadBundledManifest(): Promise<void> {
    if (this.#bundledLoaded) return;
    const text = await this.#readBundledManifest();
    if (text !== null) {
      const manifest = this.#accept(JSON.parse(text), this.runtime);
      await this.verifyFiles(this.bundledRoot, manifest);
      this.bundledManifest = manifest;
      this.bundledSignedAt = manifest.signature.issuedAt;
      this.#raiseFloor(this.bundledSignedAt);
    }
    this.#bundledLoaded = true;
  }

  async #readBundledManifest(): Promise<string | null> {
    const file = join(this.bundledRoot, BUNDLED_MANIFEST);
    try {
      if (!(await lstat(file)).isSymbolicLink()) return await readFile(file, 'utf8');
    } catch (error) {
      if (isMissing(error) && !this.requireBundledManifest) return null;
    }
    throw new Failure('安装包页面版本基线缺失或无效，请重新安装官方完整客户端');
  }

  #accept(value: unknown, runtime?: string): SignedManifest {
    return verifyUiSignature(validateManifest(value, runtime), this.verificationKey);
  }

  /** Returns the folder of a downloaded bundle. Throws if the bundle is damaged, not signed or too old. */
  async verify(id: string): Promise<string> {
    await this.loadBundledManifest();
    const folder = this.snapshot(id);
    const file = join(folder, SNAPSHOT_MANIFEST);
    if ((await lstat(file)).isSymbolicLink()) throw new Failure('页面缓存路径无效');
    const manifest = this.#accept(JSON.parse(await readFile(file, 'utf8')), this.runtime);
    if (manifest.id !== id) throw new Failure('本地页面版本不匹配');
    if (manifest.signature.issuedAt < this.bundledSignedAt) throw new Failure('页面缓存早于安装包内置版本，已使用内置页面');
    await this.verifyFiles(folder, manifest);
    return folder;
  }

  /** Chooses the pages that the program uses from this start on. */
  async init(): Promise<string> {
    await this.loadBundledManifest();
    const stored = stateOf(await readIfIntact<unknown>(join(this.directory, 'state.json'), null));
    this.state = stored ?? NOTHING;
    this.#raiseFloor(this.bundledSignedAt);
    if (this.state.attempt) await this.rollback('上次页面更新未完成启动，已恢复旧版');

    const { active, previous } = this.state;
    let found: string | null = null;
    for (const id of new Set([active, previous])) {
      if (found || !id || this.state.blocked.includes(id)) continue;
      try {
        this.root = await this.verify(id);
        found = id;
      } catch {
        this.state = { ...this.state, blocked: [...this.state.blocked, id] };
      }
    }
    this.state = { ...this.state, active: found };

    const { pending, blocked } = this.state;
    if (pending && (blocked.includes(pending) || !(await this.activate().catch(() => false)))) {
      this.state = { ...this.state, pending: null };
    }
    if (JSON.stringify(this.state) !== JSON.stringify(stored)) await this.save();
    return this.root;
  }

  #raiseFloor(signedAt: number): void {
    this.state = { ...this.state, highestSignedAt: Math.max(this.state.highestSignedAt, signedAt) };
  }

  /** Puts the waiting bundle in use, on trial. */
  async activate(): Promise<boolean> {
    const { pending, attempt, active } = this.state;
    if (!pending || attempt) return false;
    const root = await this.verify(pending);
    await this.save({ ...this.state, previous: active, active: pending, attempt: pending, pending: null });
    this.root = root;
    this.status = 'activating';
    return true;
  }

  /** Ends the trial: the bundle stays in use. */
  async confirm(): Promise<void> {
    const { active, previous, pending, attempt } = this.state;
    if (!attempt) return;
    // Nothing is downloaded during a trial, so no new bundle can arrive while this removes the old ones.
    const needed = [active, previous, pending];
    await removeFolders(join(this.directory, 'snapshots'), name => digest(name) && !needed.includes(name));
    await this.save({ ...this.state, attempt: null });
    this.status = 'current';
    this.error = '';
  }

  /** Goes back to the previous pages, and blocks those that failed. */
  async rollback(message = '页面更新启动失败，已恢复旧版'): Promise<string> {
    const { attempt, active, previous, blocked } = this.state;
    const bad = attempt ?? active;
    const all = bad && !blocked.includes(bad) ? [...blocked, bad] : blocked;
    const restored = { previous: null, attempt: null, pending: null, blocked: all.slice(-MAX_BLOCKED) };
    const root = previous && (await this.verify(previous).catch(() => null));
    // Use the old pages in this run even if the state can't be saved. The next start then finds the trial unfinished.
    this.state = { ...this.state, ...restored, active: root ? previous : null };
    this.root = root || this.bundledRoot;
    this.status = 'rolled-back';
    this.error = message;
    await this.save();
    return this.root;
  }

  bytes(route: string, mostBytes: number): Promise<Uint8Array> {
    const tooLarge = () => new Failure('页面更新下载超出大小限制');
    const init = { headers: { 'Cache-Control': 'no-cache, no-store' }, redirect: 'error', credentials: 'omit' } as const;
    const ask = (signal: AbortSignal) => this.fetcher(new Request(this.origin + route, { ...init, signal }));
    return withReply({ totalMs: FETCH_MS }, ask, async ({ ok, status, url, headers, body }, limit) => {
      if (!ok) throw new Failure(`页面更新下载失败（${status}）`);
      if (url && new URL(url).origin !== this.origin) throw new Failure('页面更新不能跳转到其他服务');
      if (Number(headers.get('content-length')) > mostBytes) throw tooLarge();
      return body ? limit.wait(() => readBounded(body, mostBytes, tooLarge)) : new Uint8Array();
    });
  }

  /** Asks the cloud for newer pages and fetches them. Never throws: `info` reports a failure. */
  check(): Promise<ReturnType<UiUpdates['info']>> {
    if (this.state.attempt) return Promise.resolve(this.info());
    this.checking ??= this.download().then(() => {
      this.checking = null;
      return this.info();
    });
    return this.checking;
  }

  async download(): Promise<void> {
    this.status = 'checking';
    this.error = '';
    try {
      this.status = await this.#renew();
    } catch (error) {
      this.status = 'failed';
      this.error = userMessageOf(error, String(error));
    }
  }

  async #renew(): Promise<UiUpdateStatus> {
    await this.loadBundledManifest();
    const text = new TextDecoder().decode(await this.bytes(UPDATE_PATHS.manifest, MAX_MANIFEST));
    const manifest = this.#accept(JSON.parse(text));
    const { id, runtime, signature } = manifest;
    const { active, pending, blocked, highestSignedAt } = this.state;
    if (signature.issuedAt < highestSignedAt) throw new Failure('页面更新版本早于已验证版本，拒绝回退发布');
    if (runtime !== this.runtime) return 'incompatible';
    if (id === this.bundledManifest?.id && !active) return 'current';
    if (blocked.includes(id)) return 'rolled-back';
    if (id === active || id === pending) return pending ? 'ready' : 'current';

    this.status = 'downloading';
    await this.#fetchBundle(manifest);
    await this.save({ ...this.state, pending: id, highestSignedAt: Math.max(highestSignedAt, signature.issuedAt) });
    return 'ready';
  }

  async #fetchBundle(manifest: SignedManifest): Promise<void> {
    // If the program was killed during a download, its folder is still there.
    await removeFolders(this.directory, name => name.startsWith('staging-'));
    const staging = join(this.directory, `staging-${randomUUID()}`);
    try {
      for (const [name, entry] of Object.entries(manifest.files)) {
        const file = join(staging, name);
        await mkdir(dirname(file), { recursive: true });
        await writeFile(file, await this.#contentOf(name, entry));
      }
      await writeFile(join(staging, SNAPSHOT_MANIFEST), JSON.stringify(manifest));
      const snapshot = this.snapshot(manifest.id);
      await mkdir(dirname(snapshot), { recursive: true });
      await rm(snapshot, { recursive: true, force: true });
      await replaceFile(staging, snapshot);
    } finally {
      await rm(staging, { recursive: true, force: true }).catch(() => {});
    }
  }

  /** Fetches the file only if neither the pages in use nor the installed pages have it. */
  async #contentOf(name: string, { sha256, size }: PageBundleManifest['files'][string]): Promise<Uint8Array> {
    const fits = (content: Uint8Array) => content.length === size && hash(content) === sha256;
    for (const root of new Set([this.root, this.bundledRoot])) {
      const known = await readFile(join(root, name)).catch(() => null);
      if (known && fits(known)) return known;
    }
    const fetched = await this.bytes(UPDATE_PATHS.object(sha256), Math.min(size, MAX_FILE));
    if (!fits(fetched)) throw new Failure(`页面更新文件校验失败：${name}`);
    return fetched;
  }
}

async function removeFolders(parent: string, unwanted: (name: string) => boolean): Promise<void> {
  const names = (await readdir(parent).catch(() => [])).filter(unwanted);
  await Promise.all(names.map(name => rm(join(parent, name), { recursive: true, force: true }).catch(() => {})));
}
