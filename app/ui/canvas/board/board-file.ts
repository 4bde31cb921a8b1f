// Exports and imports a board with all its media as one file. An import keeps only the fields it knows and replaces all ids.
// It checks the whole file before anything on the page changes.
import { fromBase64, toBase64 } from '../../../rules/bytes.ts';
import { Failure } from '../../../rules/failure.ts';
import { BROKEN_OFF } from '../../../rules/manual-downloads.ts';
import { type JsonObject, objectOf, own, parseJson, stringOf } from '../../../rules/records.ts';
import { cut, isText } from '../../../rules/text.ts';
import type { GrowingFile } from '../../kit/media/save-file.ts';
import {
  type CanvasBoard,
  type CanvasNode,
  RESULT_COUNTS,
  cleanGroups,
  isMediaType,
  KINDS,
  MAX_BOARD_NAME,
  MAX_MEDIA_BYTES,
  MAX_NODE_NAME,
  MAX_NODES,
  MAX_TEXT,
  type NodeType,
  newEdge,
  RATIOS,
  createIdReplacer,
} from './document.ts';
import { isReferenceLabel } from './references.ts';
import type { BoardContent } from './store.ts';

const FORMAT = 'davedu-canvas';
const MAX_FILE_BYTES = 150 * 1024 * 1024;
const MAX_EDGES = 2000;
const MAX_COORDINATE = 10_000_000;
/** A multiple of three, so that the encoded slices can be joined. */
const SLICE_BYTES = 3 * 256 * 1024;
/**
 * `;base64,` must follow the type directly, so a type with parameters doesn't match. `exportBoard`
 * cuts parameters off for this reason.
 */
const DATA_HEAD = /^data:((?:image|video|audio)\/[a-z0-9.+-]+);base64,/i;
const BAD_MEDIA = '画布素材格式无效。';
const NOT_OURS = '请选择此工作台导出的画布文件。';

/** Returns a copy of the board with the files of all its cards. Later changes of the board don't change the copy. */
export async function copyWithMedia(
  open: CanvasBoard,
  loadMedia: (node: CanvasNode) => Promise<Blob | undefined>,
): Promise<BoardContent> {
  const board = structuredClone(open);
  const media = new Map<string, Blob>();
  for (const node of board.nodes) {
    // Duplicated cards share an asset id, so its file is loaded once, for the first of them. A
    // failure then names that card.
    if (!node.asset || media.has(node.asset)) continue;
    const missing = (text: string) => new Failure(`“${node.name}”：${text}`);
    const loaded = await loadMedia(node).catch(error => {
      throw error instanceof Failure ? missing(error.message) : error;
    });
    if (!loaded) throw missing('有素材文件缺失，无法完整导出。');
    media.set(node.asset, loaded);
  }
  return { board, media };
}

/**
 * Saves the board's file while encoding it: a large board is too long for one string, and too large for the page's memory.
 * Returns null if the user cancels; otherwise tells whether the file is within the limits for importing.
 */
export async function exportBoard(
  { board, media }: BoardContent,
  save: (name: string) => GrowingFile,
): Promise<{ importable: boolean } | null> {
  const file = save(`${board.name.replace(/[<>:"/\\|?*]/g, '_')}.${FORMAT}.json`);
  // Counts the encoded bytes, not the characters, because `importBoard` compares its limit with
  // the size of the file in bytes.
  let size = 0;
  const write = async (text: string) => {
    const bytes = new TextEncoder().encode(text);
    size += bytes.length;
    await file.write(bytes);
  };
  try {
    await write(`{"format":"${FORMAT}","version":1,"board":${JSON.stringify(board)},"assets":{`);
    let separator = '';
    for (const [id, data] of media) {
      // Cuts the type at the first semicolon, quote or backslash: `image/png;x=1` becomes
      // `image/png`. The rest would break the JSON string or the head that `decodeMedia` expects.
      await write(`${separator}${JSON.stringify(id)}:"data:${data.type.replace(/[;"\\].*/, '')};base64,`);
      // A file of 2,000,000 bytes is encoded as slices of 786,432, 786,432 and 427,136 bytes. The
      // full slices divide by three and so end without padding; a `=` in the middle would spoil
      // the joined text. Once the file has ended, no more slices are read.
      for (let at = 0; at < data.size && !file.end; at += SLICE_BYTES)
        await write(toBase64(new Uint8Array(await data.slice(at, at + SLICE_BYTES).arrayBuffer())));
      await write('"');
      separator = ',';
    }
    await write('}}');
    const { state, message } = await file.close();
    if (state === 'cancelled') return null;
    if (state !== 'completed') throw new Failure(message || BROKEN_OFF);
  } catch (error) {
    // The `Failure` thrown above also comes through here. A cancelled download has already
    // returned null and is not an error.
    file.cancel();
    throw error;
  }
  // These are the limits that `importBoard` checks. A board beyond them is still saved; the caller
  // just learns that the file can't be read back.
  const fits = size <= MAX_FILE_BYTES && [...media.values()].every(data => data.size <= MAX_MEDIA_BYTES);
  return { importable: fits && board.nodes.length <= MAX_NODES && board.edges.length <= MAX_EDGES };
}

const textIn = (value: unknown, max: number) => cut(stringOf(value), max);
/**
 * Falls back to the first value, so a missing or unknown resolution such as `8k` becomes `1k`.
 */
const among = <T>(values: readonly [T, ...T[]], value: unknown): T => values.find(one => one === value) ?? values[0];
/**
 * NaN and the infinities fail the comparison too, and so does the limit itself.
 */
const isCoordinate = (value: unknown): value is number => typeof value === 'number' && Math.abs(value) < MAX_COORDINATE;
/**
 * `Object.hasOwn` refuses names that `KINDS` merely inherits, such as `constructor`.
 */
const isNodeType = (value: unknown): value is NodeType => isText(value) && Object.hasOwn(KINDS, value);

/** Keeps the ids from the file; `importBoard` replaces them. */
function readNode(card: JsonObject): CanvasNode {
  const { id, type, x, y, duration, videoResolution, groupId } = card;
  if (!isText(id) || !isNodeType(type) || !isCoordinate(x) || !isCoordinate(y)) throw new Failure('画布节点数据无效。');
  // A bad id, type or position refuses the file; other bad fields get a default or are left out.
  // `asset` and `referenceLabels` are not read here, because `importBoard` must check them against
  // the rest of the file.
  return {
    id,
    type,
    name: textIn(card.name, MAX_NODE_NAME) || KINDS[type],
    x,
    y,
    prompt: textIn(card.prompt, MAX_TEXT),
    mode: among(['image', 'video', 'text', 'audio'] as const, card.mode),
    model: textIn(card.model, 200),
    resolution: among(['1k', '2k', '4k'], card.resolution),
    ratio: among(RATIOS, card.ratio),
    count: among(RESULT_COUNTS, card.count),
    ...(isText(groupId, 200) && { groupId }),
    ...(typeof duration === 'number' && Number.isInteger(duration) && duration >= 1 && duration <= 300 && { duration }),
    ...(isText(videoResolution) && { videoResolution: cut(videoResolution, 40) }),
    ...(type === 'text' && { text: textIn(card.text, MAX_TEXT) }),
  };
}

function decodeMedia(address: string): Blob {
  const [head, type] = DATA_HEAD.exec(address) ?? [];
  const data = address.slice(head?.length).replace(/[\r\n]/g, '');
  if (!head || !data) throw new Failure(BAD_MEDIA);
  // Restores padding that the file may lack: six characters are filled up to eight. The line
  // breaks had to go first, as they would count towards the length.
  const media = new Blob([fromBase64(data.padEnd(Math.ceil(data.length / 4) * 4, '='), BAD_MEDIA)], { type });
  if (media.size > MAX_MEDIA_BYTES) throw new Failure('素材过大。');
  return media;
}

/** Returns the file's content as a board with the id and the project of `blank`. */
export async function importBoard(file: Blob, blank: CanvasBoard): Promise<BoardContent> {
  // Checked before the text is read, so that an oversized file is not loaded into memory.
  if (file.size > MAX_FILE_BYTES) throw new Failure('画布文件超过 150 MB，请拆分后导入。');
  const content = objectOf(parseJson(await file.text(), NOT_OURS));
  const { name, grid, nodes: cards, edges: links } = objectOf(content.board);
  const isOurs = content.format === FORMAT && content.version === 1 && Array.isArray(cards) && Array.isArray(links);
  if (!isOurs || cards.length > MAX_NODES || links.length > MAX_EDGES) throw new Failure(NOT_OURS);

  // Cards, groups and media have separate replacers, so a card and a group that share an id in the
  // file still get different new ones.
  const [nodeId, groupId, mediaId] = [createIdReplacer(), createIdReplacer(), createIdReplacer()];
  // Collected before the loop because a card's labels can name a card that comes later in the
  // file.
  const allIds = new Set(cards.map(card => objectOf(card).id));
  const seen = new Set<string>();
  const media = new Map<string, Blob>();
  const nodes = cards.map(objectOf).map(card => {
    const node = readNode(card);
    // `seen` holds the ids from the file, so this check must come before the id is replaced. The
    // links below are checked against the same set.
    if (seen.has(node.id)) throw new Failure('画布节点数据无效。');
    seen.add(node.id);
    node.id = nodeId(node.id);
    node.groupId &&= groupId(node.groupId);
    if (isMediaType(node.type) && card.asset) {
      const address = own(objectOf(content.assets), stringOf(card.asset));
      // The media must be of the card's own kind: an image card with a `data:video/` address is
      // refused, and so is a web address.
      if (!isText(address) || !address.startsWith(`data:${node.type}/`)) throw new Failure(BAD_MEDIA);
      node.asset = mediaId(stringOf(card.asset));
      // Cards with the same asset id in the file get the same new id, so their media is decoded
      // once and stays shared.
      if (!media.has(node.asset)) media.set(node.asset, decodeMedia(address));
    }
    // Labels for cards that are not in the file are dropped. For a later card, `nodeId` already
    // fixes the new id that the card will get.
    for (const [id, label] of Object.entries(objectOf(card.referenceLabels)))
      if (allIds.has(id) && isReferenceLabel(label)) (node.referenceLabels ??= {})[nodeId(id)] = label;
    return node;
  });
  // Needs the complete list, since a group's second member may be the last card.
  cleanGroups(nodes);

  const edges = links.map(objectOf).map(({ from, to }) => {
    if (!isText(from) || !isText(to) || from === to || !seen.has(from) || !seen.has(to)) throw new Failure('画布连线数据无效。');
    return newEdge(nodeId(from), nodeId(to));
  });
  // `blank` comes first, so its id, project and view stay while the imported fields replace its
  // own. A missing `grid` counts as on.
  return { board: { ...blank, name: textIn(name, MAX_BOARD_NAME) || '导入的画布', grid: grid !== false, nodes, edges }, media };
}
