// What downloads, the account's history and the batch runner offer the rest of the page.
import { Failure, messageOf } from '../../rules/failure.ts';
import { customerErrorMessage } from '../../rules/notice.ts';
import { isObject, stringOf } from '../../rules/records.ts';
import { savedVideoUrl } from '../../rules/task-presentation.ts';
import { desktop } from '../kit/desktop.ts';
import { downloadAddress } from '../kit/media/save-file.ts';
import { factsOf } from './failure.ts';
import {
  manualDownloadBridge,
  manualDownloadState,
  normalizeVideoDownloadName,
  taskManualDownloadUrl,
  videoDownloadUrl,
} from './services/downloads.ts';
import { authState } from './state.ts';
import { projectWorkspaceEnabled, setStatus } from './tasks/order.ts';
import type { AutomationReferences, ReferenceImageItem, ReferenceMediaItem, VideoTaskRecord } from './tasks/record.ts';

// ---- Covers in answers of any form

const COVER_KEYS =
  `coverUrl cover_url thumbnailUrl thumbnail_url thumbnail thumb posterUrl poster_url poster imageUrl image_url image
  img photo snapshot still`.split(/\s+/);
const COVER_KEY = /image|img|thumbnail|thumb|poster|cover|photo|snapshot|still/i;
const NOT_COVER_KEY = /audio|voice|sound|music|video|movie|stream|playback/i;
const NOT_IMAGE = /\.(?:mp4|webm|mov|m4v|m3u8|mp3|wav|m4a|aac|ogg|flac|opus)$/i;
const IMAGE = /\.(?:png|jpe?g|gif|webp|avif|bmp)$/i;

function historyImageValue(value: unknown, key: string): string {
  const address = typeof value === 'string' ? value.trim() : '';
  if (!/^(?:https?:\/\/|\/|data:image\/|blob:)/i.test(address) || NOT_COVER_KEY.test(key)) return '';
  const path = address.replace(/[?#].*$/s, '');
  return !NOT_IMAGE.test(path) && (COVER_KEY.test(key) || IMAGE.test(path)) ? address : '';
}

/** The first cover or thumbnail address in a value and in everything nested in it. */
export function historyFindImageUrl(value: unknown, key: string, seen = new Set<object>()): string {
  const own = historyImageValue(value, key);
  if (own || typeof value !== 'object' || value === null || seen.has(value)) return own;
  seen.add(value);
  const record = value as Record<string, unknown>;
  for (const name of [...COVER_KEYS, ...Object.keys(record).filter(name => COVER_KEY.test(name))]) {
    const found = historyFindImageUrl(record[name], name, seen);
    if (found) return found;
  }
  return '';
}

// ---- The references that a batch shot was reviewed with

/** Only the images that the shot's bindings name and its lists allow, in the order of the bindings. */
export function filterAutomationImages(
  images: readonly ReferenceImageItem[],
  references: AutomationReferences | null | undefined,
  readyOnly = true,
): ReferenceImageItem[] {
  if (!references?.contextId) return [];
  const ids = (list: readonly unknown[]) => [...new Set(list.map(id => stringOf(id).trim()).filter(Boolean))];
  const bound = ids(
    (references.bindings ?? [])
      .filter(isObject)
      .map(({ type, assetId }) => (type === 'audio' || type === 'video' ? '' : assetId)),
  );
  const allowed = Array.isArray(references.allowedAssetIds) ? ids(references.allowedAssetIds) : bound;
  return bound.flatMap(id => {
    const image = images.find(
      item => item.assetId === id && item.automationContextId === references.contextId && (!readyOnly || item.status === 'ok'),
    );
    return image && allowed.includes(id) ? [image] : [];
  });
}

/** The clips that the shot's bindings name and its list allows, in the order of the bindings. */
export function filterAutomationMedia(
  media: readonly ReferenceMediaItem[],
  references: AutomationReferences | null | undefined,
): ReferenceMediaItem[] {
  const bound = new Set((references?.bindings ?? []).map(({ assetId }) => stringOf(assetId).trim()));
  return [...bound].flatMap(id => {
    const clip = media.find(item => item.assetId === id && item.automationContextId === references?.contextId);
    return clip && references?.allowedMediaAssetIds?.includes(id) ? [clip] : [];
  });
}

// ---- When a batch shot may be sent. Only the batch runner releases one; on a page without it a shot stays in line.

export const automationSubmissionDelay = (task: VideoTaskRecord): number =>
  task.automationReferences ? Number.POSITIVE_INFINITY : 0;

/** The last check of a shot against the references that it was reviewed with. */
export function prepareAutomationTask(task: VideoTaskRecord): void {
  if (task.automationReferences) throw new Failure('镜头引用快照缺失，已阻止提交');
}

/** Spaces the requests of batch shots. `send` must start its request in the turn in which it is called. */
export const waitForAutomationRequestTurn = <T>(_task: VideoTaskRecord, send: () => Promise<T>): Promise<T> => send();

// ---- Downloads: a video goes to the download manager as it is; the desktop's records are not followed yet

/** What the desktop knows of a video's file. */
export interface DownloadRecord {
  state: 'none' | 'downloading' | 'completed' | 'failed' | 'cancelled' | 'missing';
}

export function taskManualDownloadRecord(task: VideoTaskRecord): DownloadRecord {
  if (projectWorkspaceEnabled() && savedVideoUrl(task)) return { state: 'completed' };
  if (!manualDownloadState.items.size || manualDownloadState.owner !== authState.user?.username) return { state: 'none' };
  return manualDownloadState.items.get(taskManualDownloadUrl(task)) ?? { state: 'none' };
}

export function syncManualDownloadStates(_force?: boolean): void {}

type Notify = (text: string, error?: boolean) => void;

export async function downloadVideo(
  videoUrl: string,
  taskNo: string,
  notify: Notify = setStatus,
  { saveAs = false }: { saveAs?: boolean } = {},
): Promise<void> {
  if (!videoUrl) return;
  try {
    const address = new URL(videoDownloadUrl(videoUrl, taskNo), location.href);
    if (saveAs) address.searchParams.set('saveAs', '1');
    downloadAddress(address.href, `${normalizeVideoDownloadName(taskNo)}.mp4`);
    notify(
      desktop.downloads() ? '已发起下载，首次下载请选择文件夹；保存结果见右下角。' : '已开始下载视频，请查看浏览器下载列表。',
    );
  } catch (error) {
    notify(downloadErrorNotice(error), true);
  }
}

export async function openTaskDownloadFolder(task: VideoTaskRecord): Promise<void> {
  await manualDownloadBridge()
    ?.reveal(taskManualDownloadUrl(task))
    .catch((error: unknown) => setStatus(messageOf(error), true));
}

/** The video exists on the cloud and can't be read yet. */
export function isPendingVideo(error: unknown): boolean {
  const code = String(factsOf(error).code ?? '').toLowerCase();
  return (
    code === 'video_result_pending' ||
    code === 'video_task_processing' ||
    /成片.{0,12}(?:准备|处理中)|视频.{0,12}(?:尚未生成完成|生成中|处理中)/s.test(messageOf(error))
  );
}

/** What a customer reads of a video that couldn't be read. */
export function downloadErrorNotice(error: unknown): string {
  if (isPendingVideo(error)) return '成片仍在准备，请稍后重试。';
  const { status = 0, code } = factsOf(error);
  const message = messageOf(error, '下载失败，请稍后重试');
  return status >= 500 && !code && /^(?:下载请求失败|视频读取失败)/.test(message)
    ? `视频服务暂时无法连接（HTTP ${status}），请稍后重试；若模型列表也无法加载，请检查网络，或在应用菜单导出连接诊断。`
    : customerErrorMessage(message);
}

const NOTICE_MS = 4_500;
const ERROR_MS = 8_000;
let noticeTimer: ReturnType<typeof setTimeout> | undefined;

/** Says over the preview player what became of a download, for a while. */
export function setPreviewDownloadNotice(message: string, error = false): void {
  const frame = document.querySelector('#videoModal .screen');
  if (!frame) return;
  const notice = frame.querySelector<HTMLElement>('.download-notice') ?? document.createElement('p');
  notice.className = `download-notice toast ${error ? 'fail' : 'ok'}`;
  notice.role = 'status';
  notice.textContent = message;
  notice.hidden = !message;
  frame.append(notice);
  clearTimeout(noticeTimer);
  noticeTimer = setTimeout(() => (notice.hidden = true), error ? ERROR_MS : NOTICE_MS);
}

export function setUserVideoHistoryNotice(_text: string, _error?: boolean): void {}

// ---- What the page calls at its start, and whose feature it doesn't have yet

export function bindDownloadUi(): void {}
export function bindUserVideoHistoryUi(): void {}
export function syncUserApiKeyOwner(): void {}
export async function loadApiKeyStatus(): Promise<void> {}
