// Tells the user that a studio step is done. Each step is shown once, and only one notice at a time. Used by the workspace host,
// and by the studio page when it is open outside the workspace.
import { h } from 'preact';
import { ASSET_KIND_LABELS } from '../../../rules/asset-kinds.ts';
import { own } from '../../../rules/records.ts';
import { type OpenDialog, openDialog } from '../design/dialog.tsx';
import type { StudioCompletion } from './frame-client.ts';
import { afterTyping } from './typing.ts';

export type StudioStep = 'assets' | 'script' | 'shots';

/** The studio step that shows the result of each kind. */
export const STUDIO_STEPS: Readonly<Record<StudioCompletion['kind'], StudioStep>> = {
  assets: 'assets',
  episodes: 'script',
  adaptation: 'script',
  shots: 'shots',
  describe: 'shots',
};

export function studioTitle({ kind, assetKind }: Pick<StudioCompletion, 'kind' | 'assetKind'>): string {
  if (kind === 'adaptation') return '本集剧本已生成，待审阅';
  if (kind === 'episodes') return '剧本已分集完成';
  if (kind === 'assets') return `${own(ASSET_KIND_LABELS, String(assetKind)) ?? '资产'}已提取完成`;
  return kind === 'describe' ? '分镜描述已生成完成' : '分镜已切分完成';
}

interface StudioNotice {
  id: string;
  title: string;
  detail: string;
  /** Opens the result. */
  go(): unknown;
  later?(): unknown;
  /** Returns false when the notice no longer matters. Then neither `go` nor `later` runs. */
  valid?(): boolean;
  /** Returns true when the user already looks at the result. Then no notice is shown; `currentAction` or else `later` runs. */
  current?(): boolean;
  currentAction?(): unknown;
}

export interface StudioNotices {
  push(notice: StudioNotice): void;
  clear(): void;
}

/** Runs an action and ignores its failure, so that the next notice is still shown. */
async function run(action: (() => unknown) | undefined): Promise<void> {
  try {
    await action?.();
  } catch {
    // The page that owns the result shows its own failures.
  }
}

function createQueue(): StudioNotices {
  const seen = new Set<string>();
  let waiting: StudioNotice[] = [];
  let shown: OpenDialog | null = null;

  function next(): void {
    while (!shown) {
      const notice = waiting.shift();
      if (!notice) return;
      if (notice.valid?.() === false) continue;
      if (notice.current?.()) void run(notice.currentAction ?? notice.later);
      else show(notice);
    }
  }

  function show(notice: StudioNotice): void {
    let goes = false;
    const close = (go: boolean) => () => {
      goes = go;
      dialog.close();
    };
    const dialog = openDialog({
      label: notice.title,
      unsaved: false,
      body: [
        h('div', { class: 'asks' }, [
          h('div', { class: 'who' }, h('img', { src: '/davedu-cutout.png', alt: '' })),
          h('div', {}, [h('h2', {}, notice.title), h('p', {}, notice.detail)]),
        ]),
        h('div', { class: 'actions' }, [
          h('button', { type: 'button', class: 'btn', onClick: close(false) }, '稍后'),
          h('button', { type: 'button', class: 'btn primary', onClick: close(true) }, '前往'),
        ]),
      ],
      onClose() {
        shown = null;
        if (notice.valid?.() !== false) void run(goes ? notice.go : notice.later);
        // Wait until this dialog has gone and has returned the focus.
        setTimeout(() => afterTyping(next), 400);
      },
    });
    shown = dialog;
    dialog.element.querySelector<HTMLButtonElement>('.actions .btn')?.focus();
  }

  return {
    push(notice) {
      if (seen.has(notice.id)) return;
      seen.add(notice.id);
      waiting.push(notice);
      afterTyping(next);
    },
    clear() {
      waiting = [];
      seen.clear();
      shown?.finish();
    },
  };
}

const queues = new WeakMap<Document, StudioNotices>();

/** The queue of this document, made on first use. */
export function studioTaskNotices(of: Document = document): StudioNotices {
  const queue = queues.get(of) ?? createQueue();
  queues.set(of, queue);
  return queue;
}
