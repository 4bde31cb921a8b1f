// Converts a prompt between text and the editor's content. The text is what is sent, stored and shown elsewhere. In the text, a
// reference is "@" and its name. Both directions use the same rules, so references survive converting back and forth.
import { isDelimiter } from '../../../rules/references.ts';
import { editor } from '../elements.ts';
import { taskReferenceTokens } from '../tasks/images.ts';
import type { ReferenceImageItem, ReferenceMediaItem } from '../tasks/record.ts';
import { placeCaretAtEnd } from './caret.ts';
import { appendPlainTextWithBreaksTo, findReferenceByName } from './helpers.ts';
import { composer } from './state.ts';
import { createRefTag, isTag, typeOfTag } from './tags.ts';

/** The references of a request. With them, the text refers to pictures and clips by number. */
interface CapturedReferences {
  images: readonly { id: string }[];
  videos: readonly { id: string }[];
}

const BLOCKS = new Set(['div', 'p', 'li', 'section', 'article', 'header', 'footer']);
/** Elements that end a line without a `<br>`. */
export const isBlock = (node: Element): boolean => BLOCKS.has(node.localName);

function nameOfTag(tag: HTMLElement, captured?: CapturedReferences): string {
  const type = typeOfTag(tag);
  const list = type === 'image' ? captured?.images : type === 'video' ? captured?.videos : undefined;
  const place = list?.findIndex(({ id }) => id === tag.dataset.id) ?? -1;
  if (place < 0) return `@${tag.dataset.name}`;
  return `@${type === 'image' ? '图' : '视频'}${place + 1}`;
}

/** The text after a node. Skips the empty text nodes that edits leave behind. */
function textAfter(node: Node): string {
  let next = node.nextSibling;
  while (next instanceof Text && !next.data) next = next.nextSibling;
  return next?.textContent ?? '';
}

/** After one of these characters, "@" counts as part of an e-mail address and not as the start of a reference. */
const IN_WORD = /[A-Za-z0-9._%+-]$/;

/** The whole text, with the white space around it. */
export function textOf(root: Node, captured?: CapturedReferences): string {
  let text = '';
  for (const node of root.childNodes) {
    if (node instanceof Text) text += node.data;
    else if (isTag(node)) {
      const [next = ''] = textAfter(node);
      text += `${IN_WORD.test(text) ? ' ' : ''}${nameOfTag(node, captured)}${next && !isDelimiter(next) ? ' ' : ''}`;
    } else if (node instanceof HTMLBRElement) text += '\n';
    else if (node instanceof Element) text += textOf(node, captured) + (isBlock(node) ? '\n' : '');
  }
  return text;
}

export const exportPromptFromEditor = (root: Node, captured?: CapturedReferences): string =>
  textOf(root, captured)
    .replaceAll('\u00a0', ' ')
    .replace(/\n{3,}/g, '\n\n')
    .trim();

export const exportPrompt = (): string => {
  const root = editor();
  return root ? exportPromptFromEditor(root) : '';
};

export function restorePromptHtmlInto(
  root: HTMLElement,
  prompt: string,
  images: readonly ReferenceImageItem[],
  media: readonly ReferenceMediaItem[] = composer.referenceMedia,
): void {
  root.replaceChildren();
  /** Older prompts name a reference in square brackets. */
  const append = (text: string) => {
    for (const [index, part] of text.split(/\[([^\]\n]{1,80})\]/).entries()) {
      const item = index % 2 ? findReferenceByName(part, images, media) : undefined;
      if (item) root.append(createRefTag(item));
      else appendPlainTextWithBreaksTo(root, index % 2 ? `[${part}]` : part);
    }
  };
  let done = 0;
  for (const { item, start, end } of taskReferenceTokens(prompt, images, media)) {
    if (!item) continue;
    append(prompt.slice(done, start));
    root.append(createRefTag(item));
    done = end;
  }
  append(prompt.slice(done));
  placeCaretAtEnd(root);
}
