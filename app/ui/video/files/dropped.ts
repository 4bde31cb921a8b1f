// Reads dropped and pasted files. Browsers report folders in two ways, and some pictures of web pages only by their address.
import { Failure } from '../../../rules/failure.ts';
import { base64ToBytesClient, isImageFile } from './kinds.ts';

/** A file with its path inside the dropped folder. */
type DroppedFile = File & { relativePath?: string };

const MAX_WEB_IMAGES = 20;

export const pathOf = (file: DroppedFile): string => file.relativePath || file.webkitRelativePath || file.name;

export function setDroppedFilePath(file: File, path: string): DroppedFile {
  return Object.assign(file, { relativePath: path.replace(/^\/+/, '') });
}

/** Names that begin with an ASCII character come first. The Chinese collation alone would put Latin letters last. */
const nonAsciiStart = (path: string) => Number(!/^[\x20-\x7e]/.test(path));
const collation = new Intl.Collator('zh-CN');
export const sortFilesByPath = <F extends DroppedFile>(files: readonly F[]): F[] =>
  files.toSorted((a, b) => {
    const [one, other] = [pathOf(a), pathOf(b)];
    return nonAsciiStart(one) - nonAsciiStart(other) || collation.compare(one, other);
  });

// ---- Folders, by handle

export async function collectFilesFromHandle(handle: FileSystemHandle, parentPath = ''): Promise<DroppedFile[]> {
  const path = parentPath ? `${parentPath}/${handle.name}` : handle.name;
  if (handle.kind === 'file') return [setDroppedFilePath(await (handle as FileSystemFileHandle).getFile(), path)];
  const files: DroppedFile[] = [];
  for await (const child of (handle as FileSystemDirectoryHandle).values()) {
    files.push(...(await collectFilesFromHandle(child, path)));
  }
  return files;
}

// ---- Folders, by entry

export const readEntryFile = (entry: FileSystemFileEntry): Promise<File> =>
  new Promise((resolve, reject) => entry.file(resolve, reject));

/** Returns all entries of a folder. The reader gives them in portions, and an empty portion means the end. */
export async function readAllDirectoryEntries(reader: FileSystemDirectoryReader): Promise<FileSystemEntry[]> {
  const entries: FileSystemEntry[] = [];
  for (;;) {
    const portion = await new Promise<FileSystemEntry[]>((resolve, reject) => reader.readEntries(resolve, reject));
    if (!portion.length) return entries;
    entries.push(...portion);
  }
}

export async function collectFilesFromEntry(entry: FileSystemEntry): Promise<DroppedFile[]> {
  if (entry.isFile) {
    return [setDroppedFilePath(await readEntryFile(entry as FileSystemFileEntry), entry.fullPath || entry.name)];
  }
  const children = await readAllDirectoryEntries((entry as FileSystemDirectoryEntry).createReader());
  return (await Promise.all(children.map(collectFilesFromEntry))).flat();
}

// ---- Pictures of web pages

const isDataImage = (address: string) => /^data:image\//i.test(address);
const isWebAddress = (address: string) => /^https?:\/\//i.test(address) && URL.canParse(address);

export function dataUrlToUploadFile(dataUrl: string, name: string): File {
  const [head = '', data = ''] = dataUrl.split(/,(.*)/s);
  const type = /^data:([^;,]+)/i.exec(head)?.[1] ?? 'image/png';
  const bytes = /;base64/i.test(head) ? base64ToBytesClient(data) : new TextEncoder().encode(decodeURIComponent(data));
  return new File([bytes as Uint8Array<ArrayBuffer>], name, { type });
}

export async function imageUrlToUploadFile(address: string, index: number): Promise<File> {
  const name = `clipboard-${index + 1}`;
  if (isDataImage(address)) return dataUrlToUploadFile(address, `${name}.png`);
  const reply = await fetch(address, { cache: 'no-store', mode: 'cors' });
  if (!reply.ok) throw new Failure(`剪贴板图片读取失败：${reply.status}`);
  const data = await reply.blob();
  if (!data.type.startsWith('image/')) throw new Failure('剪贴板图片地址不是图片');
  const ending = data.type.slice('image/'.length).replace(/[^a-z0-9]/gi, '') || 'png';
  return new File([data], `${name}.${ending}`, { type: data.type });
}

/** Parses the text as an inert document, in which nothing is loaded or run. */
export const imageSrcsFromHtml = (html: string): string[] =>
  [...new DOMParser().parseFromString(html, 'text/html').querySelectorAll('img')]
    .map(image => image.getAttribute('src') ?? '')
    .filter(address => isDataImage(address) || /^https?:\/\//i.test(address));

async function webImages(addresses: readonly string[]): Promise<File[]> {
  const reads = await Promise.allSettled(addresses.slice(0, MAX_WEB_IMAGES).map(imageUrlToUploadFile));
  return reads.flatMap(read => (read.status === 'fulfilled' ? [read.value] : []));
}

// ---- The whole drop

function unique<F extends DroppedFile>(files: readonly F[], key: (file: F) => unknown): F[] {
  const seen = new Set<string>();
  return files.filter(file => {
    const text = JSON.stringify(key(file));
    return !seen.has(text) && seen.add(text);
  });
}

type WithHandle = DataTransferItem & { getAsFileSystemHandle?(): Promise<FileSystemHandle | null> };

/** Takes everything out of `drop` before the first `await`, because the browser empties `drop` after the event. */
export async function collectDataTransferFiles(drop: DataTransfer): Promise<DroppedFile[]> {
  const attempt = <T>(read: () => T): T | null => {
    try {
      return read();
    } catch {
      return null;
    }
  };
  const items = [...drop.items]
    .filter(item => item.kind === 'file')
    .map((item: WithHandle) => ({
      handle: attempt(() => item.getAsFileSystemHandle?.())?.catch(() => null),
      entry: attempt(() => item.webkitGetAsEntry()),
      file: attempt(() => item.getAsFile()),
    }));
  const listed: DroppedFile[] = [...drop.files];
  const text = `${drop.getData('text/uri-list')} ${drop.getData('text/plain')}`;
  // Browsers put the address of a dragged picture into both texts.
  const words = [...new Set(text.split(/\s+/).filter(isWebAddress))];
  const html = drop.getData('text/html');

  const walked = await Promise.all(
    items.map(async ({ handle, entry, file }) => {
      const known = await handle;
      let files = known ? await collectFilesFromHandle(known).catch(() => []) : [];
      if (!files.length && entry) files = await collectFilesFromEntry(entry).catch(() => []);
      return files.length || !file ? files : [setDroppedFilePath(file, file.name)];
    }),
  );
  let files = walked.flat();
  // Add files that only `drop.files` lists, but not the dropped folders, which are listed there as empty files.
  const key = (file: DroppedFile) => [pathOf(file), file.size, file.lastModified];
  const folders = new Set(items.filter(({ entry }) => entry?.isDirectory).map(({ entry }) => entry?.name));
  files = unique([...files, ...listed.filter(file => !folders.has(file.name))], key);
  if (!files.length) files = await webImages(words);
  if (!files.length) files = await webImages(imageSrcsFromHtml(html));
  return unique(sortFilesByPath(files), file => {
    const path = file.relativePath?.replace(/^\/+/, '');
    return [file.size, path && path !== file.name ? path : file.name];
  });
}

// ---- The clipboard

export const holdsImage = (clipboard: DataTransfer): boolean =>
  [...clipboard.items].some(item => item.kind === 'file' && item.type.startsWith('image/')) ||
  [...clipboard.files].some(isImageFile);

export function collectClipboardImageFiles(clipboard: DataTransfer): File[] {
  const items = [...clipboard.items].filter(item => item.kind === 'file' && item.type.startsWith('image/'));
  const files = [...[...clipboard.files].filter(isImageFile), ...items.map(item => item.getAsFile())];
  return unique(
    files.filter(file => file !== null),
    ({ name, size, lastModified, type }) => [name, size, lastModified, type],
  );
}

// ---- Targets

/** Highlights a target while something is dragged over it. */
export function markDragOver(target: HTMLElement, over: (event: DragEvent) => void = () => {}): void {
  target.addEventListener('dragover', event => {
    event.preventDefault();
    target.classList.add('over');
    over(event);
  });
  target.addEventListener('dragleave', event => {
    if (!(event.relatedTarget instanceof Node && target.contains(event.relatedTarget))) target.classList.remove('over');
  });
}
