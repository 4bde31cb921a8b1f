// Converts a chat reply to HTML. All text of the reply is escaped, so only the elements written in this file can appear.
import { escapeHtml } from '../../../rules/text.ts';

const FENCE = /^\s*```/;
const HEADING = /^#{1,6}\s+(.+)$/;
const LIST_ITEM = /^\s*(?:[-*]|(\d+)\.)\s+(.+)$/;

const inline = (text: string): string =>
  escapeHtml(text)
    .replace(/`([^`\n]+)`/g, '<code>$1</code>')
    .replace(/\*\*([^*\n]+)\*\*/g, '<strong>$1</strong>');

interface Item {
  /** The number as written in the reply, so that counting continues after text between two items. Absent for a bullet. */
  number?: string;
  text: string;
}

const listItem = ({ number, text }: Item): string => `<li${number ? ` value="${number}"` : ''}>${inline(text)}</li>`;

const codeBlock = (lines: string[]): string => `<pre><code>${escapeHtml(lines.join('\n'))}</code></pre>`;

export function formatChatText(source: unknown): string {
  let markup = '';
  let paragraph: string[] = [];
  let items: Item[] = [];
  let code: string[] | null = null;
  const close = () => {
    if (paragraph.length) markup += `<p>${paragraph.map(inline).join('<br>')}</p>`;
    const list = items[0]?.number ? 'ol' : 'ul';
    if (items.length) markup += `<${list}>${items.map(listItem).join('')}</${list}>`;
    paragraph = [];
    items = [];
  };

  for (const line of String(source ?? '').split('\n')) {
    const heading = HEADING.exec(line)?.[1];
    const [, number, item] = LIST_ITEM.exec(line) ?? [];
    if (FENCE.test(line)) {
      close();
      if (code) markup += codeBlock(code);
      code = code ? null : [];
    } else if (code) {
      code.push(line);
    } else if (!line.trim()) {
      close();
    } else if (heading) {
      close();
      markup += `<h3>${inline(heading)}</h3>`;
    } else if (item) {
      if (paragraph.length || Boolean(items[0]?.number) !== Boolean(number)) close();
      items.push({ number, text: item });
    } else {
      if (items.length) close();
      paragraph.push(line);
    }
  }
  close();
  return code ? markup + codeBlock(code) : markup;
}
