// Which entries of the media library may be offered for a use.

/** An entry as the library lists it; only what is read here. */
interface LibraryItem {
  id: string;
  projectId?: string;
  kind?: string;
  mimeType?: string;
  dataUrl?: string;
  [field: string]: unknown;
}

/** In the library, and its file is there and whole. */
export const isPresent = (item: LibraryItem): boolean =>
  item['inLibrary'] !== false && !item['mediaMissing'] && !item['pendingUpload'] && !item['uploading'];

/** Present, of that project, with an address and, when one is asked for, of that type. */
export const usable = (item: LibraryItem, use: { projectId: string; type?: 'image' | 'audio' | 'video' }): boolean =>
  item.projectId === use.projectId &&
  isPresent(item) &&
  Boolean(item.dataUrl) &&
  (!use.type || (item.mimeType ?? '').startsWith(`${use.type}/`));

/** Finished works wait outside the library until the user keeps them. */
export const isInLibrary = (item: LibraryItem): boolean => item['inLibrary'] !== false && item['reviewState'] !== 'pending';

export const isSkillAsset = (item: LibraryItem): boolean => item.kind === 'prompt' && /^(?:skill|template)-/.test(item.id);

/** The account's own Skills and prompt templates, in the library's order. */
export const promptRows = <Item extends LibraryItem>(items: readonly Item[]): Item[] =>
  items.filter(item => isSkillAsset(item) && isInLibrary(item));
