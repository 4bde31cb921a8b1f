/** One document of a project: a draft, a pending change, a storyboard, a script-asset store or a video queue's run. */
export interface ProjectReferenceDocument {
  project: { id: string; name: string };
  value: unknown;
}

/** A project that uses an asset. */
export interface ProjectUse {
  id: string;
  name: string;
}
