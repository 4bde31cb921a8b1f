// Opens a video in the player. Videos come from several places, and may be huge, unfinished, or in a format that this browser
// can't decode. If the player reports an error, or reports nothing for too long, the whole video is read once and converted if
// necessary. If it can't be read, the copy on this computer is played.
import { resourceOf } from '../../../rules/cloud-paths.ts';
import { unload } from '../../kit/media/media.ts';
import { prepare } from '../../kit/media/media-compat.ts';
import { downloadErrorNotice, isPendingVideo } from '../downloads/errors.ts';
import { setStatus } from '../status-line.ts';
import { taskList } from '../tasks/state.ts';
import type { NoticeKind } from './player.tsx';
import {
  GONE_TEXT,
  isUnavailableUserTaskContentError,
  removeUnavailableVideoTask,
  syncTaskToPendingVideoResult,
  videoMediaErrorKind,
} from './results.ts';

const FIRST_FRAME_MS = 60_000;
const CONVERTED_FIRST_FRAME_MS = 20_000;
const STALL_MS = 60_000;
/** The longest time without an event from the player. */
const SILENCE_MS = 20_000;
/** How long the video may take to reach this computer. */
const SAVING_MS = 600_000;
const TICK_MS = 1_000;

const ERRORS: Partial<Record<string, string>> = {
  unsupported: '浏览器无法解码这段视频，可尝试下载后用其他播放器打开',
  network: '视频连接中断，请稍后重新打开预览',
};
const OTHER_ERROR = '视频加载失败，可能是地址失效、上游异常或格式不受支持，请稍后重试';

interface OpeningOptions {
  player: HTMLVideoElement;
  address: string;
  localCopy: string;
  /** Videos of projects are saved to this computer automatically. */
  savedAutomatically: boolean;
  notice(text?: string, kind?: NoticeKind, retry?: () => void): void;
  /** Opens the same video again. */
  again(): void;
}

/** Finds the task whose video has this address. The `id` is empty if there is none. */
function taskOf(address: string): { id: string; isOriginal: boolean } {
  const named = URL.canParse(address) ? resourceOf(address, location.origin) : null;
  const isOriginal = named?.kind === 'userVideo';
  return { id: isOriginal || named?.kind === 'upscaledVideo' ? named.id : '', isOriginal };
}

export class Opening {
  private readonly over = new AbortController();
  private readonly openedAt = Date.now();
  /** The video's own address, or later perhaps the address of the copy on this computer. */
  private active: string;
  private localCopy: string;
  private recovering = false;
  private recovered = false;
  private shown = false;
  private frameBy = Date.now() + FIRST_FRAME_MS;
  private stallBy = 0;
  private converted = '';
  private watchdog?: ReturnType<typeof setTimeout>;
  private ticker?: ReturnType<typeof setInterval>;

  constructor(private readonly options: OpeningOptions) {
    this.active = options.address;
    this.localCopy = options.localCopy === options.address ? '' : options.localCopy;
  }

  start(): void {
    const { player, notice } = this.options;
    const on = (name: string, heard: () => void) => player.addEventListener(name, heard, { signal: this.over.signal });
    // "canplay" too: if the user pauses a video that is waiting for data, "playing" never comes.
    for (const name of ['loadeddata', 'canplay', 'playing']) on(name, () => this.frame());
    on('waiting', () => !this.recovering && this.watch());
    on('progress', () => !this.recovering && !this.hasFrame() && this.watch());
    // Without a width, the video has no picture that this browser can draw.
    on('loadedmetadata', () => !player.videoWidth && void this.recover(false));
    on('error', () => this.failed());
    notice();
    this.play(this.active);
    this.tick();
    this.ticker = setInterval(() => this.tick(), TICK_MS);
    this.watch();
  }

  /** Stops playing. Later answers for this video are ignored. */
  end(): void {
    this.over.abort();
    clearTimeout(this.watchdog);
    clearInterval(this.ticker);
    unload(this.options.player);
    URL.revokeObjectURL(this.converted);
  }

  private play(address: string): void {
    const { player } = this.options;
    player.src = address;
    // The browser may refuse to play without a click. The user can then press play.
    player.play()?.catch(() => undefined);
  }

  private hasFrame(): boolean {
    return this.options.player.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA;
  }

  private frame(): void {
    if (!this.options.player.videoWidth) return;
    this.shown = true;
    this.stallBy = 0;
    clearTimeout(this.watchdog);
    this.options.notice();
  }

  // ---- Saving

  /** The task's file on this computer, while it is being written. */
  private saving() {
    const { id } = taskOf(this.options.address);
    if (!id || !this.options.savedAutomatically || Date.now() - this.openedAt >= SAVING_MS) return null;
    const task = taskList.tasks.find(one => one.parentTaskId === id || (one as { taskId?: string }).taskId === id);
    return task?.localResult?.state === 'saving' ? task.localResult : null;
  }

  private tick(): void {
    const saving = !this.hasFrame() && !this.recovering && this.saving();
    if (!saving) return;
    const { downloadedBytes = 0, totalBytes = 0 } = (saving.progress ?? {}) as { downloadedBytes?: number; totalBytes?: number };
    const share = totalBytes > 0 ? ` ${Math.min(99, Math.floor((downloadedBytes / totalBytes) * 100))}%` : '';
    this.options.notice(`视频正在自动保存${share}，完成后直接从本机播放`, 'loading');
  }

  // ---- The watchdog

  /** Restarts the timer. It runs out when the player is silent for too long, or when the time for showing a frame is over. */
  private watch(): void {
    clearTimeout(this.watchdog);
    if (this.recovering || this.over.signal.aborted) return;
    const now = Date.now();
    if (this.shown) this.stallBy ||= now + STALL_MS;
    const until = this.saving() ? this.openedAt + SAVING_MS : this.stallBy || this.frameBy;
    this.watchdog = setTimeout(() => this.silent(), Math.max(0, Math.min(SILENCE_MS, until - now)));
  }

  private silent(): void {
    if (this.saving()) {
      this.tick();
      this.watch();
    } else if (!this.recovered) void this.recover(true);
    else this.giveUp('视频预览等待超时，可重试预览或下载原视频。无需重新生成。', 'network');
  }

  private giveUp(text: string, kind: NoticeKind, retry = true): void {
    clearTimeout(this.watchdog);
    clearInterval(this.ticker);
    unload(this.options.player);
    this.options.notice(text, kind, retry ? this.options.again : undefined);
  }

  private failed(): void {
    const kind = videoMediaErrorKind(this.options.player);
    if (kind === 'aborted' || this.recovering) return;
    if (!this.recovered) return void this.recover(kind !== 'unsupported');
    const text = ERRORS[kind] ?? OTHER_ERROR;
    this.giveUp(text, kind);
    setStatus(text, true);
  }

  // ---- Reading the video as a whole

  private async recover(preferProxy: boolean): Promise<void> {
    const { signal } = this.over;
    if (this.recovering || this.recovered || signal.aborted) return;
    this.recovering = this.recovered = true;
    clearTimeout(this.watchdog);
    // Two reads of one large video would only slow each other.
    unload(this.options.player);
    const onStatus = (text: string) => !signal.aborted && this.options.notice(text, 'loading');
    try {
      const video = await prepare(this.active, { preview: true, preferProxy, signal, onStatus });
      if (signal.aborted) return;
      this.converted = URL.createObjectURL(video);
      this.begin(this.converted, CONVERTED_FIRST_FRAME_MS);
    } catch (error) {
      if (!signal.aborted) this.unreadable(error);
    }
  }

  private begin(address: string, ms: number): void {
    this.recovering = this.shown = false;
    this.stallBy = 0;
    this.frameBy = Date.now() + ms;
    this.watch();
    this.play(address);
  }

  private unreadable(error: unknown): void {
    this.recovering = false;
    const { id, isOriginal } = taskOf(this.active);
    if (this.localCopy) {
      // The copy is tried last, because it may come from an older save that was broken.
      this.active = this.localCopy;
      this.localCopy = '';
      this.recovered = false;
      this.begin(this.active, FIRST_FRAME_MS);
    } else if (isOriginal && isPendingVideo(error)) {
      this.giveUp('成片仍在准备，请稍后重试预览。无需重新生成。', 'source');
      syncTaskToPendingVideoResult(id, (error as { retryAfter?: number }).retryAfter);
    } else if (id && isUnavailableUserTaskContentError(error)) {
      this.giveUp(GONE_TEXT, 'source', false);
      removeUnavailableVideoTask(id);
    } else this.giveUp(downloadErrorNotice(error), 'source');
  }
}
