/**
 * Prepares the program's restart for an update: the pages save their work, running writes are completed, and no new ones may
 * begin. If this takes too long, the program continues as before.
 */
import type { Fetch } from '../../road/fetch.ts';
import type { LocalFirst } from '../../library/local-first.ts';
import { Failure, refuse } from '../../rules/failure.ts';
import { pause } from '../../rules/waits.ts';
import type { DesktopWindow } from '../../shell/types.ts';

/** Pauses a part of the program that writes files. */
export interface UpdatePauseHooks {
  /** Starts nothing new from now on, but completes what is running. */
  pauseForUpdate(): void;
  resumeAfterUpdate(): void;
  updateBusy?(): boolean;
}

export interface UpdateRestart {
  /** Passes requests on. Writes are refused from the moment when the pages have saved their work until `release` is called. */
  handle(request: Request, dispatch: Fetch): Promise<Response>;
  /** Resolves when the running work has ended and its files are written. Writes stay refused until `release` is called. */
  prepare(options?: { discardUnsaved?: boolean }): Promise<true>;
  release(): Promise<void>;
  info(): { preparing: boolean; locked: boolean; ready: boolean; pendingWrites: number };
}

export interface UpdateRestartOptions {
  /** Writes the cookies to the disk. What pages have stored is written when the window closes. */
  session: { flush(): Promise<void> };
  getWindow(): Pick<DesktopWindow, 'isDestroyed' | 'run'> | null;
  /** Null in a demonstration without a media library. */
  localFirst: Pick<LocalFirst, 'results' | 'library'> | null;
  downloadPreferences: UpdatePauseHooks & { updateFailures(): number };
  jianying: UpdatePauseHooks;
  /** True while the user is choosing a project folder, or while file paths of Jianying are being repaired. */
  getNativeBusy?: () => boolean;
  timeoutMs?: number;
}

const READS = ['GET', 'HEAD', 'OPTIONS'];
const LOOK_AGAIN_MS = 50;
/** After a cancelled restart, wait no longer than this for a page that hangs. */
const PAGE_RELEASE_MS = 1000;

const busy = (message: string) => new Failure(message, { code: 'update_restart_busy' });
const SAVE_FAILED = '本次文件保存未成功，已取消重启。请检查保存结果后再更新。';

/** Runs one step of the preparation in the window's page. If the page refuses, its reason is returned as text. */
const ASK_PAGE = `async (step, options) => {
  const gate = window.DaveduUpdateRestart;
  try { return { answer: gate ? await gate[step](options) : false }; }
  catch (error) { return { refusal: String(error?.message || '') }; }
}`;

export function createUpdateRestart(options: UpdateRestartOptions): UpdateRestart {
  const { session, getWindow, localFirst, downloadPreferences, jianying, getNativeBusy = () => false } = options;
  const { timeoutMs = 20_000 } = options;
  const results = localFirst?.results;
  const library = localFirst?.library;
  const writers: UpdatePauseHooks[] = [...(results ? [results] : []), downloadPreferences, jianying];
  const writes = new Set<Promise<Response>>();
  let preparing: Promise<true> | null = null;
  let locked = false;
  let ready = false;
  /** Goes up with every preparation and every call of `release`. An older preparation then gives up at its next step. */
  let epoch = 0;

  const failures = () => `${results?.updateSaveFailures ?? 0} ${downloadPreferences.updateFailures()}`;
  const transfers = () =>
    library
      ? [library.resultTransfers, library.imageTransfers, library.assetTransfers].flatMap(map =>
          [...map.values()].map(({ operation }) => operation),
        )
      : [];

  async function askPage(step: 'prepare' | 'verify', otherwise: string, ...options: object[]): Promise<void> {
    const window = getWindow();
    const asked = window && !window.isDestroyed() ? window.run(ASK_PAGE, step, ...options) : Promise.reject();
    const { answer, refusal } = (await asked.catch(() => {
      throw busy('工作区尚未就绪，请稍后再试。');
    })) as { answer?: unknown; refusal?: string };
    if (answer !== true) throw busy(refusal || otherwise);
  }

  async function waitForWrites(current: () => void, failuresBefore: string): Promise<void> {
    for (;;) {
      current();
      const running = [...writes, ...transfers(), results?.running?.promise, library?.exclusive(async () => {})];
      const ended = await Promise.allSettled(running);
      // Some replies have already gone to the page, but what they say is still being saved.
      await Promise.allSettled(results?.journalUpdates ?? []);
      current();
      if (ended.some(({ status }) => status === 'rejected') || failures() !== failuresBefore) throw busy(SAVE_FAILED);
      const atRest = !writes.size && !results?.running && !transfers().length && !getNativeBusy();
      if (atRest && !writers.some(writer => writer.updateBusy?.())) return;
      await pause(LOOK_AGAIN_MS);
    }
  }

  async function saveEverything(discardUnsaved: boolean): Promise<true> {
    const mine = ++epoch;
    const current = () => {
      if (mine !== epoch) throw busy('重启准备已取消，请重新尝试。');
    };
    const before = failures();
    await askPage(
      'prepare',
      '工作区尚未完成重启检查，请先保存草稿并重试。',
      ...(discardUnsaved ? [{ discardUnsaved }] : []),
    ).finally(current);
    locked = true;
    for (const writer of writers) writer.pauseForUpdate();
    await waitForWrites(current, before);
    // The reply to a save may have given the pages something new to save.
    await askPage('verify', '草稿保存状态发生变化，请稍后重试。').finally(current);
    if (failures() !== before) throw busy(SAVE_FAILED);
    await session.flush();
    current();
    ready = true;
    return true;
  }

  async function release(): Promise<void> {
    epoch++;
    ready = locked = false;
    for (const writer of writers) writer.resumeAfterUpdate();
    const window = getWindow();
    if (!window || window.isDestroyed()) return;
    const released = window.run('() => window.DaveduUpdateRestart?.release()').catch(() => {});
    await Promise.race([released, pause(PAGE_RELEASE_MS)]);
  }

  async function prepareOnce(discardUnsaved: boolean): Promise<true> {
    let late: NodeJS.Timeout | undefined;
    const tooLong = new Promise<never>((_resolve, reject) => {
      const end = () => reject(busy('仍有任务或文件正在保存，请完成后再点“重启更新”。'));
      late = setTimeout(end, timeoutMs);
    });
    try {
      return await Promise.race([saveEverything(discardUnsaved), tooLong]);
    } catch (error) {
      await release();
      throw error;
    } finally {
      clearTimeout(late);
      preparing = null;
    }
  }

  return {
    async handle(request, dispatch) {
      if (READS.includes(request.method)) return dispatch(request);
      if (locked) {
        const nothingSent = { video_submitted: false, pre_submit_validation: true };
        return refuse(409, '正在准备重启更新，请稍后再操作。', { code: 'desktop_update_preparing', ...nothingSent });
      }
      const reply = dispatch(request);
      writes.add(reply);
      try {
        return await reply;
      } finally {
        writes.delete(reply);
      }
    },
    async prepare({ discardUnsaved = false } = {}) {
      if (ready) return true;
      preparing ??= prepareOnce(discardUnsaved === true);
      return preparing;
    },
    release,
    info: () => ({ preparing: preparing !== null, locked, ready, pendingWrites: writes.size }),
  };
}
