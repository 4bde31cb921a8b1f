// Finds the video paths that Jianying's drafts record. The scan has fixed limits, because the user can choose any folder.
import { lstat, readdir, readFile } from 'node:fs/promises';
import { isAbsolute, join, normalize } from 'node:path';
import { Failure } from '../rules/failure.ts';

const MIB = 1024 * 1024;
const MAX_LEVELS = 12;
const MAX_ENTRIES = 50_000;
const MAX_FILE_BYTES = 32 * MIB;
const MAX_TOTAL_BYTES = 128 * MIB;

interface DraftScan {
  paths: string[];
  /** How many draft files were tried. */
  files: number;
  warnings: string[];
}

/** Looks at values at any depth, in the document's order, and never at keys. */
function collectVideoPaths(document: unknown, paths: Set<string>): void {
  const waiting = [document];
  while (waiting.length) {
    const value = waiting.pop();
    if (typeof value === 'string' && /\.(?:mp4|webm)$/i.test(value) && isAbsolute(value)) paths.add(normalize(value));
    if (typeof value === 'object' && value) for (const part of Object.values(value).reverse()) waiting.push(part);
  }
}

export async function scanDraftPaths(root: string): Promise<DraftScan> {
  const paths = new Set<string>();
  const warnings: string[] = [];
  const seen = { entries: 0, files: 0, bytes: 0 };

  async function readDraft(file: string): Promise<void> {
    const size = (await lstat(file).catch(() => null))?.size ?? 0;
    if (size > MAX_FILE_BYTES) {
      warnings.push(`文件过大未读取：${file}`);
      return;
    }
    seen.bytes += size;
    if (seen.bytes > MAX_TOTAL_BYTES) throw new Failure('所选草稿数据过大，请选择单个剪映项目');
    seen.files++;
    try {
      // `TextDecoder` drops a byte-order mark, which `JSON.parse` would refuse.
      collectVideoPaths(JSON.parse(new TextDecoder().decode(await readFile(file))), paths);
    } catch {
      warnings.push(`无法读取（可能已加密）：${file}`);
    }
  }

  async function walk(folder: string, level: number): Promise<void> {
    if (level > MAX_LEVELS) {
      warnings.push('部分目录层级过深，未扫描');
      return;
    }
    const entries = await readdir(folder, { withFileTypes: true }).catch(error => {
      // A folder that can't be read, such as a system folder, must not end the search of the others.
      if (!level) throw error;
      warnings.push(`无法读取（可能已加密）：${folder}`);
      return [];
    });
    for (const entry of entries) {
      if (++seen.entries > MAX_ENTRIES) throw new Failure('所选目录过大，请选择具体的剪映草稿目录');
      // Links are skipped: for `entry` they are neither folders nor files.
      if (entry.isDirectory()) await walk(join(folder, entry.name), level + 1);
      else if (entry.isFile() && /\.(?:json|bak)$/i.test(entry.name)) await readDraft(join(folder, entry.name));
    }
  }

  await walk(root, 0);
  return { paths: [...paths], files: seen.files, warnings };
}
