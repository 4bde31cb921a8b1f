// The bars that float over the board, the hint on an empty board, and the help.
import type { VNode } from 'preact';
import { Button, IconButton } from '../../kit/design/button.tsx';
import { DialogClose, openDialog } from '../../kit/design/dialog.tsx';
import { Blank } from '../../kit/design/marks.tsx';
import type { Editor, Tool } from '../board/editor.ts';
import { linkPath, ZOOM } from '../board/geometry.ts';
import { TYPE_ICONS } from '../page/elements.ts';

/**
 * Draws the board's floating controls from values passed in at each render and keeps no state of
 * its own, so a bar is only as current as its last render. Apart from the zoom slider and the
 * close button of the help, the controls carry a `data-action` name instead of a handler. Those
 * names are therefore a contract: renaming one here cuts the button off from whatever acts on it.
 * The help is plain data, pairs of topic and text, that `openHelp` turns into a definition list.
 */
const HELP = [
  ['移动视图', '拖动空白处，或按住空格拖动'],
  ['缩放', 'Ctrl + 滚轮缩放；普通滚轮上下移动，Shift + 滚轮左右移动'],
  ['添加素材', '底部工具栏选择文件，或直接拖入'],
  ['编辑文字', '双击空白处创建；点击卡片文字编辑'],
  [
    '选择与移动',
    '左键选中显示操作和设置；普通拖动移动当前卡片，已编组的卡片会整组移动。Shift 点击多选、拖动空白处框选；按住 Shift 拖动选中的卡片可一起移动。右键只显示菜单',
  ],
  [
    '编组',
    'Shift 多选后点「编组」，或按 Ctrl+G；拖动组标题整体移动。Ctrl+Shift+G 解散组，Ctrl+D 复制整组，Delete 删除所选，均可撤销。双击组内卡片可单独设置；点击文字或控件可直接编辑',
  ],
  [
    '节点连线',
    '从卡片右侧拖到另一张卡片任意位置，松开即可连线；连线工具也支持从整张卡片拖出。移到连线上显示Davedu剪刀，点击剪断，Ctrl+Z 可恢复',
  ],
  ['撤销 / 重做', 'Ctrl+Z / Ctrl+Shift+Z'],
  ['整理与保存', 'F 适应全部内容；自动保存至本机，导出可备份并携带素材'],
];

export function openHelp(): void {
  // The close handler uses `dialog` before its declaration below. That works because the arrow
  // function reads it only when pressed, after `openDialog` has returned; reading it while this
  // markup is built would throw.
  const body = (
    <>
      <h2>画布操作指南</h2>
      <DialogClose onPress={() => dialog.close()} />
      <dl>{HELP.map(([topic, text]) => [<dt key={topic}>{topic}</dt>, <dd key={text}>{text}</dd>])}</dl>
      <p class="hint">
        选中图片或视频节点，填写提示词并选择模型后点击生成。视频可设置时长和清晰度，参考素材数量以所选模型为准，生成结果自动保存在画布中。
      </p>
    </>
  );
  const dialog = openDialog({ label: '画布操作指南', class: 'canvas-dialog', unsaved: false, body });
}

/**
 * `onZoom` gets the wanted zoom itself, not a multiplier of the present one: dragging the slider
 * to 150 passes 1.5. The filled part of the track is the zoom's place between the two limits, so
 * `ZOOM.least` gives 0% and `ZOOM.most` gives 100%.
 */
export function ZoomBar({ zoom, onZoom }: { zoom: number; onZoom(factor: number): void }): VNode {
  // Rounded for the slider, whose step is 1, and for the label: 0.666 shows as 67%. The filled
  // part uses the unrounded zoom.
  const percent = Math.round(zoom * 100);
  return (
    <>
      <IconButton data-action="fit" icon="maximize" label="适应全部内容（F）" />
      <IconButton data-action="zoom-out" icon="minus" label="缩小" />
      <input
        class="slider"
        type="range"
        aria-label="画布缩放"
        min={ZOOM.least * 100}
        max={ZOOM.most * 100}
        step={1}
        value={percent}
        style={{ '--filled': `${((zoom - ZOOM.least) / (ZOOM.most - ZOOM.least)) * 100}%` }}
        onInput={event => onZoom(event.currentTarget.valueAsNumber / 100)}
      />
      <IconButton data-action="zoom-in" icon="plus" label="放大" />
      <Button data-action="reset" kind="quiet" class="number" title="恢复 100%">
        {percent}%
      </Button>
    </>
  );
}

export function ToolBar({ editor }: { editor: Editor }): VNode {
  const count = editor.selected.size;
  // One name gives both the action and the pressed state, so the highlighted button can't differ
  // from the tool it selects.
  const tool = (name: Tool) => ({ 'data-action': name, 'aria-pressed': editor.tool === name });
  // Worked out at every render but shown only when grouping is refused. With 0 or 1 cards it asks
  // for more; from 2 cards on it takes a shared group to be the reason, so a new condition in
  // `canGroup` would need its own text here.
  const whyNot = count < 2 ? '按住 Shift 选择至少两个节点后编组（Ctrl+G）' : '所选节点已在同一组，可右键解散编组';
  // Read once, so that the title and the disabled state of the button agree.
  const canGroup = editor.canGroup();
  return (
    <>
      <IconButton {...tool('select')} icon="mouse-pointer-2" label="选择（V），按 Shift 多选" />
      <IconButton {...tool('hand')} icon="hand" label="抓手（H），也可按住空格拖动画布" />
      <hr />
      <IconButton data-action="undo" icon="undo-2" label="撤销（Ctrl+Z）" disabled={!editor.can('undo')} />
      <IconButton data-action="redo" icon="redo-2" label="重做（Ctrl+Shift+Z）" disabled={!editor.can('redo')} />
      <hr />
      <IconButton data-action="text" icon={TYPE_ICONS.text} label="添加文字（T）" />
      <IconButton data-action="image" icon={TYPE_ICONS.image} label="添加图片" />
      <IconButton data-action="video" icon={TYPE_ICONS.video} label="添加视频" />
      <IconButton data-action="audio" icon={TYPE_ICONS.audio} label="添加音频" />
      <IconButton data-action="config" icon={TYPE_ICONS.config} label="生成配置节点" />
      <IconButton data-action="upload" icon="upload" label="上传素材" />
      <hr />
      <IconButton {...tool('link')} icon="link" label="连线：依次点击两张卡片（L）" />
      <IconButton
        data-action="toolbar-group"
        icon="group"
        label="编组"
        title={canGroup ? '编组（Ctrl+G）' : whyNot}
        disabled={!canGroup}
      />
      <IconButton data-action="duplicate" icon="copy" label="复制所选（Ctrl+D）" disabled={!count} />
      <IconButton
        data-action="delete"
        icon="trash-2"
        label="删除所选（Delete），可撤销"
        disabled={!count && !editor.selectedEdge}
      />
    </>
  );
}

export function SelectionBar({ editor }: { editor: Editor }): VNode | null {
  const count = editor.selected.size;
  // A count, not a boolean. The button below tests `groups > 0` because `groups && …` would print
  // a 0 in the bar when no group is selected.
  const groups = editor.selectedGroups.size;
  // One card without a selected group gives no bar, while a single selected group is enough,
  // whatever the card count.
  if (count < 2 && !groups) return null;
  return (
    <div id="selectionBar" class="float" role="toolbar" aria-label="所选节点">
      <span class="number">{`${count} 个节点${groups ? ` · ${groups} 组` : ''}`}</span>
      <hr />
      {editor.canGroup() && (
        <Button data-action="group" kind="quiet" size="s" icon="group" title="编组（Ctrl+G）">
          编组
        </Button>
      )}
      {groups > 0 && (
        <Button data-action="ungroup" kind="quiet" size="s" title="解散编组（Ctrl+Shift+G）">
          解散组
        </Button>
      )}
      <IconButton data-action="selection-duplicate" size="s" icon="copy" label="复制所选节点" />
      <IconButton data-action="selection-delete" size="s" class="removes" icon="trash-2" label="删除所选节点" />
    </div>
  );
}

/** The ends of the links between the three buttons on an empty board, in pixels. */
const [FROM_TEXT, FROM_FILE, INTO_PICTURE] = [
  { x: 160, y: 28 },
  { x: 160, y: 108 },
  { x: 256, y: 68 },
];

/** Shows the first steps as linked cards: a text and a file lead to a picture. */
export function EmptyHint(): VNode {
  // Both links share one path, and their ends are fixed pixels, not measured from the buttons. If
  // the layout of `first-cards` changes, the three points must change too. The picture's end at y
  // 68 lies midway between 28 and 108, so the two links mirror each other.
  const ways = (
    <>
      <div class="first-cards">
        <svg class="links" aria-hidden="true">
          <path d={linkPath(FROM_TEXT, INTO_PICTURE) + linkPath(FROM_FILE, INTO_PICTURE)} />
        </svg>
        <Button data-action="text">T 新建文字</Button>
        <Button data-action="image">▧ 新建图片</Button>
        <Button data-action="upload">↥ 上传素材</Button>
      </div>
      <p class="hint">也可以右键创建节点，或粘贴文字与图片</p>
    </>
  );
  return (
    <Blank title="从一张空白画布开始" action={ways}>
      组合文字、图片、视频与音频，用连线整理创作流程。
    </Blank>
  );
}
