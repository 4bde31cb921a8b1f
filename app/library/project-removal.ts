import type { MediaLibrary } from './media-library.ts';
import type { ProjectRecords } from './projects.ts';

export interface ProjectRemoved {
  projectId: string;
  removed: true;
  localFilesKept: true;
  /** Only when the project was retired: works bound to it are still saved into its folder. */
  pendingResultsKept?: true;
}

/** Runs inside the write queue, with the records as read there. */
export function removeProject(
  _library: MediaLibrary,
  _owner: string,
  _id: string,
  _file: string,
  _data: ProjectRecords,
  _keepPendingResults: boolean,
): Promise<ProjectRemoved> {
  throw new Error('not written yet');
}
