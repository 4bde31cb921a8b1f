// Shows a large view of a picture over the page. The main process also opens links to pictures here: otherwise the picture would
// replace the workspace.
import './image-preview.css';
import { onPageEvent } from '../../../rules/events.ts';
import { publish } from '../publish.ts';
import { type OpenDialog, openDialog } from '../design/dialog.tsx';
import { Button } from '../design/button.tsx';
import { Icon } from '../design/icon.tsx';

const PICTURE_TYPES = ['image/png', 'image/jpeg', 'image/webp'];

interface Picture {
  id: number;
  source: string;
}
type State = 'loading' | 'shown' | 'failed';

let shown: OpenDialog | null = null;
/** The picture that was opened last. An earlier one may still finish loading, which is ignored. */
let latest: Picture = { id: 0, source: '' };
/** The address of the shown blob, if there is one. Until it is revoked, the whole picture stays in memory. */
let blobAddress = '';

function releaseBlob(): void {
  if (blobAddress) URL.revokeObjectURL(blobAddress);
  blobAddress = '';
}

/** Returns the address to show, or null if `picture` is neither a picture file nor an address of this origin. */
function sourceOf(picture: string | Blob): string | null {
  if (picture instanceof Blob) {
    if (!PICTURE_TYPES.includes(picture.type.split(';', 1)[0]?.trim() ?? '')) return null;
    releaseBlob();
    blobAddress = URL.createObjectURL(picture);
    return blobAddress;
  }
  if (!URL.canParse(picture, location.href)) return null;
  const url = new URL(picture, location.href);
  return url.origin === location.origin && !url.username && !url.password ? url.href : null;
}

function Preview({ picture, state }: { picture: Picture; state: State }) {
  const close = () => shown?.close();
  const outside = (event: MouseEvent) => event.target === event.currentTarget && close();
  return (
    <>
      <header>
        <h2>图片预览</h2>
        <small class="muted">按 Esc 返回工作台</small>
        <Button kind="quiet" class="close-preview" aria-label="关闭图片预览" onClick={close}>
          返回工作台
          <Icon name="x" />
        </Button>
      </header>
      <div class="stage" onClick={outside}>
        <img
          key={picture.id}
          src={picture.source}
          alt="原图预览"
          hidden={state !== 'shown'}
          onLoad={() => draw(picture, 'shown')}
          onError={() => draw(picture, 'failed')}
        />
        {state !== 'shown' && (
          <p role="status">{state === 'loading' ? '正在加载图片…' : '图片暂时无法加载，请返回工作台后重试。'}</p>
        )}
      </div>
    </>
  );
}

function draw(picture: Picture, state: State): void {
  if (picture === latest) shown?.update(<Preview picture={picture} state={state} />);
}

/** Shows a picture, in place of one that is already open. Does nothing if `sourceOf` refuses the picture. */
export function openWorkspaceImagePreview(picture: string | Blob): void {
  const source = sourceOf(picture);
  if (!source) return;
  if (!shown) {
    const dialog = openDialog({
      id: 'workspaceImagePreview',
      label: '图片预览',
      class: 'image-preview',
      unsaved: false,
      body: null,
      onClose() {
        shown = null;
        releaseBlob();
      },
    });
    shown = dialog;
  }
  latest = { id: latest.id + 1, source };
  draw(latest, 'loading');
  shown.element.querySelector<HTMLButtonElement>('.close-preview')?.focus({ preventScroll: true });
}

export function installImagePreview(): void {
  publish('openWorkspaceImagePreview', openWorkspaceImagePreview);
  onPageEvent(window, 'workspace:session-end', () => shown?.finish());
  window.addEventListener('pagehide', releaseBlob);
}
