// The right-click menu. While it is open, it receives every key, and the panels of the selected card are hidden.
import { render, type VNode } from 'preact';
import { Icon, type IconName } from '../../kit/design/icon.tsx';
import { moveFocusAmong } from '../../kit/design/popover.tsx';
import { KINDS, type NodeType, type Point } from '../board/document.ts';
import { clamp } from '../board/geometry.ts';
import { elements, TYPE_ICONS } from '../page/elements.ts';
import { chooseMedia } from './files.ts';
import { type BoardTarget, closest, type InputHost, isTyping, pointOf, targetOf } from './input.ts';
import type { PointerInput } from './pointer.ts';

/**
 * The least distance in pixels between the menu and the edge of the window.
 */
const EDGE = 8;

type Item = { label: string; icon: IconName; keys?: string; disabled?: boolean; choose(): unknown } | 'line';

interface ContextMenu {
  readonly isOpen: boolean;
  close(): void;
}

/**
 * Builds the entries for one opening of the menu. The editor is asked at once what is possible, so
 * the selection must already fit the target. `point` is in board coordinates, and new cards and
 * media go there.
 */
function itemsFor(host: InputHost, { node, edge, members }: BoardTarget, point: Point): Item[] {
  const { store, editor, view } = host;
  // Serves cards and links alike, because it removes whatever is selected. It relies on the target
  // having been selected when the menu opened.
  const remove = { icon: 'trash-2', keys: 'Delete', choose: () => editor.removeSelection() } as const;
  const linkFromHere = () => {
    editor.setTool('link');
    editor.connect(node);
  };
  const add = (type: NodeType): Item => ({
    label: `添加${KINDS[type]}`,
    icon: TYPE_ICONS[type],
    keys: type === 'text' ? 'T' : undefined,
    choose: () => editor.addNode(type, point),
  });
  // The target of a group frame has members but an empty `node`, so the entry is missing there, as
  // it is when several cards are selected.
  const linking: Item[] = node && editor.single ? [{ label: '从此节点连线', icon: 'link', choose: linkFromHere }] : [];
  const ofCards: Item[] = [
    { label: '复制所选节点', icon: 'copy', keys: 'Ctrl+D', choose: () => editor.duplicate() },
    ...linking,
    { label: '移除关联连线', icon: 'scissors', disabled: !editor.canUnlink(), choose: () => editor.unlink() },
    'line',
    { label: '删除所选节点', ...remove },
  ];
  const ofBoard: Item[] = [
    ...(Object.keys(KINDS) as NodeType[]).map(add),
    { label: '上传素材', icon: 'upload', choose: () => chooseMedia(host, point) },
    'line',
    { label: '选择工具', icon: 'mouse-pointer-2', keys: 'V', choose: () => editor.setTool('select') },
    { label: '抓手工具', icon: 'hand', keys: 'H', choose: () => editor.setTool('hand') },
    'line',
    { label: '适应全部内容', icon: 'maximize', keys: 'F', choose: view.fit },
    { label: store.board?.grid ? '隐藏网格' : '显示网格', icon: 'grid-2x2', choose: view.toggleGrid },
  ];
  const ofOthers = edge ? [{ label: '删除连线', ...remove }] : ofBoard;
  return [
    { label: '编组', icon: 'group', keys: 'Ctrl+G', disabled: !editor.canGroup(), choose: () => editor.groupSelection() },
    {
      label: '解散编组',
      icon: 'layers',
      keys: 'Ctrl+Shift+G',
      disabled: !editor.selectedGroups.size,
      choose: () => editor.ungroupSelection(),
    },
    'line',
    ...(members.length ? ofCards : ofOthers),
    'line',
    { label: '撤销', icon: 'undo-2', keys: 'Ctrl+Z', disabled: !editor.can('undo'), choose: () => editor.history('undo') },
    { label: '重做', icon: 'redo-2', keys: 'Ctrl+Shift+Z', disabled: !editor.can('redo'), choose: () => editor.history('redo') },
  ];
}

/**
 * The card is tested first, because its target has members too. Members without a card mean that a
 * group frame was hit.
 */
function titleOf({ node, edge, members }: BoardTarget, selected: number): string {
  if (node) return selected > 1 ? '所选节点' : '节点操作';
  if (members.length) return '编组操作';
  return edge ? '连线操作' : '添加到画布';
}

export function installContextMenu(host: InputHost, pointer: PointerInput): ContextMenu {
  const { editor } = host;
  const { viewport, menu } = elements;
  // Looked up at each call, because the entries differ from one opening to the next. Disabled
  // entries are left out, so the keys skip them.
  const stops = () => [...menu.querySelectorAll<HTMLElement>('button:enabled')];
  let isOpen = false;

  // Does nothing if the menu is closed, so every listener may call it freely. The focus returns to
  // the board only after a key or a choice; a press elsewhere decides for itself where the focus
  // goes.
  function close({ focus = false } = {}): void {
    if (!isOpen) return;
    isOpen = false;
    menu.hidePopover();
    render(null, menu);
    if (focus) viewport.focus({ preventScroll: true });
    host.redraw();
  }

  function entry(item: Item): VNode {
    if (item === 'line') return <hr />;
    const choose = () => {
      // The menu is gone and the board has the focus before the action starts.
      close({ focus: true });
      host.run(item.choose);
    };
    return (
      <button type="button" role="menuitem" tabIndex={-1} disabled={item.disabled} onClick={choose}>
        <Icon name={item.icon} />
        {item.label}
        {item.keys && <kbd>{item.keys}</kbd>}
      </button>
    );
  }

  // A menu on a selected card keeps the whole selection, extended to full groups. With A and B
  // selected, a menu on A keeps both, while one on an ungrouped C selects C alone. On an empty
  // spot the selected cards stay selected.
  function select({ node, edge, members }: BoardTarget): void {
    if (editor.selected.has(node)) editor.select(editor.groupedSelection(editor.selected));
    else if (members.length || edge) editor.select(members, edge);
    else editor.select(editor.selected);
  }

  viewport.addEventListener('contextmenu', event => {
    // In a text field the event is left alone, so the browser's own menu appears there.
    if (isTyping(event.target) || !host.takesInput()) return;
    event.preventDefault();
    // A gesture still running would go on moving things under the open menu.
    pointer.cancel();
    // The menu key applies to the selected card, wherever the pointer is. On macOS, Ctrl and the left button are a right click.
    const chosen = event.button === 2 || event.ctrlKey ? undefined : editor.single;
    const target = targetOf(chosen ? (host.cards.elementOf(chosen.id) ?? null) : event.target, editor);
    // In window coordinates, in which the menu is placed. The entries get the same spot converted
    // back to the board.
    const at = chosen ? host.view.onScreen(chosen) : pointOf(event);
    isOpen = true;
    editor.setLinkSource('');
    // Must come before the title and the entries, which are both made from the new selection.
    select(target);
    const title = titleOf(target, editor.selected.size);
    menu.ariaLabel = title;
    render(
      <>
        <small>{title}</small>
        {itemsFor(host, target, host.view.world(at)).map(entry)}
      </>,
      menu,
    );
    // The menu has no size until it is shown, so it is measured and placed only afterwards. In a
    // window 1000 pixels wide, a menu of 200 opened at 950 starts at 1000 - 200 - 8 = 792.
    menu.showPopover();
    menu.style.left = `${clamp(at.x, EDGE, innerWidth - menu.offsetWidth - EDGE)}px`;
    menu.style.top = `${clamp(at.y, EDGE, innerHeight - menu.offsetHeight - EDGE)}px`;
    stops()[0]?.focus();
  });

  // Takes each key away from the board's shortcuts and from the browser. Enter therefore no longer
  // presses the focused button by itself, and the click is made here.
  function takeKey(event: KeyboardEvent): void {
    if (!isOpen) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.key === 'Escape' || event.key === 'Tab') close({ focus: true });
    else if (event.key === 'Enter' || event.key === ' ')
      stops()
        .find(stop => stop === document.activeElement)
        ?.click();
    else moveFocusAmong(stops(), event.key);
  }
  // Capturing at the document brings the key here before the shortcuts, which listen in the
  // bubbling phase.
  document.addEventListener('keydown', takeKey, { capture: true });
  // A press inside the menu must leave it open, or the entry would be gone before its click.
  document.addEventListener('pointerdown', event => closest(event.target, `#${menu.id}`) || close(), { capture: true });
  for (const name of ['blur', 'resize']) window.addEventListener(name, () => close());

  return {
    close,
    // A getter, because a plain property would keep the value from the time of installation.
    get isOpen() {
      return isOpen;
    },
  };
}
