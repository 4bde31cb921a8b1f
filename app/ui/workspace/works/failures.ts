// The message when an action has failed for some of the chosen files.
import { type FailedFile, projectNames, quoted, type TrashOutcome } from '../../kit/trash.ts';
import type { Work } from './rows.ts';

/**
 * One reason and the names of the files that failed for it. `inUse` is true when projects still
 * use them.
 */
export interface FailureGroup {
  reason: string;
  inUse: boolean;
  names: string[];
}

/**
 * Failures with equal keys end up in one group. An in-use failure that names no project is treated
 * like a plain error.
 */
function reasonOf({ code, error, projects = [] }: FailedFile): { key: string; reason: string; inUse: boolean } {
  if (code !== 'asset_in_use' || !projects.length) return { key: `reason:${error}`, reason: error || '操作未完成', inUse: false };
  const users = projects.toSorted((a, b) => a.id.localeCompare(b.id));
  // Sorted and without duplicates, so that the projects b, a and a, b, a both give "projects:a,b".
  const key = `projects:${[...new Set(users.map(({ id }) => id))]}`;
  return { key, reason: `仍被${quoted(projectNames(users))}项目使用`, inUse: true };
}

/** Doesn't say that a file is in the recycle bin if there was no file. */
export function deletedText({ deleted, withoutFile }: TrashOutcome): string {
  // With 5 deleted and 2 of them without a file, 3 were moved. With 0 moved, the recycle bin isn't
  // mentioned.
  const moved = deleted.length - withoutFile.length;
  const files = withoutFile.length ? `其中 ${moved} 份文件已移入回收站` : '文件已移入回收站';
  return `已删除 ${deleted.length} 份${moved ? `，${files}` : ''}。`;
}

export function failureList(
  { deleted, withoutFile, failed }: TrashOutcome,
  action: 'trash' | 'keep',
  assets: readonly Work[],
): { summary: string; groups: FailureGroup[] } {
  const byId = new Map(assets.map(asset => [asset.id, asset]));
  const found = new Map<string, FailureGroup>();
  for (const file of failed) {
    // The key only serves the map and is kept out of the group.
    const { key, ...why } = reasonOf(file);
    const group = found.get(key) ?? { ...why, names: [] };
    const asset = byId.get(file.id);
    // Falls back from the reply's name to the listed names and at last to the id.
    group.names.push(file.name || asset?.name || asset?.originalName || file.id);
    found.set(key, group);
  }
  const groups = [...found.values()];
  const done = deleted.length ? `${withoutFile.length ? '已删除' : '已移入回收站'} ${deleted.length} 份；` : '';
  const left = `${failed.length} 份文件${action === 'trash' ? '未移入回收站' : '未处理'}。`;
  return { summary: done + left + groups.map(({ reason }) => `${reason}。`).join(''), groups };
}
