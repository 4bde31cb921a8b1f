/**
 * Removes a project from the list. No file is deleted, here or in the cloud. A removal that the user confirmed
 * (`keepPendingResults`) keeps all records, so that videos already ordered for the project are still saved in its folder. A plain
 * removal clears the project from the account's records. It is refused while videos of the project are still in progress, or
 * while another project uses its assets.
 */
import { Failure } from '../rules/failure.ts';
import { own, setOwn } from '../rules/records.ts';
import { versionsOf } from './commit.ts';
import { distinctProjects } from './asset-changes.ts';
import type { MediaLibrary } from './media-library.ts';
import type { ProjectRecords } from './projects.ts';
import { readJournal } from './results/journal.ts';
import { atomicJson } from './storage.ts';

export interface ProjectRemoved {
  projectId: string;
  removed: true;
  localFilesKept: true;
  /** Set if the records were kept: videos that were ordered for the project are still saved in its folder. */
  pendingResultsKept?: true;
}

const refused = (message: string, status: number) => new Failure(message, { status });
const ENDED = ['saved', 'generation_failed', 'discarded', 'expired'];
/** The `nextAt` of a submission that needs no more lookups: the cloud never got it, or its task is gone. */
const never = Number.MAX_SAFE_INTEGER;

const withId = (ids: readonly string[] | undefined, ...more: string[]): string[] => [...new Set([...(ids ?? []), ...more])];

/** Call it inside the write queue, with `data` as read there. */
export async function removeProject(
  library: MediaLibrary,
  owner: string,
  id: string,
  file: string,
  data: ProjectRecords,
  keepPendingResults: boolean,
): Promise<ProjectRemoved> {
  const active = own(data.projects, id);
  const known = data.removed.includes(id);
  if (!active && !known) throw refused('项目不存在或不属于当前账号', 404);
  const journal = await readJournal(library, owner);
  const { results, bindings } = journal.data;
  const answer: ProjectRemoved = { projectId: id, removed: true, localFilesKept: true };
  const write = (path: string, value: unknown) => {
    library.assertOwner(owner);
    return atomicJson(path, value);
  };
  /** Marks the id as removed. This comes first: if a later step fails, removing the project again does the rest. */
  const tombstone = () => {
    delete data.projects[id];
    data.removed = withId(data.removed, id);
    return write(file, data);
  };

  const retired = data.retiredProjects ?? {};
  if (keepPendingResults || own(retired, id)) {
    if (active && !own(retired, id)) setOwn(retired, id, { ...active, deletedAt: new Date().toISOString() });
    data.retiredProjects = retired;
    await tombstone();
    return { ...answer, pendingResultsKept: true };
  }

  const rows = Object.entries(results).filter(([, row]) => row.projectId === id);
  const submissions = Object.entries(bindings).filter(([, binding]) => binding.projectId === id);
  const atWork =
    rows.some(([, row]) => row.protocol === 2 && !ENDED.includes(row.state)) ||
    submissions.some(([, binding]) => !binding.taskId && binding.nextAt !== never);
  if (atWork) throw refused('此项目还有视频正在生成或保存，请等待完成后再删除', 409);

  const catalog = await library.catalog(owner);
  const ids = Object.keys(catalog.assets).filter(assetId => own(catalog.assets, assetId)?.projectId === id);
  if (!known && ids.length) {
    const others = distinctProjects((await library.references(owner, ids)).values()).filter(project => project.id !== id);
    const names = others.map(project => project.name).join('”、“');
    if (others.length) throw refused(`此项目的素材仍被“${names}”引用，请先移除引用后再删除`, 409);
  }

  for (const key of Object.keys(data.documents)) if (key.startsWith(`${id}:`)) delete data.documents[key];
  await tombstone();

  for (const assetId of ids) delete catalog.assets[assetId];
  if (ids.length) catalog.removed = withId(catalog.removed, ...ids);
  const folder = own(catalog.projects, id);
  const needed = Object.values(catalog.assets).some(asset =>
    [asset, ...versionsOf(asset)].some(version => version.storageProjectId === id),
  );
  if (folder && needed) folder.removed = true;
  else delete catalog.projects[id];
  await library.writeCatalog(owner, catalog);

  for (const [key] of rows) delete results[key];
  for (const [key] of submissions) delete bindings[key];
  await write(journal.file, journal.data);
  return answer;
}
