// The panels of the selected card, the bodies of configuration cards, and the start of a generation from either.
import './panels.css';
import { type ComponentChildren, render } from 'preact';
import { Failure } from '../../../rules/failure.ts';
import { copyText } from '../../kit/copy.ts';
import { poll } from '../../kit/page/visible.ts';
import { type CanvasNode, MEDIA_TYPES, modeOf } from '../board/document.ts';
import type { Box } from '../board/geometry.ts';
import { assembledPrompt, inputsOf, labelInputs } from '../board/references.ts';
import { elements } from '../page/elements.ts';
import { pickFiles } from '../stage/files.ts';
import { Catalogs } from './catalogs.ts';
import { generationButton, priceOf, videoDefaults } from './choices.ts';
import { ConfigBody, configSummary } from './config-card.tsx';
import type { CanvasPanelHost } from './host.ts';
import { Inspector } from './inspector.tsx';
import { downloadNode, NodeActions, openNodeInfo } from './node-actions.tsx';
import { createPlacement } from './placement.ts';

/** The image page and the video page also look for new prices this often. */
const PRICES_MS = 30_000;

interface CanvasPanels {
  refresh(): void;
  /** Measures the page and places the panels beside their card. */
  position(): void;
  /** Moves the panels with their card without measuring again, during a gesture. */
  follow(): void;
  configBody(node: CanvasNode): { shows: string; body: ComponentChildren };
  /** The actions by the name in a button's `data-action`. */
  actions: Record<string, () => unknown>;
}

export function createCanvasPanels(host: CanvasPanelHost): CanvasPanels {
  const { store, editor, jobs, cards, view } = host;
  const placement = createPlacement();
  const catalogs = new Catalogs(jobs.videos.catalog, host.redraw);
  const inputs = (node: CanvasNode) => (store.board ? inputsOf(store.board, node) : []);
  const shown = () => (host.isSuspended() ? undefined : editor.single);

  function onCard(place: (card: Box) => void): void {
    const node = shown();
    if (node && cards.elementOf(node.id)) place(view.onScreen(node));
  }
  const position = () => onCard(placement.place);

  /** Prepares a card whose settings are shown: loads the catalogs, labels its inputs, and sets a format that its model offers. */
  function prepare(node: CanvasNode): void {
    if (catalogs.modelState === 'idle') void catalogs.loadModels();
    if (catalogs.videoCatalogState === 'idle' && modeOf(node) === 'video') void catalogs.loadVideoModels();
    const defaults = videoDefaults(node, catalogs);
    Object.assign(node, defaults);
    if (!labelInputs(node, inputs(node)) && !Object.keys(defaults).length) return;
    store.markChanged();
    host.redraw();
  }

  function refresh(): void {
    const node = shown();
    const hasSettings = node && node.type !== 'text' && node.id !== editor.closedFor;
    if (hasSettings) prepare(node);
    render(
      <>
        {node && <NodeActions host={host} node={node} />}
        {hasSettings && (
          <Inspector
            key={`${node.id}:${modeOf(node)}`}
            host={host}
            catalogs={catalogs}
            node={node}
            inputs={inputs(node)}
            position={position}
          />
        )}
      </>,
      elements.panels,
    );
    position();
  }

  async function generate(node: CanvasNode): Promise<void> {
    if (jobs.isGenerating(node)) throw new Failure('当前节点正在生成，请等待完成');
    const pressed = { ...node };
    const shownPrice = priceOf(pressed, catalogs);
    const checkPrice = async () => {
      await catalogs.refresh(modeOf(pressed));
      const price = priceOf(pressed, catalogs) ?? 0;
      // If the price couldn't be read before the press, the user doesn't know it.
      const news = shownPrice === undefined ? '价格为' : '价格刚刚调整为';
      if (price > (shownPrice ?? 0)) throw new Failure(`${news} ¥${price.toFixed(2)}，尚未提交。如需继续，请再次点击生成。`);
    };
    // Don't wait for the order: while its references are being uploaded, the board takes input.
    const order = (start: () => Promise<void>) => void jobs.order(node, start).catch(host.report);
    if (modeOf(node) === 'video') order(() => jobs.videos.start(node, checkPrice));
    if (modeOf(node) !== 'image') return;
    if (!catalogs.imageSettings) await catalogs.loadModels();
    if (!catalogs.imageSettings?.configured) throw new Failure('图片生成服务暂不可用，请联系管理员或稍后重试');
    order(() => jobs.images.start(node, catalogs.imageSettings ?? {}, checkPrice));
  }

  function edit(node: CanvasNode, control = 'nodePrompt'): void {
    if (node.type === 'text') {
      cards.elementOf(node.id)?.querySelector('textarea')?.focus({ preventScroll: true });
      return;
    }
    editor.focusNode(node.id);
    document.getElementById(control)?.focus({ preventScroll: true });
  }

  async function copyPrompt(node: CanvasNode): Promise<void> {
    const prompt = assembledPrompt(node, inputs(node));
    if (!prompt) throw new Failure('请先输入提示词或连接文字节点');
    await copyText(prompt).catch(() => Promise.reject(new Failure('复制失败，请重试')));
    host.toast('完整提示词已复制');
  }

  /** Ignores the chosen files if another board has been opened by then. */
  function pickFor(input: HTMLInputElement, types: readonly string[], take: (files: [File, ...File[]]) => unknown): void {
    const { board } = store;
    pickFiles(input, files => board && store.holds(board) && host.run(() => take(files)), types);
  }

  function configBody(node: CanvasNode) {
    // "生成图片" can be pressed while the card isn't selected. The price must be known by then.
    if (modeOf(node) === 'image') void catalogs.preloadModels();
    const summary = configSummary(node, inputs(node), generationButton(node, catalogs, jobs.isGenerating(node)));
    // An undo replaces the card by a copy but leaves this body, so find the card by its id.
    const withCard = (work: (card: CanvasNode) => unknown) => {
      const card = store.node(node.id);
      if (card) host.run(() => work(card));
    };
    const body = (
      <ConfigBody
        {...summary}
        onMode={mode => withCard(card => editor.set(card, { mode, model: '' }))}
        onEdit={control => withCard(card => edit(card, control))}
        onGenerate={() => withCard(generate)}
      />
    );
    return { shows: JSON.stringify(summary), body };
  }

  const forCard: Record<string, (node: CanvasNode) => unknown> = {
    'generate-image': generate,
    'generate-video': generate,
    'copy-prompt': copyPrompt,
    'close-inspector': () => editor.closeSettings(),
    'node-info': node => openNodeInfo(host, node),
    'node-edit': edit,
    'node-upload': ({ id, type }) => pickFor(elements.nodeUploadInput, [type], ([file]) => editor.uploadToNode(id, file)),
    'node-references': ({ id }) => pickFor(elements.nodeRefInput, MEDIA_TYPES, files => editor.addReferences(id, files)),
    'node-download': node => downloadNode(store, node),
    'node-remove': () => editor.removeSelection(),
    'project-save-node': host.exportProjectNode,
    'reverse-prompt': host.reverse.open,
  };
  const actions = Object.fromEntries(
    Object.entries(forCard).map(([name, act]) => [name, () => editor.single && act(editor.single)]),
  );

  window.addEventListener('resize', position);
  const refreshPrices = async () => {
    await Promise.all([catalogs.refresh('image'), catalogs.refresh('video')]);
  };
  poll(refreshPrices, { everyMs: PRICES_MS, when: () => catalogs.modelState === 'ready' });
  return { refresh, position, follow: () => onCard(placement.follow), configBody, actions };
}
