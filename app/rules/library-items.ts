// Decides which entries of the media library can be used for what.

interface LibraryItem {
  id: string;
  projectId?: string;
  kind?: string;
  mimeType?: string;
  dataUrl?: string;
  [field: string]: unknown;
}

/** True if the entry is in the library and its file is complete. */
export const isPresent = (item: LibraryItem): boolean =>
  item['inLibrary'] !== false && !item['mediaMissing'] && !item['pendingUpload'] && !item['uploading'];

/** True if the entry is present, belongs to this project, has an address and, if a type is given, is of this type. */
export const usable = (item: LibraryItem, use: { projectId: string; type?: 'image' | 'audio' | 'video' }): boolean =>
  item.projectId === use.projectId &&
  isPresent(item) &&
  Boolean(item.dataUrl) &&
  (!use.type || (item.mimeType ?? '').startsWith(`${use.type}/`));

/** True if the entry is in the library, even if its file is missing. Finished works are in it only after the user keeps them. */
export const isInLibrary = (item: LibraryItem): boolean => item['inLibrary'] !== false && item['reviewState'] !== 'pending';

export const isSkillAsset = (item: LibraryItem): boolean => item.kind === 'prompt' && /^(?:skill|template)-/.test(item.id);

/** The account's own Skills and prompt templates, in the library's order. */
export const promptRows = <Item extends LibraryItem>(items: readonly Item[]): Item[] =>
  items.filter(item => isSkillAsset(item) && isInLibrary(item));
