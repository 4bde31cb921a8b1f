// A prompt may name its subjects in a line such as "主体：小明=@，灯笼=@". An "@" there becomes the reference of that name if there
// is one, as if the user had chosen it from the list. An "@" anywhere else isn't changed.
import { automationAssetKey, isAudioAsset } from '../assets/helpers.ts';
import { assetLibrary } from '../assets/state.ts';
import { editor } from '../elements.ts';
import { setStatus } from '../status-line.ts';
import { composer } from './state.ts';
import { createRefTag, isTag, type Referable } from './tags.ts';

interface Options {
  root?: HTMLElement | null;
  /** Searched before the library and the composer's pictures. */
  assets?: readonly Referable[];
  silent?: boolean;
}

/** One visible line. Each part is text of `node`: `from` is its position in the node, and `start` its position in the line. */
interface Line {
  text: string;
  parts: { node: Text; from: number; start: number; length: number }[];
}

const HEADER = /^\s*主体\s*[:：]?\s*/;
const LABEL = /(?:提示词|正文|内容|prompt)\s*[:：]/i;
const BINDING = /([^=，,、；;|]+?)\s*=\s*@/g;

function candidatesByName(assets: readonly Referable[]): Map<string, Referable> {
  const found = new Map<string, Referable>();
  const all: readonly (Referable & { status?: unknown })[] = [...assets, ...assetLibrary.assets, ...composer.images];
  for (const item of all) {
    const { id, name, status = 'ok' } = item;
    if (!id || !name || status !== 'ok') continue;
    const key = automationAssetKey(name);
    const known = found.get(key);
    // A picture or clip is preferred to a sound of the same name.
    if (!known || (isAudioAsset(known) && !isAudioAsset(item))) found.set(key, item);
  }
  return found;
}

function linesOf(root: Node): Line[] {
  const lines: Line[] = [{ text: '', parts: [] }];
  const line = () => lines.at(-1) as Line;
  const next = () => void lines.push({ text: '', parts: [] });
  const read = (node: Text) => {
    let from = 0;
    for (const [index, text] of node.data.split('\n').entries()) {
      if (index) next();
      line().parts.push({ node, from, start: line().text.length, length: text.length });
      line().text += text;
      from += text.length + 1;
    }
  };
  const walk = (parent: Node) => {
    for (const node of parent.childNodes) {
      if (node instanceof Text) read(node);
      else if (node instanceof HTMLBRElement) next();
      else if (isTag(node)) line().text += `@${node.dataset.name}`;
      else walk(node);
    }
  };
  walk(root);
  return lines;
}

interface Target {
  node: Text;
  offset: number;
  item: Referable;
}

export function autoBindSubjectReferences({ root = editor(), assets = [], silent = false }: Options = {}): {
  bound: number;
  missing: string[];
} {
  if (!root) return { bound: 0, missing: [] };
  const known = candidatesByName(assets);
  const missing = new Set<string>();
  const targets: Target[] = [];
  for (const { text, parts } of linesOf(root)) {
    const header = HEADER.exec(text)?.[0];
    if (header === undefined) continue;
    const rest = text.slice(header.length);
    const subjects = rest.slice(0, LABEL.exec(rest)?.index);
    for (const match of subjects.matchAll(BINDING)) {
      const name = (match[1] ?? '').trim();
      const item = known.get(automationAssetKey(name));
      if (!item) {
        if (name) missing.add(name);
        continue;
      }
      const at = header.length + match.index + match[0].length - 1;
      // Tags have no parts. An "@" inside one already has its reference.
      const part = parts.find(({ start, length }) => at >= start && at < start + length);
      if (part) targets.push({ node: part.node, offset: part.from + at - part.start, item });
    }
  }

  let bound = 0;
  // Replace from the end to the start, because each replacement moves the text after it.
  for (const { node, offset, item } of targets.toReversed()) {
    if (!node.isConnected || node.data[offset] !== '@') continue;
    const sign = node.splitText(offset);
    sign.splitText(1);
    sign.replaceWith(createRefTag(item));
    bound += 1;
  }
  if (!silent) say(bound, [...missing]);
  return { bound, missing: [...missing] };
}

function say(bound: number, missing: readonly string[]): void {
  if (bound) setStatus(`已自动关联主体 ${bound} 个${missing.length ? `，未找到 ${missing.length} 个` : ''}`);
  else if (missing.length) setStatus(`主体资产未匹配：${missing.join('、')}`, true);
}
