// The bar that shows the name of the page's project. Pages with the workspace's rail don't need it: the rail shows the name.
import type { VNode } from 'preact';
import { Button } from '../design/button.tsx';
import { desktop } from '../desktop.ts';
import { destination, type ProjectContext } from './context.ts';

export function Bar({ context }: { context: ProjectContext }): VNode {
  const { current, error } = context;
  const { name = '尚未选择项目', localFolder } = current ?? {};
  return (
    <>
      <small class="muted">当前项目</small>
      <b class="one-line" title={localFolder ? `${name}\n${localFolder}` : name}>
        {name}
      </b>
      {error && (
        <span class="error one-line" role="alert" title={error}>
          {error}
        </span>
      )}
      <span class="end">
        <Button kind="quiet" size="s" onClick={() => context.open(destination())}>
          切换项目
        </Button>
        <Button kind="quiet" size="s" onClick={() => context.openCreation()}>
          新建项目
        </Button>
        {current && desktop.folders() && (
          <Button kind="quiet" size="s" title={localFolder || '打开项目文件夹'} onClick={() => void context.openFolder()}>
            打开文件夹
          </Button>
        )}
      </span>
    </>
  );
}

/** Moves the canvas below the bar. The canvas fills its page, and the bar would cover a part of it. */
export function keepCanvasBelow(bar: HTMLElement, canvas: HTMLElement): void {
  bar.classList.add('over-canvas');
  const place = () => {
    const { bottom, height } = bar.getBoundingClientRect();
    canvas.style.top = `${height ? bottom + 8 : 0}px`;
  };
  new ResizeObserver(place).observe(bar);
  place();
}
