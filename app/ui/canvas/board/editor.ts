// The selection, and the edits of the open board's cards and links, with undo. An edit makes all its checks before it changes
// anything, so a refused edit leaves the board as it was.
import { Failure } from '../../../rules/failure.ts';
import { cut } from '../../../rules/text.ts';
import {
  type CanvasBoard,
  type CanvasJob,
  type CanvasNode,
  cleanGroups,
  isMediaType,
  KINDS,
  MAX_MEDIA_BYTES,
  MAX_NODES,
  MAX_TEXT,
  type NodeType,
  newEdge,
  newId,
  type Point,
  createIdReplacer,
} from './document.ts';
import { type Box, placement } from './geometry.ts';
import type { BoardStore } from './store.ts';

const MAX_UNDO = 60;
const COPY_OFFSET = 36;
const NEW_CARD_HEIGHTS = { text: 230, empty: 280, media: 400, result: 300 };
const FULL = '单张画布最多放置 500 个节点';

export type Tool = 'select' | 'hand' | 'link';
type Snapshot = Pick<CanvasBoard, 'nodes' | 'edges'>;

export interface JobResult {
  index: number;
  resultUrl: string;
}

/** Adds a result to a stored undo or redo state, as if the result had been there already. */
function addResult({ nodes, edges }: Snapshot, result: CanvasNode, sourceId: string): void {
  const same = nodes.find(({ id }) => id === result.id);
  if (same && !same.asset) {
    const { asset, resultUrl, name } = result;
    Object.assign(same, { asset, resultUrl, name });
    return;
  }
  const card = structuredClone(result);
  // In this state, the card with the same id holds another file, so the result becomes a card of its own.
  if (same) Object.assign(card, { id: newId(), x: card.x + COPY_OFFSET, y: card.y + COPY_OFFSET });
  if (card.id !== sourceId && nodes.some(({ id }) => id === sourceId)) edges.push(newEdge(sourceId, card.id));
  nodes.push(card);
  cleanGroups(nodes);
}

/** What the editor needs from the drawn board. */
interface Surface {
  boxOf(node: CanvasNode): Box;
  center(): Point;
  centerOn(node: CanvasNode): void;
  focusText(id: string): void;
  redraw(): void;
  toast(text: string): void;
}

export class Editor {
  selected = new Set<string>();
  selectedEdge = '';
  /** The card from which a link is being made. */
  linkSource = '';
  tool: Tool = 'select';
  /** The card whose settings the user has closed. */
  closedFor = '';
  private stacks: Record<'undo' | 'redo', Snapshot[]> = { undo: [], redo: [] };
  /** True if the next keystroke begins an undo step. */
  private beginsTyping = true;

  constructor(
    private readonly store: BoardStore,
    private readonly surface: Surface,
  ) {}

  get nodes(): CanvasNode[] {
    return this.store.board?.nodes ?? [];
  }

  get selectedNodes(): CanvasNode[] {
    return this.nodes.filter(({ id }) => this.selected.has(id));
  }

  /** The selected card, when there is exactly one. */
  get single(): CanvasNode | undefined {
    return this.selected.size === 1 ? this.selectedNodes[0] : undefined;
  }

  get selectedGroups(): Set<string> {
    return new Set(this.selectedNodes.flatMap(node => node.groupId ?? []));
  }

  /** Prepares for another board. The selected tool stays. */
  reset(): void {
    this.stacks = { undo: [], redo: [] };
    this.closedFor = '';
    this.clearSelection();
  }

  // Selection

  select(ids: Iterable<string>, edge = ''): void {
    this.selected = new Set(ids);
    this.selectedEdge = edge;
    this.surface.redraw();
  }

  /** Selects the cards, and shows the settings again if the user has closed them. */
  choose(ids: Iterable<string>): void {
    this.closedFor = '';
    this.select(ids);
  }

  closeSettings(): void {
    this.closedFor = this.single?.id ?? '';
    this.surface.redraw();
  }

  focusNode(id: string): void {
    const node = this.store.node(id);
    if (!node) return;
    this.choose([id]);
    this.surface.centerOn(node);
  }

  /** The cards, and every card that shares a group with one of them. */
  groupedSelection(ids: Iterable<string>): string[] {
    const given = new Set(ids);
    const groups = new Set(this.nodes.filter(({ id }) => given.has(id)).map(node => node.groupId));
    return this.nodes.filter(({ id, groupId }) => given.has(id) || (groupId && groups.has(groupId))).map(({ id }) => id);
  }

  setTool(tool: Tool): void {
    this.tool = tool;
    this.setLinkSource('');
    if (tool === 'link') this.surface.toast('从起点卡片拖到目标卡片即可连线，Esc 取消');
  }

  setLinkSource(id: string): void {
    this.linkSource = id;
    this.select(id ? [id] : this.selected, id ? '' : this.selectedEdge);
  }

  // Undo

  can(step: 'undo' | 'redo'): boolean {
    return this.stacks[step].length > 0;
  }

  checkpoint(): void {
    this.stacks = { undo: [...this.stacks.undo, this.snapshot()].slice(-MAX_UNDO), redo: [] };
    this.beginTyping();
  }

  /** Called when a text field gets the focus. Only its first keystroke records an undo step: a mere click must not end redo. */
  beginTyping(): void {
    this.beginsTyping = true;
  }

  history(step: 'undo' | 'redo'): void {
    const restored = this.stacks[step].pop();
    if (!restored) return;
    this.beginTyping();
    this.stacks[step === 'undo' ? 'redo' : 'undo'].push(this.snapshot());
    // A reverse prompt has been paid for, so undo and redo leave it on its picture.
    for (const { id, asset, reversePrompt } of this.nodes.filter(node => node.reversePrompt)) {
      const same = restored.nodes.find(node => node.id === id && node.asset === asset);
      if (same) same.reversePrompt = reversePrompt;
    }
    Object.assign(this.board, restored);
    this.clearSelection();
    this.changed();
  }

  // Cards

  /** Changes the fields as one undo step. */
  set(node: CanvasNode, fields: Partial<CanvasNode>): void {
    this.edit(() => Object.assign(node, fields));
  }

  /** Called on every keystroke. All that is typed without a break is one undo step. */
  type(id: string, fields: Pick<CanvasNode, 'text' | 'prompt'>): void {
    if (this.beginsTyping) this.checkpoint();
    this.beginsTyping = false;
    Object.assign(this.store.node(id) ?? {}, fields);
    this.changed();
  }

  addText(point?: Point, text = ''): void {
    const id = this.add({ type: 'text', name: '文字卡片', text: cut(text, MAX_TEXT) }, point, NEW_CARD_HEIGHTS.text);
    this.surface.focusText(id);
  }

  addNode(type: NodeType, point?: Point): void {
    if (type === 'text') this.addText(point);
    else
      this.add(
        { type, name: KINDS[type], prompt: '', mode: 'image', model: '', ratio: '1:1', count: 1 },
        point,
        NEW_CARD_HEIGHTS.empty,
      );
  }

  /** Adds a card for each file. If `target` is given, each new card is linked into that card. */
  async importMedia(files: readonly File[], point = this.surface.center(), target?: string): Promise<void> {
    if (!files.length) return;
    if (this.nodes.length + files.length > MAX_NODES) throw new Failure(`${FULL}，请新建画布继续。`);
    if (files.some(file => file.size > MAX_MEDIA_BYTES)) throw new Failure('单个素材不能超过 100 MB，请压缩后导入。');
    const media = files.map(file => {
      const [type] = file.type.split('/');
      if (!isMediaType(type)) throw new Failure('请选择图片、视频或音频文件。');
      return { file, type };
    });
    this.edit(board => {
      const ids = media.map(
        ({ file, type }) =>
          this.place({ asset: this.store.addMedia(file), type, name: file.name }, point, NEW_CARD_HEIGHTS.media).id,
      );
      if (target) board.edges.push(...ids.map(id => newEdge(id, target)));
      this.selected = new Set(target ? [target] : ids);
    });
    await this.store.save();
    this.surface.toast(`已添加 ${files.length} 份素材`);
  }

  addReferences(id: string, files: readonly File[]): Promise<void> {
    const { x, y } = this.existing(id);
    return this.importMedia(files, { x: x - 500, y }, id);
  }

  async uploadToNode(id: string, file: File): Promise<void> {
    const node = this.existing(id);
    if (!file.type.startsWith(`${node.type}/`)) throw new Failure(`请选择${KINDS[node.type]}文件`);
    if (file.size > MAX_MEDIA_BYTES) throw new Failure('素材不能超过 100 MB');
    this.edit(() => {
      Object.assign(node, { asset: this.store.addMedia(file), name: file.name });
      delete node.resultUrl;
    });
    await this.store.save();
  }

  /**
   * Puts each result on the board, once. Results have been paid for, so undoing earlier steps doesn't remove them. The job's
   * runner marks the board as changed and saves it together with the job.
   */
  apply(job: CanvasJob, results: readonly JobResult[]): void {
    const applied = (job.applied ??= []);
    for (const { index, resultUrl } of results) {
      if (applied.includes(index)) continue;
      const card = this.placeResult(job, index, resultUrl);
      for (const state of [...this.stacks.undo, ...this.stacks.redo]) addResult(state, card, job.nodeId);
      applied.push(index);
    }
  }

  removeSelection(): void {
    const { selected, selectedEdge } = this;
    if (!selected.size && !selectedEdge) return;
    this.edit(board => {
      board.nodes = board.nodes.filter(({ id }) => !selected.has(id));
      board.edges = board.edges.filter(edge => edge.id !== selectedEdge && !this.touchesSelection(edge));
      cleanGroups(board.nodes);
      this.clearSelection();
    });
  }

  duplicate(): void {
    const originals = this.selectedNodes;
    if (!originals.length) return;
    if (this.nodes.length + originals.length > MAX_NODES) throw new Failure(FULL);
    const replaceId = createIdReplacer();
    const copyOf = (id: string) => (this.selected.has(id) ? replaceId(id) : id);
    const copies = structuredClone(originals);
    for (const copy of copies) {
      Object.assign(copy, { id: copyOf(copy.id), x: copy.x + COPY_OFFSET, y: copy.y + COPY_OFFSET });
      copy.groupId &&= replaceId(copy.groupId);
      copy.referenceLabels &&= Object.fromEntries(Object.entries(copy.referenceLabels).map(([id, label]) => [copyOf(id), label]));
    }
    cleanGroups(copies);
    this.edit(board => {
      const inner = board.edges.filter(({ from, to }) => this.selected.has(from) && this.selected.has(to));
      board.edges.push(...inner.map(({ from, to }) => newEdge(copyOf(from), copyOf(to))));
      board.nodes.push(...copies);
      this.selected = new Set(copies.map(({ id }) => id));
    });
  }

  // Links

  /** The first call sets the source of a new link, the second call its target. */
  connect(id: string): void {
    const from = this.linkSource;
    if (!from) this.setLinkSource(id);
    else if (from === id) this.surface.toast('请选择另一张卡片');
    else {
      if (!this.board.edges.some(edge => edge.from === from && edge.to === id))
        this.edit(board => board.edges.push(newEdge(from, id)));
      this.setLinkSource('');
    }
  }

  canUnlink(): boolean {
    return this.board.edges.some(edge => this.touchesSelection(edge));
  }

  unlink(): void {
    if (!this.canUnlink()) return;
    this.edit(board => {
      board.edges = board.edges.filter(edge => !this.touchesSelection(edge));
    });
  }

  // Groups

  canGroup(): boolean {
    return new Set(this.selectedNodes.map(node => node.groupId ?? node.id)).size > 1;
  }

  groupSelection(): void {
    if (!this.canGroup()) return;
    const groupId = newId();
    this.edit(() => {
      this.clearSelection(this.groupedSelection(this.selected));
      for (const node of this.selectedNodes) node.groupId = groupId;
    });
    this.surface.toast('已编组 · 拖动组标题或卡片标题可整体移动');
  }

  ungroupSelection(): void {
    if (!this.selectedGroups.size) return;
    this.edit(() => {
      this.selected = new Set(this.groupedSelection(this.selected));
      for (const node of this.selectedNodes) delete node.groupId;
    });
    this.surface.toast('已解散编组，节点和连线保留');
  }

  private get board(): CanvasBoard {
    if (!this.store.board) throw new Failure('操作未完成，请重试');
    return this.store.board;
  }

  private existing(id: string): CanvasNode {
    const node = this.store.node(id);
    if (!node) throw new Failure('节点已删除');
    return node;
  }

  private snapshot(): Snapshot {
    const { nodes, edges } = this.board;
    // A link is never changed, only added or removed.
    return { nodes: structuredClone(nodes), edges: [...edges] };
  }

  private touchesSelection({ from, to }: { from: string; to: string }): boolean {
    return this.selected.has(from) || this.selected.has(to);
  }

  private clearSelection(except: readonly string[] = []): void {
    this.selected = new Set(except);
    this.selectedEdge = '';
    this.linkSource = '';
  }

  private changed(): void {
    this.store.markChanged();
    this.surface.redraw();
  }

  private edit(change: (board: CanvasBoard) => void): void {
    this.checkpoint();
    change(this.board);
    this.changed();
  }

  /** Puts a new card at a free place near the point. */
  private place(fields: Omit<CanvasNode, 'id' | 'x' | 'y'>, near: Point, height: number): CanvasNode {
    const taken = this.nodes.map(node => this.surface.boxOf(node));
    const card = { id: newId(), ...fields, ...placement(taken, near, height) };
    this.board.nodes.push(card);
    return card;
  }

  private add(fields: Omit<CanvasNode, 'id' | 'x' | 'y'>, point: Point | undefined, height: number): string {
    if (this.nodes.length >= MAX_NODES) throw new Failure(FULL);
    this.checkpoint();
    const { id } = this.place(fields, point ?? this.surface.center(), height);
    this.clearSelection();
    this.focusNode(id);
    this.changed();
    return id;
  }

  private placeResult(job: CanvasJob, index: number, resultUrl: string): CanvasNode {
    const source = this.store.node(job.nodeId);
    const type = job.kind === 'video' ? 'video' : 'image';
    const { prompt = '', ratio, resolution, settings } = job.request ?? {};
    const [made, opening] = [`生成${KINDS[type]}`, cut(prompt, 24)];
    if (index === 0 && source?.type === type && !source.asset)
      return Object.assign(source, { asset: newId(), resultUrl, name: `${made} · ${opening}` });
    const name = job.upscaleResolution
      ? `视频超分 ${job.upscaleResolution.toUpperCase()} · ${source?.name || '视频'}`
      : `${made} ${index + 1} · ${opening}`;
    const card = { type, asset: newId(), resultUrl, name, prompt, model: job.model, count: 1 } as const;
    const format = {
      ratio: settings?.ratio ?? ratio,
      resolution,
      videoResolution: settings?.resolution,
      duration: settings?.duration,
    };
    const placed = this.place({ ...card, ...format }, { x: job.x + 620, y: job.y + 100 + index * 300 }, NEW_CARD_HEIGHTS.result);
    if (source) this.board.edges.push(newEdge(source.id, placed.id));
    return placed;
  }
}
