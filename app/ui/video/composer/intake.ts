// Files and texts that are picked, dropped or pasted into a prompt. Documents are inserted as text. Pictures and clips become
// references.
import { decodeText } from '../../../rules/bytes.ts';
import { messageOf } from '../../../rules/failure.ts';
import { isObject, stringOf } from '../../../rules/records.ts';
import { GARBLED } from '../../kit/script-file.ts';
import { assetMediaType } from '../assets/helpers.ts';
import { assetLibrary } from '../assets/state.ts';
import { editor } from '../elements.ts';
import { collectClipboardImageFiles, collectDataTransferFiles, holdsImage } from '../files/dropped.ts';
import { isImageFile, isReferenceMediaFile, isTextFile } from '../files/kinds.ts';
import { editedTask } from '../player/state.ts';
import { requireGenerationProject } from '../project.ts';
import { setStatus } from '../status-line.ts';
import { autoBindSubjectReferences } from './auto-bind.ts';
import { focusEditor, insertNodeAtCaretIn, isInside } from './caret.ts';
import { OWN_DRAG } from './drag.ts';
import { projectEditorScope, projectEditorScopeMatches } from './drafts.ts';
import { appendPlainTextWithBreaksTo, captureEditorRange } from './helpers.ts';
import { type IntakeCounts, uploadFiles, uploadFilesToImageList } from './image-uploads.ts';
import { schedulePromptAssetScan } from './library-references.ts';
import { uploadReferenceMedia } from './media-uploads.ts';
import { isBlock, textOf } from './prompt-text.ts';
import { composer, promptEdits } from './state.ts';
import { createRefTag, isTag, type Referable, tagsIn, typeOfTag } from './tags.ts';
import { showUploadProblems } from './upload-problems.ts';

// ---- Plain text

export function insertPlainTextAtRangeInto(root: HTMLElement, text: string, range?: Range | null): void {
  // Windows and old Mac line breaks become \n, so a\r\nb gives one break and not two.
  const plain = text.replace(/\r\n?/g, '\n');
  // Returns before the focus moves, so an empty text leaves the caret where it is.
  if (!plain) return;
  focusEditor(root, range ?? captureEditorRange(root));
  const content = document.createDocumentFragment();
  // The space at the end keeps the inserted text apart from whatever follows it.
  appendPlainTextWithBreaksTo(content, `${plain} `);
  insertNodeAtCaretIn(root, content);
  // Only the composer's own prompt is scanned for assets, not the one in the edit dialog.
  if (root === editor()) schedulePromptAssetScan(0);
}

export function insertPlainTextAtRange(text: string, range?: Range | null): void {
  const root = editor();
  if (root) insertPlainTextAtRangeInto(root, text, range);
}

const readFileText = async (file: File, onDoubt: () => void): Promise<string> =>
  decodeText(new Uint8Array(await file.arrayBuffer()), { message: '读取文本文档失败', onDoubt });

async function insertTextFilesIntoEditor(
  files: readonly File[],
  range?: Range | null,
): Promise<IntakeCounts & { warning: string }> {
  const scope = projectEditorScope();
  const documents = files.filter(isTextFile);
  const texts: string[] = [];
  // One warning serves all documents, however many of them were doubtful.
  let warning = '';
  const onDoubt = () => {
    warning = GARBLED;
  };
  for (const file of documents) {
    // A file that can't be read gives null, so it differs from an empty document, which counts as
    // a success.
    const text = await readFileText(file, onDoubt).catch(() => null);
    if (text !== null) texts.push(text);
  }
  const counts = { total: documents.length, success: texts.length, failed: documents.length - texts.length, warning };
  // Checked after the last read and before the insertion, because the text would otherwise land in
  // the prompt of another project.
  if (!projectEditorScopeMatches(scope)) return { ...counts, cancelled: true };
  // Several documents go in as one text with a blank line between them, in the order of the files.
  if (texts.length) insertPlainTextAtRange(texts.join('\n\n'), range);
  return counts;
}

// ---- Files

/** Returns false when none of the files can be used in a prompt. */
export async function handlePromptFiles(files: readonly File[], range?: Range | null): Promise<boolean> {
  try {
    requireGenerationProject();
  } catch (error) {
    setStatus(messageOf(error), true);
    // The message has already told the user why nothing happens. False would mean that the files
    // are of no use here.
    return true;
  }
  const scope = projectEditorScope();
  if (!files.some(file => isImageFile(file) || isTextFile(file) || isReferenceMediaFile(file))) return false;
  // Documents come first, because `range` describes the prompt as it was at the drop, and uploads
  // could change the prompt meanwhile.
  const texts = await insertTextFilesIntoEditor(files, range);
  if (!projectEditorScopeMatches(scope)) return true;
  // Upload both at the same time, so that all references are in the draft from the start, however long the pictures take.
  const [images, media] = await Promise.all([uploadFiles(files), uploadReferenceMedia(files)]);
  if (!projectEditorScopeMatches(scope)) return true;
  // The upload that ended last has replaced the message of the other one, so show the problems of both.
  const problems = [images.problem, media.problem].filter(problem => problem !== undefined);
  if (problems.length) showUploadProblems(problems);
  // Without documents the messages of the uploads stay as they are.
  if (!texts.total) return true;
  const counts = `成功 ${texts.success} 个，失败 ${texts.failed} 个；图片 ${images.success}/${images.total}；参考素材 ${media.success}/${media.total}`;
  setStatus(`已导入文本文档：${counts}${texts.warning && `。${texts.warning}`}`, texts.failed + images.failed + media.failed > 0);
  return true;
}

/** Handles a drop on the row of pictures, which accepts only pictures. */
export async function handleImageUploadDrop(event: DragEvent): Promise<void> {
  // Without this the browser would open the dropped file in place of the page.
  event.preventDefault();
  event.stopPropagation();
  for (const id of ['dropZone', 'imageList']) document.getElementById(id)?.classList.remove('over');
  // The user has dropped one of these pictures back on its row, or a reference from the prompt.
  if (event.dataTransfer?.types.some(type => type.startsWith(OWN_DRAG))) return;
  // Taken before the files are collected, because reading folders or fetching a picture takes time
  // in which the user can open another project.
  const scope = projectEditorScope();
  const files = event.dataTransfer ? await collectDataTransferFiles(event.dataTransfer) : [];
  if (!projectEditorScopeMatches(scope)) return;
  if (files.length) await uploadFiles(files);
  else setStatus('没有检测到可上传图片；若拖入失败，请点击“上传图片”选择本地文件', true);
}

// ---- The clipboard

/** Clipboard format in which copied text keeps its references when it is pasted into a prompt. */
const PROMPT_CLIPBOARD_TYPE = 'application/x-davedu-prompt';
type Piece = string | { id: string; name: string; type: string };

function piecesOf(content: Node): Piece[] {
  return [...content.childNodes].flatMap((node): Piece[] => {
    // Tags are tested first, so that the label inside a tag isn't copied as text as well.
    if (isTag(node)) return [{ id: node.dataset.id ?? '', name: node.dataset.name ?? '', type: typeOfTag(node) }];
    if (node instanceof Text) return [node.data];
    if (node instanceof HTMLBRElement) return ['\n'];
    // A block ends with a line break, so two blocks with a and b give a, \n, b, \n. Other elements
    // only pass on their content.
    return node instanceof Element && isBlock(node) ? [...piecesOf(node), '\n'] : piecesOf(node);
  });
}

function readPieces(clipboard: DataTransfer): Piece[] {
  try {
    const pieces: unknown = JSON.parse(clipboard.getData(PROMPT_CLIPBOARD_TYPE) || '[]');
    // Other programs can write this format too, so entries that are neither text nor objects are
    // left out. The fields of the objects remain unchecked, which is why insertPieces passes the
    // name through stringOf.
    return Array.isArray(pieces) ? pieces.filter((piece): piece is Piece => typeof piece === 'string' || isObject(piece)) : [];
  } catch {
    // Unreadable data counts as no pieces, and the paste goes on with the plain text.
    return [];
  }
}

export function keepTagsInClipboard(root: HTMLElement): void {
  const copy = (event: ClipboardEvent) => {
    const range = captureEditorRange(root);
    // Returning here leaves the event to the browser, which then copies in its usual way.
    if (!range || range.collapsed || !isInside(root, range) || !event.clipboardData) return;
    event.preventDefault();
    const content = range.cloneContents();
    event.clipboardData.setData('text/plain', textOf(content));
    // Written only if the selection holds a reference. Otherwise the plain text above carries
    // everything.
    if (tagsIn(content).length) event.clipboardData.setData(PROMPT_CLIPBOARD_TYPE, JSON.stringify(piecesOf(content)));
    // preventDefault has also stopped the browser from removing the text, so a cut has to do it
    // here.
    if (event.type === 'cut') getSelection()?.getRangeAt(0).deleteContents();
  };
  root.addEventListener('copy', copy);
  root.addEventListener('cut', copy);
}

/** References that are unknown here are inserted as plain text. */
function insertPieces(root: HTMLElement, pieces: readonly Piece[], known: readonly Referable[], range: Range | null): void {
  const content = document.createDocumentFragment();
  for (const piece of pieces) {
    if (typeof piece === 'string') content.append(piece);
    else {
      // The id is tried first. If it is unknown, the name must match together with the type, so
      // that a picture and a clip of the same name aren't mixed up.
      const item =
        known.find(({ id }) => id === piece.id) ??
        known.find(one => one.name === piece.name && assetMediaType(one) === piece.type);
      content.append(item ? createRefTag(item) : `@${stringOf(piece.name)}`);
    }
  }
  focusEditor(root, range);
  insertNodeAtCaretIn(root, content);
  // Adds the assets behind pasted references to the composer's lists.
  if (root === editor()) schedulePromptAssetScan(0);
}

/**
 * stopPropagation doesn't hold back other listeners on the same element, so handled events are
 * remembered here. The set is weak and keeps no event alive.
 */
const taken = new WeakSet<Event>();

/** Returns true if it has handled the paste. Otherwise the browser does. */
export function handlePromptPasteEvent(event: ClipboardEvent, root: HTMLElement | null, target: 'main' | 'edit'): boolean {
  if (!event || !root || taken.has(event)) return false;
  const clipboard = event.clipboardData;
  if (!clipboard) return false;
  const scope = projectEditorScope();
  const task = target === 'edit' ? editedTask.activeEditTask : null;
  const isCurrent = () => projectEditorScopeMatches(scope) && (target === 'main' || editedTask.activeEditTask === task);
  // Captured before anything is inserted or moves the focus, so that the paste goes where the
  // caret was.
  const range = captureEditorRange(root);
  const take = () => {
    taken.add(event);
    event.preventDefault();
    event.stopPropagation();
  };
  const changed = () => {
    if (target === 'main') promptEdits.changed();
  };

  const pieces = readPieces(clipboard);
  const text = clipboard.getData('text/plain');
  // Text wins over a picture, because some programs put both on the clipboard when the user copies
  // words.
  if (pieces.length || text) {
    take();
    // The lists of the prompt come before the library, so for a name that occurs in both, the
    // prompt's own reference is found first.
    const lists = target === 'main' ? [composer.images, composer.referenceMedia] : [editedTask.editImages, editedTask.editMedia];
    if (pieces.length) insertPieces(root, pieces, [...lists.flat(), ...assetLibrary.assets], range);
    else insertPlainTextAtRangeInto(root, text, range);
    changed();
    return true;
  }
  const html = clipboard.getData('text/html');
  // Without plain text a picture wins over HTML, because browsers add an img element when a
  // picture is copied from a page.
  const image = holdsImage(clipboard);
  if (!image && !html) return false;
  take();
  if (!image) {
    // Parsing into a separate document keeps only the words. Nothing of the markup reaches the
    // editor.
    insertPlainTextAtRangeInto(root, new DOMParser().parseFromString(html, 'text/html').body.textContent ?? '', range);
    changed();
    return true;
  }
  const files = collectClipboardImageFiles(clipboard);
  // Still true, because the event has been taken and the browser won't paste anything itself.
  if (!files.length || !isCurrent()) return true;
  if (target === 'main') void uploadFiles(files);
  else {
    // Passes on the list itself, because the upload recognises the edit dialog by comparing the
    // arrays. The same list is used for binding afterwards.
    const images = editedTask.editImages;
    void uploadFilesToImageList(files, images, () => editedTask.changed()).then(() => {
      // The upload may outlast the dialog, so references are bound only if the same task is still
      // open in the same project.
      if (isCurrent()) autoBindSubjectReferences({ root, assets: images, silent: true });
    });
  }
  return true;
}
