// The pictures of the assets: the state that the bar, the cards and the picture dialog show, and the operations on pictures. Only
// one operation runs at a time.
import { Failure, messageOf } from '../../../../rules/failure.ts';
import { createActions } from '../../../kit/action.ts';
import type { StudioImageScope } from '../../../kit/contracts/image.ts';
import type { LibraryAsset } from '../../../kit/contracts/projects.ts';
import { readImageConfig } from '../../../kit/image-job.ts';
import { openPage } from '../../../kit/page/frame-client.ts';
import { latestRunOnly } from '../../../kit/scope.ts';
import type { StudioAsset } from '../../core/types.ts';
import { type AssetHost, catalogOf } from '../host.ts';
import { failed, type Status } from '../parts.tsx';
import { isCharacterVariant } from './character-reference.ts';
import { isComplete } from './fields.ts';
import { generate, type ImageRun, retryFailed } from './generation.ts';
import { createImageFrame, type Scopes } from './image-frame.ts';
import { createLibraryCheck, type PictureLoss } from './library-check.ts';
import { createStudioImageLoader, pictureSource } from './loader.ts';
import { createImageFeedback } from './progress.ts';
import { STOPPED, saveAll } from './saving.ts';

const REFRESH_MS = 700;
const MODEL_MS = 15_000;

interface MediaOptions {
  libraryLoaded(list: LibraryAsset[]): void;
  dialogOpen(): boolean;
  /** Writes into the picture dialog's status line. */
  tell(status: Status): void;
}

interface SaveProgress {
  text: string;
  done: number;
  total: number;
  /** Present while the save runs. */
  stop?(): void;
}

export type StudioMedia = ReturnType<typeof createStudioMedia>;

export function createStudioMedia(host: AssetHost, { libraryLoaded, dialogOpen, tell }: MediaOptions) {
  let closed = false;
  let recoveryFailed = false;
  // The scope key that this text belongs to. It starts empty, which no JSON key equals, so the
  // first show() with pictures in view starts a read.
  let model = { scope: '', text: '正在读取…', named: false };
  let saveProgress: SaveProgress | undefined;

  const scope = (): StudioImageScope => ({ owner: host.owner(), projectId: host.projectId, documentId: host.draft()?.id ?? '' });
  const scopeKey = () => JSON.stringify(scope());
  const scopes: Scopes = {
    scope,
    // Scopes are compared by their JSON text. If an operation began in draft "d1" and the studio
    // now shows "d2", the texts differ and this throws. After close() it throws for every scope.
    guard(began) {
      host.guard();
      if (closed || JSON.stringify(began) !== scopeKey()) throw new Failure('账号、项目或剧本已变化');
    },
  };
  const frame = createImageFrame(host, scopes);
  // Must stay a function that looks up `feedback` when called: the library check takes it here,
  // before the `feedback` constant below is initialised.
  const resultOf = (asset: StudioAsset) => feedback.resultOf(asset);
  const libraryCheck = createLibraryCheck(host, scopes, { libraryLoaded, resultOf });
  const loader = createStudioImageLoader(scopeKey);
  // An asset without a library id looks up the empty string, which the check never adds to
  // `missing`, so it counts as available.
  const libraryAvailable = (asset: StudioAsset) => !libraryCheck.missing.has(asset.libraryId ?? '');
  // Follows the order of pictureSource: an uploaded picture can't be lost, then the library's
  // picture decides, then the job's. For a job's picture, the file check's answer comes before the
  // state that the page reported.
  const lossOf = (asset: StudioAsset): PictureLoss | undefined => {
    if (asset.stagedImageKey) return undefined;
    if (asset.libraryId) return libraryCheck.lossOf(asset.libraryId);
    const { assetId, localSaveState } = resultOf(asset) ?? {};
    return libraryCheck.lossOf(assetId) ?? (localSaveState === 'missing' ? 'missing' : undefined);
  };
  // Only a deleted picture loses its source. A missing one keeps it, since its file may come back.
  const sourceOf = (asset: StudioAsset) => (lossOf(asset) === 'deleted' ? {} : pictureSource(asset, resultOf(asset)));
  const feedback = createImageFeedback({ results: frame.results, libraryAvailable, lossOf, onChange: () => host.render() });

  const operations = createActions({
    onChange(busy) {
      host.busy(busy);
      host.render();
    },
    report(error) {
      const status = failed(error);
      host.message(status.text, true);
      tell(status);
    },
  });
  const locked = () => operations.busy || host.blocked();

  /** Runs the operation. Does nothing while another one is running or the studio is blocked. */
  async function work(operation: (run: ImageRun) => unknown): Promise<void> {
    if (locked()) return;
    // Taken before the flush, so that a change of account, project or draft during the flush stops
    // the operation before it does anything.
    const began = scope();
    const guard = () => scopes.guard(began);
    await operations.run(async () => {
      try {
        await host.flush();
        guard();
        await operation({ host, scope: began, guard, frame, lossOf, feedback, tell: text => tell({ text }) });
      } finally {
        feedback.finish();
      }
    });
  }

  const startGeneration = (chosen: readonly StudioAsset[], replace = false) =>
    work(async run => {
      feedback.prepare(chosen, '正在准备生图…');
      host.message('正在准备生图，读取模型与原任务…');
      try {
        await generate(run, chosen, replace);
      } catch (error) {
        // Puts the message into the picture feedback too. The error is thrown again because
        // otherwise the operation would count as successful and `report` wouldn't get it.
        feedback.fail(messageOf(error));
        throw error;
      }
    });

  /** A failed job is retried unchanged. But a character's version gets a new job: its uploaded base picture may have expired. */
  function generateOne(asset: StudioAsset): Promise<void> {
    // `complete` is passed on as `replace`. An asset that already has a complete picture thus gets
    // a replacement, even if its latest result has an error.
    const result = frame.results().get(asset.imageKey);
    const complete = isComplete(asset, result);
    if (!result?.error || complete || isCharacterVariant(asset)) return startGeneration([asset], complete);
    // composer() first gives the page the current draft and ratio, and loads the page if needed.
    return work(async () => (await frame.composer()).retryStudioImage(result.id));
  }

  const saveToLibrary = (chosen: readonly StudioAsset[]) =>
    work(async run => {
      const control = new AbortController();
      const stop = () => control.abort(new Failure(STOPPED));
      const showSave = (text: string, done: number, total: number) => {
        // A new object for each step, always with `stop`, so that the save can be stopped at any
        // point of its progress.
        saveProgress = { text, done, total, stop };
        tell({ text });
        host.render();
      };
      try {
        await saveAll({ ...run, stop: control.signal, missing: libraryCheck.missing, showSave }, chosen);
      } finally {
        // Only `stop` goes, which marks the save as ended. The last text and counts stay, for
        // example 3 of 5 after a save that was stopped there.
        delete saveProgress?.stop;
      }
    });

  const modelReads = latestRunOnly();
  async function readModel(): Promise<void> {
    const turn = modelReads.begin();
    // Set before the first await, so redraws during the read find a matching scope and don't start
    // another. After a failure the scope still matches, so only refreshModel() or a change of
    // scope reads again.
    model = { scope: scopeKey(), text: '正在读取…', named: false };
    const config = await readImageConfig({ owner: host.owner(), timeoutMs: MODEL_MS }).catch(() => undefined);
    // Drops an answer that a newer read has overtaken, or that belongs to an earlier account,
    // project or draft.
    if (!turn.current() || model.scope !== scopeKey()) return;
    model.named = !!config?.configured && !!config.model;
    if (!config) model.text = '图片模型读取失败，请点击刷新模型';
    else model.text = config.configured ? config.model || '图片模型名称未返回' : '图片生成尚未配置或已停用，请联系管理员';
    host.render();
  }

  const hasJobs = () => catalogOf(host).some(asset => asset.imageKey);

  // Runs outside `work`, so waiting for the page doesn't lock the other operations.
  function recoverJobs(): void {
    frame.composer().then(
      () => host.render(),
      error => {
        recoveryFailed = true;
        feedback.fail(messageOf(error));
      },
    );
  }

  const inView = () => host.view.step === 'assets' || dialogOpen();
  const timer = setInterval(() => {
    if (operations.busy || !inView()) return;
    // The page may become ready after the recovery gave up waiting. The error is then out of date.
    if (recoveryFailed && frame.bridge()) {
      recoveryFailed = false;
      feedback.clearError();
    }
    if (feedback.update()) host.render();
  }, REFRESH_MS);

  return {
    frame,
    loader,
    feedback,
    locked,
    libraryAvailable,
    lossOf,
    /** The picture that the asset shows. */
    sourceOf,
    model: () => model,
    saveProgress: () => saveProgress,
    work,
    startGeneration,
    generateOne,
    saveToLibrary,
    retryFailed: (chosen: readonly StudioAsset[]) => work(run => retryFailed(run, chosen)),
    openLibrary: () => work(() => openPage(`/?project=${encodeURIComponent(host.projectId)}&from=studio#assets`)),
    refreshModel(): void {
      void readModel();
      host.render();
    },
    refreshState: () =>
      work(async () => {
        // Without jobs there is nothing to read, so the page isn't loaded just for this.
        if (hasJobs()) await frame.composer();
        host.message('图片状态已刷新。');
      }),
    retryLocalSave(id: string): void {
      frame.bridge()?.retryStudioLocalSave(scope().documentId, id);
      host.render();
    },
    /** Called before a redraw. If pictures are in view, checks the library, reads the model's name and recovers jobs. */
    show(): void {
      if (closed || !host.draft()) return;
      if (inView()) {
        // A save changes the library with every picture. Check once after the save, not after each picture.
        if (!operations.busy) libraryCheck.ensure();
        if (model.scope !== scopeKey()) void readModel();
        // composer() creates the frame before it first waits, so `started` is already true at the
        // next redraw and the recovery isn't started twice.
        if (!frame.started && hasJobs()) recoverJobs();
      }
      // The result is ignored, because a redraw follows anyway.
      if (frame.started && host.view.step !== 'script') feedback.update();
    },
    close(): void {
      // Set first, so that an operation still running fails at its next guard.
      closed = true;
      clearInterval(timer);
      saveProgress?.stop?.();
      modelReads.end();
      libraryCheck.close();
      loader.close();
      frame.close();
    },
  };
}
