// Plays a task's video. If that fails, finds out why: waits if the video is still being prepared, reloads it after a broken
// connection, and makes a compatible copy if the browser can't decode it.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { pause } from '../../../rules/waits.ts';
import { release } from '../../kit/media/media.ts';
import { RozudovuMedia } from '../../kit/media/media-compat.ts';
import type { Message } from '../frame/parts.tsx';
import { adminTaskMediaErrorMessage, adminTaskMediaPending, adminTaskMediaTransient, probeAdminTaskMedia } from './probe.ts';

const GIVE_UP_MS = 5 * 60_000;
const STALLED_MS = 20_000;
const NOT_READY_WAIT_MS = 20_000;
const RETRY_WAIT_MS = 1500;
const MAX_NOT_READY = 15;
const MAX_PROBE_RETRIES = 2;
const MAX_RELOADS = 2;
const [ABORTED, DECODE, NOT_SUPPORTED] = [1, 3, 4];
const HAVE_CURRENT_DATA = 2;

type Reason = 'initial' | 'network' | 'decode';

interface PlaybackOptions {
  url: string;
  /** NaN if the task has no time at which it expires. */
  expiresAt: number;
  /** Ends the playback and everything that it waits for. */
  signal: AbortSignal;
  show(status: Message | null): void;
}

export function playTaskVideo(video: HTMLVideoElement, { url, expiresAt, signal, show }: PlaybackOptions): void {
  const giveUpAt = Math.min(Date.now() + GIVE_UP_MS, Number.isNaN(expiresAt) ? Number.POSITIVE_INFINITY : expiresAt);
  const counts = { notReady: 0, probeRetries: 0, reloads: 0 };
  let recovering = false;
  let copyTried = false;
  let watchdog: ReturnType<typeof setTimeout> | undefined;

  const isSpent = () => Date.now() >= giveUpAt || counts.notReady >= MAX_NOT_READY;
  const tell = (text: string, kind?: 'fail') => signal.aborted || show({ text, kind });

  function stopIfSpent(): boolean {
    if (!isSpent()) return false;
    const expired = Date.now() >= expiresAt;
    tell(expired ? '视频已超过 24 小时保留期限。' : '暂时未能读取成片，已停止自动重试；请稍后重新打开或查看任务详情。', 'fail');
    return true;
  }

  function stopWatchdog(): void {
    clearTimeout(watchdog);
    watchdog = undefined;
  }

  function startWatchdog(): void {
    watchdog ??= setTimeout(() => recover('network'), STALLED_MS);
  }

  function loadNatively(): void {
    if (signal.aborted || stopIfSpent()) return;
    tell('视频加载中…');
    video.src = url;
    video.load();
    startWatchdog();
  }

  /** Waits before the next probe, or fails with the error when waiting can't help. */
  async function waitAfter(error: unknown): Promise<void> {
    const asked = (error instanceof Failure && error.retryAfterMs) || 0;
    const bounded = (ms: number) => Math.max(0, Math.min(asked || ms, giveUpAt - Date.now()));
    if (adminTaskMediaPending(error)) {
      counts.notReady += 1;
      if (isSpent()) return;
      const ms = bounded(NOT_READY_WAIT_MS);
      tell(`成片仍在准备，${Math.max(1, Math.ceil(ms / 1000))} 秒后自动重试…`);
      return pause(ms, signal);
    }
    if (!adminTaskMediaTransient(error) || counts.probeRetries >= MAX_PROBE_RETRIES) throw error;
    counts.probeRetries += 1;
    tell(`视频连接暂时失败，正在自动重试（${counts.probeRetries}/2）…`);
    return pause(bounded(RETRY_WAIT_MS * counts.probeRetries), signal);
  }

  /** Returns true when the video can be loaded. Returns false if the time or the tries run out, or if playback has ended. */
  async function probeUntilServed(): Promise<boolean> {
    while (!stopIfSpent()) {
      try {
        await probeAdminTaskMedia(url, signal);
        return !signal.aborted;
      } catch (error) {
        await waitAfter(error);
      }
    }
    return false;
  }

  async function playCompatibleCopy(): Promise<void> {
    if (copyTried) throw new Failure('浏览器无法解码该视频，请下载原文件播放。');
    copyTried = true;
    try {
      const copy = await RozudovuMedia.prepare(url, { signal, onStatus: tell });
      if (signal.aborted) return;
      video.src = URL.createObjectURL(copy);
      video.play().catch(() => undefined);
    } catch (error) {
      if (!signal.aborted && adminTaskMediaPending(error)) return probeAndLoad('initial');
      throw new Failure(messageOf(error, '视频兼容处理失败，请下载原文件播放。'));
    }
  }

  async function probeAndLoad(reason: Reason): Promise<void> {
    const notReadyBefore = counts.notReady;
    if (!(await probeUntilServed())) return;
    // Make a copy only if the video was ready. Otherwise, the player has tried to decode the cloud's "not ready" reply.
    if (reason === 'decode' && counts.notReady === notReadyBefore) return playCompatibleCopy();
    if (reason === 'network') {
      counts.reloads += 1;
      if (counts.reloads > MAX_RELOADS) throw new Failure('视频连接持续中断，请稍后重新打开预览或下载原文件。');
      tell('视频连接中断，正在重新加载…');
      await pause(RETRY_WAIT_MS, signal);
    }
    loadNatively();
  }

  async function recover(reason: Reason): Promise<void> {
    stopWatchdog();
    if (recovering) return;
    recovering = true;
    release(video);
    await probeAndLoad(reason).catch(error => tell(adminTaskMediaErrorMessage(error), 'fail'));
    recovering = false;
  }

  const on = (name: string, heard: () => unknown) => video.addEventListener(name, heard, { signal });
  for (const name of ['loadeddata', 'canplay', 'playing'])
    on(name, () => {
      if (!video.videoWidth) return;
      stopWatchdog();
      show(null);
    });
  on('waiting', startWatchdog);
  on('progress', () => {
    if (recovering || video.readyState >= HAVE_CURRENT_DATA || isSpent()) return;
    stopWatchdog();
    startWatchdog();
  });
  on('loadedmetadata', () => video.videoWidth || recover('decode'));
  on('error', () => {
    const code = video.error?.code;
    if (code !== ABORTED) void recover(code === DECODE || code === NOT_SUPPORTED ? 'decode' : 'network');
  });
  signal.addEventListener('abort', () => {
    stopWatchdog();
    release(video);
  });
  loadNatively();
}
