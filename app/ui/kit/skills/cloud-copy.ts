// The cloud's copy of the Skill library follows the one on this computer, entry by entry. If copying fails, local changes stay.
import { sha256 } from '../../../rules/bytes.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { personalSkillFields } from '../../../rules/skill-record.ts';
import { jsonFile } from '../long-text.ts';
import { entriesOf, personalSkillAsset, type SkillLibraryHost } from './entries.ts';

const PATH = '/api/user/personal-skills';
/** Tells the cloud which notice the user has seen: that administrators can read the copies. */
const DISCLOSURE = 'library-admin-visible-v1';
const LARGEST_WRITE = 64 * 1024 * 1024;
const RETRY_MS = 20_000;
const LONGEST_RETRY_MS = 600_000;
const REFUSES_ENTRY = new Set([400, 413]);
const PERMANENT = new Set([400, 401, 403, 413, 426]);

interface CloudState {
  protocol?: number;
  revision?: unknown;
  entries?: { id: string; digest: string }[];
  incremental?: boolean;
}

const statusOf = (error: unknown): number => (error instanceof Failure && error.status) || 0;

/** Copies the changed entries to the cloud. Returns the number of entries that the cloud then holds. */
async function copyChanges(host: SkillLibraryHost): Promise<number> {
  const { session } = host;
  // Read the cloud first. If another window writes after this, our writes fail instead of overwriting its changes.
  const cloud = await session.request<CloudState>(PATH);
  await host.refresh();
  const entries = entriesOf(host);
  if (cloud.protocol !== 2) throw new Failure('平台尚未支持逐份同步，请更新服务端后重试。', { status: 426 });

  let held = { revision: cloud.revision, count: entries.length };
  /** `more`: another field as finished JSON. It may be long, so it isn't converted a second time. */
  const write = async (change: object, ...more: BlobPart[]) => {
    const fields = JSON.stringify({ disclosure: DISCLOSURE, revision: held.revision, ...change });
    const text = new Blob([fields.slice(0, -1), ...more, '}']);
    if (text.size > LARGEST_WRITE) throw new Failure('超过单份同步容量，请缩小附件后重新打开个人库。', { status: 413 });
    held = await session.request<typeof held>(PATH, { method: 'PUT', text, headers: { 'Content-Type': 'application/json' } });
  };

  const digests = new Map(cloud.entries?.map(({ id, digest }) => [id, digest]));
  const refusals: string[] = [];
  for (const entry of entries) {
    const asset = await jsonFile(personalSkillFields(personalSkillAsset(entry)));
    if (digests.get(entry.id) === (await sha256(new Uint8Array(await asset.arrayBuffer())))) continue;
    try {
      if (entry.skillPackage?.files.some(({ data }) => data === null))
        throw new Failure('本地文件已移动或删除，请从原文件重新导入', { status: 400 });
      await write({ mode: 'upsert' }, ',"asset":', asset);
    } catch (error) {
      if (!REFUSES_ENTRY.has(statusOf(error))) throw error;
      refusals.push(`「${entry.name}」${messageOf(error)}`);
    }
  }
  const ids = entries.map(({ id }) => id);
  if (cloud.incremental !== true || [...digests.keys()].some(id => !ids.includes(id))) await write({ mode: 'prune', ids });
  if (refusals.length) throw new Failure(refusals.join('；'), { status: 413 });
  return held.count;
}

interface CloudCopyOptions {
  show(text: string, failed?: boolean): void;
  /** Whether a form is open. A sync would disable it while the user is typing. */
  isEditing(): boolean;
}

interface CloudCopy {
  /** Call this inside an operation of the session. It fails only when the session has ended. */
  sync(): Promise<void>;
  /** Call this when a form was closed. Runs the sync that was put off while it was open. */
  resume(): void;
}

export function createCloudCopy(host: SkillLibraryHost, { show, isEditing }: CloudCopyOptions): CloudCopy {
  const { session, root } = host;
  let running = false;
  let owed = false;
  let isPutOff = false;
  let pause = RETRY_MS;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const isWanted = () => owed && root.isConnected && !session.signal.aborted;

  function retryAfter(ms: number): void {
    clearTimeout(timer);
    if (isWanted()) timer = setTimeout(retry, ms);
  }

  function retry(): void {
    if (!isWanted()) return;
    if (isEditing()) isPutOff = true;
    else if (session.busy) retryAfter(RETRY_MS);
    else void session.run(sync, '正在自动同步个人库…');
  }

  function resume(): void {
    if (isPutOff) retry();
  }

  async function sync(): Promise<void> {
    session.guard();
    if (running) return;
    owed = true;
    isPutOff = isEditing();
    if (isPutOff) return session.message('');
    running = true;
    clearTimeout(timer);
    show('正在自动同步至平台…');
    try {
      const count = await copyChanges(host);
      owed = false;
      pause = RETRY_MS;
      show(`已自动同步 ${count} 份，管理员可查看和下载。`);
    } catch (error) {
      session.guard();
      owed = !PERMANENT.has(statusOf(error));
      const next = owed ? '将自动重试；重新打开个人库也会继续同步。' : `请处理后重新打开个人库重试。 ${messageOf(error)}`;
      show(`本机内容已保留，平台同步未完成，${next}`, true);
    } finally {
      running = false;
      retryAfter(pause);
      if (owed) pause = Math.min(2 * pause, LONGEST_RETRY_MS);
    }
    session.message('');
  }

  return { sync, resume };
}
