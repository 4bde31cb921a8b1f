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

/** How many of the files are in use, and the names of the projects that use them. Changes nothing. */
export async function checkTrash(send: FileAction, chosen: readonly string[]): Promise<{ used: number; projects: string[] }> {
  const warnings: { projects?: UsingProject[] }[] = [];
  for (const ids of inPortions(chosen)) {
    const reply = await send<{ warnings?: typeof warnings }>({ action: 'trash-check', ids });
    warnings.push(...(reply.warnings ?? []));
  }
  return { used: warnings.length, projects: projectNames(warnings.flatMap(({ projects = [] }) => projects)) };
}

/** Moves files even if a project uses them: the user has agreed. Close players first: Windows can't move an open file. */
export async function trash(send: FileAction, chosen: readonly string[]): Promise<TrashOutcome> {
  const outcome: TrashOutcome = { deleted: [], failed: [] };
  for (const ids of inPortions(chosen)) {
    const { deleted = [], failed = [] } = await send<Partial<TrashOutcome>>({ action: 'trash', ids, confirmReferenced: true });
    outcome.deleted.push(...deleted);
    outcome.failed.push(...failed);
  }
  return outcome;
}
