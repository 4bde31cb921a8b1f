// Takes videos from a page and writes them into a new Jianying draft. One call is served at a time. When a page goes away, its
// unfinished draft is removed as soon as the running call has ended.
import { join } from 'node:path';
import { Failure, messageOf } from '../rules/failure.ts';
import { type JsonObject, objectOf } from '../rules/records.ts';
import type { Channels, DesktopApp, DesktopWindow, NativeDialogs, ShellOperations } from '../shell/types.ts';
import { CONTENT_FILE, validateClips } from './draft.ts';
import { defaultDraftRoot, type Folders, findApplication, findDraftRoot, rememberDraftRoot } from './paths.ts';
import { DraftWriter } from './writer.ts';

export { repairDialog } from './path-recovery.ts';

export interface JianyingOptions {
  channels: Pick<Channels, 'handle'>;
  dialogs: Pick<NativeDialogs, 'chooseFolder'>;
  operations: Pick<ShellOperations, 'openPath' | 'showInFolder'>;
  app: Pick<DesktopApp, 'folder' | 'holdQuit'>;
  window: Pick<DesktopWindow, 'on'>;
  resolveDraftRoot?: (app: Folders) => Promise<string | null>;
}

interface JianyingService {
  /** Refuses new transfers; a running one may finish. */
  pauseForUpdate(): void;
  resumeAfterUpdate(): void;
  updateBusy(): boolean;
}

export function registerJianying(options: JianyingOptions): JianyingService {
  const { channels, dialogs, operations, app, window, resolveDraftRoot = findDraftRoot } = options;
  const writer = new DraftWriter();
  let running: Promise<unknown> | null = null;
  let resetRequested = false;
  let pausedForUpdate = false;

  async function begin({ name, clips }: JsonObject) {
    // Reject a bad list before the user has to choose a folder.
    validateClips(clips);
    const root = await resolveDraftRoot(app);
    if (root) return writer.begin(root, name, clips);
    const title = '选择剪映草稿目录（剪映 → 设置 → 草稿位置）；也可选普通文件夹保存素材包';
    const chosen = await dialogs.chooseFolder({ title, startIn: defaultDraftRoot(app) });
    if (!chosen) return { cancelled: true };
    const begun = await writer.begin(chosen, name, clips);
    await rememberDraftRoot(app, chosen).catch(() => {});
    return begun;
  }

  /** The draft is finished even if Jianying can't be started. */
  async function finish(token: unknown) {
    const draft = await writer.finish(token);
    const program = await findApplication(app);
    const launchError = program
      ? await operations.openPath(program).catch(error => messageOf(error, String(error)))
      : '未找到剪映，请手动打开剪映';
    await operations.showInFolder(join(draft.folder, CONTENT_FILE)).catch(() => {});
    return { ...draft, opened: !launchError, launchError };
  }

  async function serve(action: unknown, data: JsonObject): Promise<unknown> {
    if (action === 'begin') return begin(data);
    if (action === 'chunk') return writer.chunk(data.token, data.index, data.offset, data.bytes);
    if (action === 'finish') return finish(data.token);
    if (action === 'abort') return writer.abort(data.token);
    throw new Failure('不支持的操作');
  }

  function alone(work: Promise<unknown>): Promise<unknown> {
    running = work.finally(async () => {
      if (resetRequested && writer.token) await writer.abort(writer.token).catch(() => {});
      resetRequested = false;
      running = null;
    });
    return running;
  }

  function reset(): void {
    if (!running && !writer.token) return;
    resetRequested = true;
    if (!running) void alone(Promise.resolve());
  }

  channels.handle('desktop:jianying', '不允许的调用', (action: unknown, given: unknown) => {
    const data = objectOf(given);
    if (action === 'begin' && pausedForUpdate) throw new Failure('正在准备重启更新，请更新后再传送剪映。');
    if (!running) return alone(serve(action, data));
    // Abort after the running call has ended. Don't wait for another request: a frame that is being removed can't send one.
    if (action === 'abort' && writer.token && data.token === writer.token) reset();
    throw new Failure('剪映传送忙碌，请稍后重试');
  });
  for (const event of ['navigated', 'gone', 'closed'] as const) window.on(event, reset);
  app.holdQuit(async () => {
    if (!writer.token) return;
    reset();
    await running;
  });

  return {
    pauseForUpdate() {
      pausedForUpdate = true;
    },
    resumeAfterUpdate() {
      pausedForUpdate = false;
    },
    updateBusy: () => running !== null || writer.token !== '',
  };
}
