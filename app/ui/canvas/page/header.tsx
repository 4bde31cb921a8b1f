// The row above the open board, and the message that is shown when the page can't start.
import type { VNode } from 'preact';
import { Button, IconButton } from '../../kit/design/button.tsx';
import { Blank } from '../../kit/design/marks.tsx';
import { MAX_BOARD_NAME } from '../board/document.ts';
import type { BoardStore } from '../board/store.ts';

interface HeaderProps {
  store: BoardStore;
  sharesProject: boolean;
  /**
   * Called with the whole text at each input event, not just when the field is left.
   */
  onRename(name: string): void;
}

/**
 * The buttons have no click handlers: page.tsx finds their `data-action` with one listener on the
 * app element. The name field is left to the browser between redraws, so typing isn't overwritten.
 * Its key is the board's id, which gives another board a fresh field with its own name.
 */
export function Header({ store, sharesProject, onRename }: HeaderProps): VNode {
  const { board } = store;
  return (
    <>
      <Button data-action="home" kind="quiet">
        ← 项目首页
      </Button>
      <IconButton data-action="sidebar" icon="panel-left" label="收起或展开节点栏" />
      <IconButton data-action="boards" icon="arrow-up-left" label="我的画布" />
      <input
        key={board?.id}
        id="boardName"
        class="input"
        aria-label="画布名称"
        maxLength={MAX_BOARD_NAME}
        defaultValue={board?.name}
        onInput={event => onRename(event.currentTarget.value)}
      />
      <span id="saveStatus" class={store.saveFailed ? 'failed' : 'muted'} role="status">
        {store.status}
      </span>
      <span class="header-actions">
        <Button data-action="project-assets" kind="quiet" hidden={!sharesProject}>
          提取项目素材
        </Button>
        <IconButton data-action="grid" icon="grid-2x2" label="显示或隐藏网格" aria-pressed={board?.grid} />
        <IconButton data-action="help" icon="circle-question-mark" label="操作指南" />
        <Button data-action="export" title="导出画布（包含素材）">
          导出
        </Button>
      </span>
    </>
  );
}

/**
 * Its button and link work by themselves, because the page's actions are refused until the start
 * has succeeded.
 */
export function StartFailure({ message }: { message: string }): VNode {
  const ways = (
    <div class="row">
      <a class="btn" href="/">
        返回首页
      </a>
      <Button kind="primary" onClick={() => location.reload()}>
        重试
      </Button>
    </div>
  );
  // The first part says what happened, the others what to do about it.
  const [title = '', ...advice] = message.split('；');
  // The message "A；B；C" gets the title "A" and the text "B；C". Without a "；", all of it is the
  // title and the text is empty.
  return (
    <Blank kind="fail" title={title} action={ways}>
      {advice.join('；')}
    </Blank>
  );
}
