// Hands videos to Jianying: reads them all, then sends them to the desktop program, which copies them into a new draft.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { bridgeMessage, desktop } from '../desktop.ts';
import { waitForEvent, withMedia } from './media.ts';

const CHUNK = 4 * 1024 * 1024;

/** Rejects with the desktop program's message, without the technical text before it. */
const answerOf = (call: Promise<unknown>): Promise<unknown> =>
  call.catch(cause => {
    throw new Failure(bridgeMessage(messageOf(cause)), { cause });
  });

export interface JianyingVideo {
  file: Blob;
  name: string;
  duration: number;
  width: number;
  height: number;
}

export interface JianyingResult {
  name: string;
  count: number;
  folder?: string;
  opened?: boolean;
  launchError?: string;
  /** True in the demonstration, which only simulates the transfer and writes no draft. */
  demo?: boolean;
}

export interface JianyingExport<Item> {
  name: string;
  items: readonly Item[];
  load(item: Item, index: number): Promise<JianyingVideo>;
  status?: (text: string) => void;
  signal?: AbortSignal;
  /** Throws if the transfer must stop, for example because the account has changed. */
  verify?: () => Promise<unknown>;
}

/** Returns undefined if the user didn't choose a folder. */
export async function exportJianying<Item>({
  name,
  items,
  load,
  status = () => {},
  signal,
  verify = async () => {},
}: JianyingExport<Item>): Promise<JianyingResult | undefined> {
  const bridge = desktop.jianying();
  if (!bridge) throw new Failure('请在桌面开发版使用剪映导入；更新后需重新打开开发版');
  const check = () => {
    if (signal?.aborted) throw new Failure('已取消传送');
  };
  const allowed = async () => {
    check();
    await verify();
    check();
  };

  // Sizes and lengths must be known before the desktop program asks for a folder.
  const videos: JianyingVideo[] = [];
  for (const [index, item] of items.entries()) {
    check();
    status(`正在读取视频 ${index + 1} / ${items.length}…`);
    videos.push(await load(item, index));
  }
  await allowed();
  const clips = videos.map(({ file, ...video }) => ({ ...video, size: file.size }));
  const begun = (await answerOf(bridge.begin({ name, clips }))) as { token: string; cancelled?: boolean };
  if (begun.cancelled) {
    status('已取消导入剪映，视频保留。');
    return undefined;
  }
  const { token } = begun;
  const abort = () => bridge.abort(token).catch(() => {});
  // If the page's frame is removed, the `catch` below never runs. The transfer would stay open, and later ones would be refused.
  window.addEventListener('pagehide', abort);
  try {
    for (const [index, { file }] of videos.entries()) {
      for (let offset = 0; offset < file.size; offset += CHUNK) {
        await allowed();
        status(`正在保存剪映素材 ${index + 1} / ${videos.length} · ${Math.floor((offset / file.size) * 100)}%`);
        const bytes = new Uint8Array(await file.slice(offset, offset + CHUNK).arrayBuffer());
        await answerOf(bridge.chunk({ token, index, offset, bytes }));
      }
    }
    await allowed();
    const result = (await answerOf(bridge.finish(token))) as JianyingResult;
    status(report(result));
    return result;
  } catch (error) {
    await abort();
    throw error;
  } finally {
    window.removeEventListener('pagehide', abort);
  }
}

function report({ demo, count, folder, opened, launchError }: JianyingResult): string {
  if (demo) return `模拟传送完成：${count} 个视频已走完剪映导入流程。体验模式未创建真实剪映草稿。`;
  const launched = opened ? '剪映已启动，但尚未确认草稿已进入剪映时间线。' : `${launchError}。`;
  return `已保存 ${count} 个视频到「${folder}」。${launched}草稿未显示时，不代表导入成功。`;
}

const isKnown = (seconds: number) => Number.isFinite(seconds) && seconds > 0;

/** Length and size of a video in memory. For some recordings the browser finds the length only by seeking to the end. */
export async function videoInfo(blob: Blob, signal: AbortSignal): Promise<{ duration: number; width: number; height: number }> {
  try {
    return await withMedia(
      blob,
      'video',
      30_000,
      async video => {
        if (!isKnown(video.duration)) video.currentTime = 1e10;
        while (!isKnown(video.duration)) await waitForEvent(video, 'timeupdate');
        return { duration: video.duration, width: video.videoWidth, height: video.videoHeight };
      },
      { signal, timeout: () => new Failure('读取视频时长超时') },
    );
  } catch (error) {
    if (signal.aborted) throw new Failure('已取消传送');
    throw error instanceof Failure && error.message === '读取视频时长超时'
      ? error
      : new Failure('无法读取视频，请先下载检查文件', { cause: error });
  }
}
