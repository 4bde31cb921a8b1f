// The bar above the one selected card, and two of its actions: the download and the dialog with details.
import type { VNode } from 'preact';
import { Failure } from '../../../rules/failure.ts';
import { fileName } from '../../../rules/file-names.ts';
import { extensionOf } from '../../../rules/media-types.ts';
import { Button, IconButton } from '../../kit/design/button.tsx';
import { DialogClose, openDialog } from '../../kit/design/dialog.tsx';
import { Field } from '../../kit/design/field.tsx';
import { offerDownload } from '../../kit/media/save-file.ts';
import { type CanvasNode, isMediaType, KINDS, MAX_NODE_NAME } from '../board/document.ts';
import type { BoardStore } from '../board/store.ts';
import type { CanvasPanelHost } from './host.ts';

/**
 * Offers the actions that suit a card's type and the state of its media, and carries out two of
 * them. The bar's buttons just name their action in `data-action`; `downloadNode` and
 * `openNodeInfo` are exported for whoever handles those names. All of them ask the store about the
 * card, where an asset id, a loaded file and an address to show are three separate things. A
 * rename in the dialog goes through the editor.
 */
const MB = 1024 * 1024;

export function NodeActions({ host, node }: { host: CanvasPanelHost; node: CanvasNode }): VNode {
  const { type, asset } = node;
  const kind = KINDS[type];
  // An asset id alone doesn't prove that there is something to show. The download and the prompt
  // from an image therefore depend on this address, while the label for replacing and the saving
  // of media to the project depend on `asset`.
  const isShown = Boolean(host.store.mediaURL(node));
  const small = { kind: 'quiet', size: 's' } as const;
  return (
    <div id="nodeActions" class="float" role="toolbar" aria-label="节点操作">
      <Button {...small} data-action="node-info">
        详情
      </Button>
      <Button {...small} data-action="node-edit">
        编辑
      </Button>
      {type === 'image' && (
        <Button
          {...small}
          data-action="reverse-prompt"
          disabled={!isShown}
          title={isShown ? '根据当前图片反推提示词' : '请先上传或生成图片'}
        >
          反推提示词
        </Button>
      )}
      {isMediaType(type) && (
        <Button {...small} data-action="node-upload">
          {asset ? `↥ 替换${kind}` : `↥ 上传${kind}`}
        </Button>
      )}
      {isShown && (
        <Button {...small} data-action="node-download" title={`下载${kind}`}>
          下载
        </Button>
      )}
      {type !== 'config' && host.canShareProject() && (
        <Button {...small} data-action="project-save-node" disabled={type === 'text' ? !node.text?.trim() : !asset}>
          {type === 'text' ? '提取为剧本' : '存入项目素材'}
        </Button>
      )}
      <hr />
      <IconButton data-action="node-remove" size="s" class="removes" icon="trash-2" label="删除" />
    </div>
  );
}

/**
 * Waits for the file from the store, and throws a `Failure` with a message for the user if there
 * is none, so the caller has to handle the rejection.
 */
export async function downloadNode(store: BoardStore, node: CanvasNode): Promise<void> {
  const file = await store.loadMedia(node);
  if (!file) throw new Failure('素材尚未就绪，请生成或上传后再下载');
  const name = fileName(node.name || KINDS[node.type], 'canvasMedia');
  // Both WebM types are looked up as video, so a sound recording gets the same extension as a WebM
  // film.
  const extension = extensionOf(file.type.replace('audio/webm', 'video/webm'));
  // Compares in lower case, so a name that already has the extension doesn't get it twice. With
  // `.png`, `Cat.PNG` stays as it is and `Cat` becomes `Cat.png`.
  offerDownload(file, name.toLowerCase().endsWith(extension) ? name : name + extension);
}

/**
 * Cards without media get a fixed text. For the others a file in the store comes first, since its
 * size is known: 1572864 bytes give `1.50 MB`. An address without a file means an online preview.
 */
function describeMedia(store: BoardStore, node: CanvasNode): string {
  if (!isMediaType(node.type)) return node.type === 'text' ? '文字内容' : '生成设置';
  const file = store.getMedia(node.asset);
  if (file) return `${(file.size / MB).toFixed(2)} MB`;
  return store.mediaURL(node) ? '在线预览，可手动下载' : '还没有添加';
}

/**
 * The body is built once, so the media text and the link counts are those of the moment of
 * opening.
 */
export function openNodeInfo({ store, editor }: CanvasPanelHost, node: CanvasNode): void {
  const linksAt = (end: 'from' | 'to') => `${store.board?.edges.filter(edge => edge[end] === node.id).length} 条`;
  // Does nothing once no board is open. A name of spaces alone is trimmed to nothing and replaced
  // by the label of the card's type.
  const rename = (name: string) => store.board && editor.set(node, { name: name.trim() || KINDS[node.type] });
  const body = (
    <>
      <h2>卡片小档案</h2>
      <p class="muted">把每一份灵感，好好收在这里</p>
      <div id="nodeInfoContent">
        <Field label="给这张卡片起个名字">
          <input
            class="input"
            aria-label="节点名称"
            maxLength={MAX_NODE_NAME}
            defaultValue={node.name}
            onChange={event => rename(event.currentTarget.value)}
          />
        </Field>
        <dl>
          <dt>卡片类型</dt>
          <dd>{KINDS[node.type]}</dd>
          <dt>素材</dt>
          <dd>{describeMedia(store, node)}</dd>
          <dt>连入</dt>
          <dd>{linksAt('to')}</dd>
          <dt>连出</dt>
          <dd>{linksAt('from')}</dd>
        </dl>
      </div>
      <div class="actions">
        <Button kind="primary" onClick={() => dialog.close()}>
          收好啦
        </Button>
      </div>
      <DialogClose onPress={() => dialog.close()} />
    </>
  );
  // The buttons in `body` refer to `dialog` before this line, which works because their handlers
  // run on a press, after it has been assigned.
  const dialog = openDialog({ id: 'nodeInfoDialog', label: '卡片小档案', class: 'canvas-dialog', unsaved: false, body });
}
