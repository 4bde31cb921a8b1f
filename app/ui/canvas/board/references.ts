// The cards that are linked into a card: how its prompt names them, and the combined prompt.
import { type CanvasBoard, type CanvasNode, isMediaType, type NodeType } from './document.ts';

const PREFIXES: Record<NodeType, string> = {
  image: '参考图',
  video: '参考视频',
  audio: '参考音频',
  text: '文本',
  config: '配置',
};

export const isReferenceLabel = (label: unknown): label is string =>
  typeof label === 'string' && /^(?:参考图|参考视频|参考音频|文本|配置)\d{1,6}$/.test(label);

/** The cards that are linked into this one, in the board's order, each only once. */
export function inputsOf(board: CanvasBoard, node: CanvasNode): CanvasNode[] {
  const sources = new Set(board.edges.filter(edge => edge.to === node.id).map(edge => edge.from));
  return board.nodes.filter(({ id }) => sources.has(id));
}

export const labelOf = (node: CanvasNode, input: CanvasNode): string => node.referenceLabels?.[input.id] ?? input.name;

/**
 * Labels the inputs that have no label yet, and returns true if there were any. Removing a link doesn't free its number, because
 * the prompt may still mention it.
 */
export function labelInputs(node: CanvasNode, inputs: readonly CanvasNode[]): boolean {
  const unlabelled = inputs.filter(input => !node.referenceLabels?.[input.id]);
  for (const { id, type } of unlabelled) {
    const prefix = PREFIXES[type];
    const given = Object.values(node.referenceLabels ?? {}).filter(label => label.startsWith(prefix));
    const highest = Math.max(0, ...given.map(label => Number(label.slice(prefix.length)) || 0));
    node.referenceLabels = { ...node.referenceLabels, [id]: `${prefix}${highest + 1}` };
  }
  return unlabelled.length > 0;
}

/** The prompt that is sent: the linked texts, then the card's own prompt. */
export const promptOf = (node: CanvasNode, inputs: readonly CanvasNode[]): string =>
  [...inputs.filter(input => input.type === 'text').map(input => input.text), node.prompt]
    .flatMap(text => text?.trim() || [])
    .join('\n\n');

/** The prompt as the user copies it, followed by the list of the linked media. */
export function assembledPrompt(node: CanvasNode, inputs: readonly CanvasNode[]): string {
  const media = inputs.filter(input => isMediaType(input.type));
  const lines = media.map(input => `${labelOf(node, input)} · ${input.name}${input.asset ? '' : '（尚未上传）'}`);
  return [promptOf(node, inputs), lines.length ? ['参考素材：', ...lines].join('\n') : ''].filter(Boolean).join('\n\n');
}
