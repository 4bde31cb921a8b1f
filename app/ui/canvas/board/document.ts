// A board as it is stored: its cards, the links between them, the view, and the jobs that run for its cards.
import type { VideoSubmitRequest } from '../../../rules/workflow/video-run.ts';
import type { ImageJobRequest } from '../../kit/image-job.ts';

export const KINDS = { text: '文字', image: '图片', video: '视频', audio: '音频', config: '生成配置' } as const;
export const MEDIA_TYPES = ['image', 'video', 'audio'] as const;
export const RATIOS = ['1:1', '16:9', '9:16', '4:3', '3:4', '3:2', '2:3'] as const;
export const RESULT_COUNTS = [1, 2, 3, 4] as const;
export const MAX_NODES = 500;
export const MAX_MEDIA_BYTES = 100 * 1024 * 1024;
export const MAX_TEXT = 100_000;
export const MAX_NODE_NAME = 160;
export const MAX_BOARD_NAME = 80;

export type NodeType = keyof typeof KINDS;
export type MediaType = (typeof MEDIA_TYPES)[number];
export type Mode = Exclude<NodeType, 'config'>;

export interface Point {
  x: number;
  y: number;
}

/** The point (wx, wy) of the board is drawn at (x + wx × z, y + wy × z) from the viewport's corner. */
export interface View extends Point {
  z: number;
}

export interface ReversePromptRecord {
  /** The media that the record is about. */
  asset: string;
  /** The exact request body, kept until an answer arrives. */
  request?: object;
  result: string;
  /** The result as it arrived, before the user changed it. Missing in older records. */
  answer?: string;
  /** In older records: true if the user has changed the result. */
  edited?: boolean;
  error: string;
  /** True if sending the stored request again can't succeed. */
  failed?: boolean;
}

export interface CanvasNode extends Point {
  id: string;
  type: NodeType;
  name: string;
  text?: string;
  /** The id of the card's media. Copies of a card share it. */
  asset?: string;
  /** The address of a generated result. Its bytes are not stored with the board. */
  resultUrl?: string;
  prompt?: string;
  mode?: Mode;
  model?: string;
  ratio?: string;
  count?: number;
  resolution?: string;
  duration?: number;
  videoResolution?: string;
  /** The id of the card's group. A group has at least two cards. */
  groupId?: string;
  /** The names that the prompt uses for the cards linked into this card, by card id. */
  referenceLabels?: Record<string, string>;
  reversePrompt?: ReversePromptRecord;
}

export interface CanvasEdge {
  id: string;
  from: string;
  to: string;
}

/** x and y are the place of the source card when the job began. */
export interface CanvasJob extends Point {
  id: string;
  nodeId: string;
  model: string;
  status: string;
  message: string;
  /** The indexes of the results that already have a card. */
  applied?: number[];
  kind?: 'video';
  owner?: string;
  upscaleResolution?: string;
  request?: { prompt?: string; ratio?: string; resolution?: string; settings?: VideoSubmitRequest['settings'] };
}

export interface CanvasImageJob extends CanvasJob {
  request: ImageJobRequest;
  /** Missing in older boards. */
  orderedAt?: number;
  error?: string;
  failed?: number;
  /** The indexes of the pictures that were copied into the project, or that the cloud no longer has. */
  copied?: number[];
}

export interface CanvasVideoItem {
  index: number;
  /** The idempotency key of this video's one paid request. */
  key: string;
  status: 'queued' | 'submitting' | 'processing' | 'saving' | 'completed' | 'failed';
  taskId: string;
  error?: string;
}

export interface CanvasVideoJob extends CanvasJob {
  owner: string;
  projectId: string;
  request: Omit<VideoSubmitRequest, 'key'>;
  items: CanvasVideoItem[];
}

export interface CanvasUpscaleJob extends CanvasJob {
  sourceId: string;
  upscaleId?: string;
  payload?: { requestId?: string };
}

export interface CanvasBoard {
  version: 1;
  id: string;
  /** Empty for a board that was made before there were projects. */
  projectId: string;
  name: string;
  updatedAt: number;
  view: View;
  grid: boolean;
  /** Later cards are drawn above earlier ones. */
  nodes: CanvasNode[];
  edges: CanvasEdge[];
  imageJobs?: CanvasImageJob[];
  videoJobs?: CanvasVideoJob[];
  upscaleJobs?: CanvasUpscaleJob[];
}

export interface BoardSummary {
  id: string;
  name: string;
  updatedAt: number;
  count: number;
  preview: Pick<CanvasNode, 'type' | 'x' | 'y'>[];
}

export const newId = (): string => crypto.randomUUID();
export const newEdge = (from: string, to: string): CanvasEdge => ({ id: newId(), from, to });

export const isMediaType = (type: unknown): type is MediaType => (MEDIA_TYPES as readonly unknown[]).includes(type);
export const isPending = ({ status }: { status: string }): boolean => status !== 'completed' && status !== 'failed';

/** What a card generates. */
export const modeOf = (node: CanvasNode): Mode => (node.type === 'config' ? (node.mode ?? 'image') : node.type);

export const boardInfo = ({ id, name, updatedAt, nodes }: CanvasBoard): BoardSummary => ({
  id,
  name,
  updatedAt,
  count: nodes.length,
  preview: nodes.map(({ type, x, y }) => ({ type, x, y })),
});

export const mediaIdsOf = (nodes: readonly CanvasNode[]): string[] => [...new Set(nodes.flatMap(node => node.asset || []))];

/** The members of each group, in the order of the groups' first cards. */
export function groupsOf(nodes: readonly CanvasNode[]): Map<string, CanvasNode[]> {
  const groups = new Map<string, CanvasNode[]>();
  for (const node of nodes) {
    if (!node.groupId || typeof node.groupId !== 'string') continue;
    if (!groups.has(node.groupId)) groups.set(node.groupId, []);
    groups.get(node.groupId)?.push(node);
  }
  return groups;
}

/** Dissolves the groups that have fewer than two members among these cards. */
export function cleanGroups(nodes: readonly CanvasNode[]): void {
  const groups = groupsOf(nodes);
  for (const node of nodes) if ((groups.get(node.groupId ?? '')?.length ?? 0) < 2) delete node.groupId;
}

/** Returns a function that replaces ids. It always gives the same new id for the same old id. */
export function createIdReplacer(): (old: string) => string {
  const ids = new Map<string, string>();
  return old => {
    const id = ids.get(old) ?? newId();
    ids.set(old, id);
    return id;
  };
}
