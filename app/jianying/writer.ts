// Writes one new draft folder at a time. The documents come last, so Jianying never lists a draft whose videos are missing.
// Existing files are never changed.
import { randomUUID } from 'node:crypto';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '../rules/failure.ts';
import { buildDraft, CONTENT_FILE, type DraftClip, MEDIA_FOLDER, safeName, validateClips } from './draft.ts';

const CHUNK_BYTES = 4 * 1024 * 1024;

const IMPORT_NOTE = [
  '在剪映首页打开同名草稿。新版剪映可能需要刷新草稿列表。',
  '如无法识别此草稿：在剪映创建项目，批量选择 media 文件夹内的视频，文件名前缀即原顺序。',
  '成片已经合并画面、配乐和烧录字幕；原始视频则逐镜保留。',
  '请勿移动 media 文件夹，以免草稿丢失素材。',
].join('\r\n');

/** A finished draft. */
interface JianyingDraft {
  folder: string;
  name: string;
  /** How many videos it holds. */
  count: number;
}

interface Transfer extends Pick<JianyingDraft, 'folder' | 'name'> {
  token: string;
  clips: DraftClip[];
  /** The clip that is being received, and how many of its bytes have come. */
  index: number;
  offset: number;
}

/** Callers must wait for each call to end before they make the next one. */
export class DraftWriter {
  private transfer: Transfer | null = null;

  /** The token of the unfinished transfer; empty if there is none. */
  get token(): string {
    return this.transfer?.token ?? '';
  }

  async begin(root: string, draftName: unknown, described: unknown): Promise<{ token: string }> {
    if (this.transfer) throw new Failure('已有视频正在传送，请稍候');
    const clips = validateClips(described);
    const token = randomUUID();
    const name = safeName(draftName);
    const folder = join(root, `Davedu-${name}-${token.slice(0, 8)}`);
    await mkdir(folder);
    this.transfer = { token, folder, name, clips, index: 0, offset: 0 };
    try {
      await mkdir(join(folder, MEDIA_FOLDER));
    } catch (error) {
      await this.abort(token).catch(() => {});
      throw error;
    }
    return { token };
  }

  async chunk(token: unknown, index: unknown, offset: unknown, bytes: unknown): Promise<void> {
    const transfer = this.named(token);
    const clip = transfer.clips[transfer.index];
    const room = clip ? Math.min(CHUNK_BYTES, clip.size - transfer.offset) : 0;
    const isNext = index === transfer.index && offset === transfer.offset;
    if (!clip || !isNext || !(bytes instanceof Uint8Array) || !bytes.length || bytes.length > room)
      throw new Failure('视频分块顺序或大小无效');
    await writeFile(join(transfer.folder, MEDIA_FOLDER, clip.filename), bytes, { flag: transfer.offset ? 'a' : 'wx' });
    transfer.offset += bytes.length;
    if (transfer.offset < clip.size) return;
    transfer.index++;
    transfer.offset = 0;
  }

  /** If a write fails, the transfer stays open until the page aborts it. */
  async finish(token: unknown): Promise<JianyingDraft> {
    const { folder, name, clips, index } = this.named(token);
    if (index < clips.length) throw new Failure('视频尚未传送完整');
    const { content, meta } = buildDraft(name, folder, clips, process.platform);
    const files = {
      [CONTENT_FILE]: JSON.stringify(content),
      'draft_meta_info.json': JSON.stringify(meta),
      '导入说明.txt': IMPORT_NOTE,
    };
    for (const [file, text] of Object.entries(files)) await writeFile(join(folder, file), text, { flag: 'wx' });
    this.transfer = null;
    return { folder, name, count: clips.length };
  }

  async abort(token: unknown): Promise<void> {
    const { folder } = this.named(token);
    this.transfer = null;
    // On Windows a virus scanner may still hold the file that was just written.
    await rm(folder, { recursive: true, force: true, maxRetries: 3 });
  }

  private named(token: unknown): Transfer {
    if (!this.transfer || this.transfer.token !== token) throw new Failure('传送已结束或失效');
    return this.transfer;
  }
}
