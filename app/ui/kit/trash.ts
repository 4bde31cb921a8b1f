// Moves files of the media library to the system's recycle bin. First call `checkTrash`: it tells which projects use the files.
// Then ask the user, and call `trash`.

export const SAVED_FILES = '/api/desktop-local/results';
/** The library takes no more ids in one request. */
const IDS_AT_ONCE = 1000;

/** Sends one action to `SAVED_FILES` for the caller's account. */
export type FileAction = <Reply>(body: { action: string; ids: string[]; [field: string]: unknown }) => Promise<Reply>;

interface UsingProject {
  id: string;
  name?: string;
}

export interface FailedFile {
  id: string;
  name?: string;
  error?: string;
  code?: string;
  projects?: UsingProject[];
}

export interface TrashOutcome {
  deleted: string[];
  /** Those of `deleted` that had no file to move to the recycle bin. */
  withoutFile: string[];
  failed: FailedFile[];
}

export function* inPortions<Item>(items: readonly Item[], size = IDS_AT_ONCE): Generator<Item[]> {
  for (let at = 0; at < items.length; at += size) yield items.slice(at, at + size);
}

/** One name for each project. */
export const projectNames = (projects: readonly UsingProject[]): string[] => [
  ...new Map(projects.map(({ id, name }) => [id, name || '未命名项目'])).values(),
];

export const quoted = (names: readonly string[]): string => `“${names.join('”、“')}”`;

/** A warning for the question to the user: the library can't check whether a canvas board shows a generated picture. */
export const canvasNote = (files: readonly { sourceImageId?: string }[]): string =>
  files.some(({ sourceImageId }) => sourceImageId) ? '画布可能正在使用所选图片，删除后画布上将无法显示。' : '';

export interface TrashCheck {
  /** The number of files that projects use, and the names of these projects. */
  used: number;
  projects: string[];
  /** The number of missing files that may be on a disk that isn't connected. */
  unreachable: number;
}

/** A warning for the question to the user. */
export const unreachableNote = ({ unreachable }: TrashCheck): string =>
  unreachable
    ? `有 ${unreachable} 份文件找不到，可能在未连接的磁盘上。删除后，即使磁盘重新连接，这里也不再显示它们；磁盘上的文件会保留。`
    : '';

/** Changes nothing. */
export async function checkTrash(send: FileAction, chosen: readonly string[]): Promise<TrashCheck> {
  const warnings: { projects?: UsingProject[] }[] = [];
  let lost = 0;
  for (const ids of inPortions(chosen)) {
    const reply = await send<{ warnings?: typeof warnings; unreachable?: string[] }>({ action: 'trash-check', ids });
    warnings.push(...(reply.warnings ?? []));
    lost += reply.unreachable?.length ?? 0;
  }
  const projects = projectNames(warnings.flatMap(({ projects = [] }) => projects));
  return { used: warnings.length, projects, unreachable: lost };
}

/**
 * Moves files to the recycle bin after the user has agreed to what `check` found. Close players first: Windows can't move an open
 * file.
 */
export async function trash(send: FileAction, chosen: readonly string[], check: TrashCheck): Promise<TrashOutcome> {
  const outcome: TrashOutcome = { deleted: [], withoutFile: [], failed: [] };
  const consent = { confirmReferenced: true, confirmUnreachable: check.unreachable > 0 };
  for (const ids of inPortions(chosen)) {
    const {
      deleted = [],
      withoutFile = [],
      failed = [],
    } = await send<Partial<TrashOutcome>>({ action: 'trash', ids, ...consent });
    outcome.deleted.push(...deleted);
    outcome.withoutFile.push(...withoutFile);
    outcome.failed.push(...failed);
  }
  return outcome;
}
