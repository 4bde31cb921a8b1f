// Opens and closes the works center, and closes it when its account is no longer the one signed in.
import { onPageEvent } from '../../../rules/events.ts';
import { Failure } from '../../../rules/failure.ts';
import type { DaveduLocalResults } from '../../kit/contracts/projects.ts';
import { openDialog } from '../../kit/design/dialog.tsx';
import { desktop } from '../../kit/desktop.ts';
import { VideoThumbnails } from '../../kit/media/video-posters.ts';
import { addRestartCheck } from '../../kit/page/restart.ts';
import { WorksCenter } from './center.ts';
import { pageOf } from './insertion.ts';
import { WorksView } from './view.tsx';

const ACCOUNT_WATCH_MS = 3_000;

type OpenOptions = Parameters<DaveduLocalResults['open']>[1];

let opened: { center: WorksCenter; element: HTMLDialogElement; close(): void } | null = null;
/** Changes with every opening and closing. If it changes while an opening is waiting, that opening stops. */
let epoch = 0;
const posters = new VideoThumbnails(() => opened?.center.session.owner ?? '');

onPageEvent(window, 'workspace:session-end', () => {
  epoch += 1;
  opened?.close();
});

addRestartCheck(({ discardUnsaved }) => {
  if (!opened) return true;
  const { center, element } = opened;
  const isEdited = center.skillView?.isDirty() || element.querySelector('form');
  if (center.session.busy || (isEdited && !discardUnsaved))
    throw new Failure('作品中心仍有保存操作或编辑内容，请完成操作，或选择放弃未保存内容并更新。');
  return true;
});

const accountNow = async (): Promise<string> =>
  (
    await desktop
      .files()
      ?.info()
      .catch(() => null)
  )?.owner ?? '';

export async function openWorksCenter(trigger: Element | null, options: OpenOptions = {}): Promise<void> {
  if (opened) return opened.element.focus();
  const mine = ++epoch;
  const owner = await accountNow();
  if (mine !== epoch || !owner) return;

  const { projectId = '', mediaType, assetId } = options;
  const type = mediaType === 'video' || mediaType === 'skill' ? mediaType : 'image';
  const center = new WorksCenter({
    owner,
    origin: { trigger, project: pageOf(trigger)?.DaveduProjects?.id() ?? '' },
    filters: { tab: 'all', type, project: projectId, search: '' },
    draw,
    close,
  });
  const dialog = openDialog({
    id: 'worksCenter',
    label: '作品中心',
    class: 'works',
    dismiss: 'refused',
    unsaved: false,
    body: null,
  });
  const { element } = dialog;
  opened = { center, element, close };

  function draw(): void {
    element.ariaBusy = String(center.session.busy);
    dialog.update(<WorksView center={center} posters={posters} wanted={assetId} leave={leave} />);
  }

  function close(): void {
    if (!dialog.open) return;
    epoch += 1;
    opened = null;
    clearInterval(watch);
    center.session.end();
    // Remove the content now, not after the closing animation: a player would keep its file in use, and the works of this
    // account would stay visible.
    dialog.update(null);
    dialog.finish();
  }

  async function leave(): Promise<void> {
    if (!center.skillView?.isDirty() || (await center.skillView.canLeave())) close();
  }

  // The dialog isn't closed by Escape directly, because `leave` first has to ask about a Skill that is being edited.
  element.addEventListener(
    'keydown',
    event => {
      const isInMenu = event.target instanceof Element && event.target.closest('[role="menu"], .work-rename');
      if (event.key === 'Escape' && !event.isComposing && !isInMenu) void leave();
    },
    { capture: true },
  );
  element.addEventListener('cancel', event => event.target === element && void leave());
  // The trigger is in a frame. A closing dialog can't return the focus there, so return it here.
  element.addEventListener('close', () => {
    if (trigger?.isConnected) setTimeout(() => (trigger as HTMLElement).focus({ preventScroll: true }));
  });
  const watch = setInterval(async () => {
    if ((await accountNow()) !== owner) close();
  }, ACCOUNT_WATCH_MS);

  const loading = center.session.run(() => center.refresh(), '正在读取作品…');
  element.querySelector<HTMLElement>('.works-close')?.focus();
  await loading;
  if (type === 'skill') await center.showType(type);
  const card = assetId ? element.querySelector<HTMLElement>(`[data-work="${CSS.escape(assetId)}"]`) : null;
  card?.focus({ preventScroll: true });
  card?.scrollIntoView({ block: 'nearest' });
}
