// Opens the batch panel for the current project and redraws it. From the first opening on, two timers drive the run.
import { render } from 'preact';
import { Failure, messageOf } from '../../../../rules/failure.ts';
import { shared } from '../../../../rules/queue.ts';
import { siteAlert } from '../../../kit/site-dialogs.tsx';
import { signedInName } from '../../account/state.ts';
import { requireGenerationProject } from '../../project.ts';
import { taskList } from '../../tasks/state.ts';
import { videoServiceCatalog } from '../../video-service/catalog.ts';
import { showView } from '../../views.ts';
import { isExpired } from '../records/attempts.ts';
import { type BatchRecord, freshBatch, hasTasks } from '../records/batch.ts';
import { taskFinder } from '../records/page-tasks.ts';
import { batchProgress } from '../records/progress.ts';
import { ShotReview } from '../review/review.tsx';
import { processFallbacks } from '../run/fallbacks.ts';
import { prepareNextShot } from '../run/next-shot.ts';
import type { BatchRun } from '../run/run.ts';
import type { BatchSession } from '../session.ts';
import { BatchSource } from '../source.ts';
import { StudioImport } from '../studio-import.ts';
import { dockStatus, type PanelState } from './controls.ts';
import { BatchFloatingPanel } from './floating-panel.ts';
import { Dock, Panel } from './view.tsx';

const REFRESH_MS = 1_000;
const NEXT_SHOT_MS = 250;

export class BatchDialog {
  readonly studio: StudioImport;
  private readonly source: BatchSource;
  private readonly review: ShotReview;
  private panel: BatchFloatingPanel | undefined;
  /** If `open` is called again while the same batch is still being read, that call waits for the first. */
  private readonly reading = shared<void>();
  private signature = '';

  constructor(
    private readonly session: BatchSession,
    private readonly run: BatchRun,
  ) {
    this.source = new BatchSource(session);
    this.review = new ShotReview(session, run);
    this.studio = new StudioImport(session, {
      open: () => this.open(),
      isOpen: () => this.panel?.open ?? false,
      isRunning: batch => run.isRunning(batch),
    });
    run.review = shot => this.review.open(shot);
    session.onChange(() => this.draw());
  }

  /** Resolves when the batch is shown. Never rejects: a failure is shown to the user. */
  async open(): Promise<void> {
    try {
      const projectId = requireGenerationProject();
      const owner = signedInName();
      if (!owner) throw new Failure('请先登录');
      await this.reading(`${owner}\n${projectId}`, () => this.show(owner, projectId));
    } catch (error) {
      if (this.panel?.open) this.session.fail(error);
      else void siteAlert(messageOf(error));
    }
  }

  private async show(owner: string, projectId: string): Promise<void> {
    const { session, run } = this;
    const panel = (this.panel ??= this.create());
    const shown = session.current;
    const isKept = shown && (panel.minimized || panel.open || session.busy || run.isOn(shown));
    if (!isKept) {
      if (session.busy) return;
      this.source.picker.reset();
      session.load(freshBatch(owner, projectId, run.generatorSettings()));
      session.say('正在读取本项目素材与模型…');
    }
    this.draw(panel);
    panel.show();
    if (!isKept) await this.read(owner);
  }

  private async read(owner: string): Promise<void> {
    const { session, run } = this;
    const batch = session.current;
    const isWanted = session.watch();
    if (!batch) return;
    if (batch.mode === 'ai') void this.source.picker.load();
    // Keep the results even if the user has started something else by now. Only the final message may no longer apply.
    const readCatalog = async () => {
      const { models } = await videoServiceCatalog(owner);
      if (signedInName() === owner) session.catalog = models;
    };
    await Promise.all([session.loadTasks(batch), session.reloadAssets(() => session.current !== undefined), readCatalog()]);
    await session.warmPlans();
    if (!isWanted()) return;
    if (hasTasks(batch) && !run.isRunning(batch)) session.say('提示词和素材已保留，失败分镜可直接重试。');
    else if (batch.studioTransferId) session.say('分镜及对应资产已就绪。点击运行选择模型并开始批量。');
    else session.say(batch.settings.model ? '上传提示词后，选择切分方式。' : '上传提示词后，切分分镜；点击运行时选择模型。');
  }

  private create(): BatchFloatingPanel {
    const { session, run } = this;
    const save = () => void (session.current && session.saveQuietly());
    window.addEventListener('pagehide', () => {
      run.reviewUse.commitTyped();
      save();
    });
    setInterval(() => this.refresh(), REFRESH_MS);
    setInterval(() => void prepareNextShot(run), NEXT_SHOT_MS);
    return new BatchFloatingPanel({
      onRestore: () => void this.open(),
      onLeave() {
        save();
        session.changed();
      },
    });
  }

  private refresh(): void {
    const { session, run, panel } = this;
    // The video page inside the script workbench gets no event when the workspace hides it, so check for that once a second.
    void run.letGo();
    processFallbacks(run);
    const batch = session.current;
    if (!batch) this.leaveScope();
    if (!batch || !(panel?.open || panel?.minimized || run.isOn(batch))) return;
    try {
      // Take over tasks that another page has made for the shots, and free shots whose tasks will never be sent.
      if (!session.busy) session.newest();
      void session.seekTasks(run.preview.visible(batch));
    } catch (error) {
      session.fail(error);
    }
    const signature = this.signatureOf(batch);
    if (signature !== this.signature) session.changed();
    this.signature = signature;
  }

  /** Shown values that can change without an action in the panel. `refresh` draws the panel again when this text has changed. */
  private signatureOf(batch: BatchRecord): string {
    const taskFor = taskFinder(batch);
    const shots = batch.shots.map(shot => [shot.taskId, taskFor(shot)?.status, taskFor(shot)?.error, isExpired(taskFor(shot))]);
    const attempts = this.session.attempts(batch);
    const { failures, needsFallback } = batchProgress(batch, attempts);
    const tasks = [attempts.tasks.map(({ status }) => status), failures.length, needsFallback, taskList.taskClearInFlight];
    // Another page may have uploaded a document.
    const document = [batch.fileLabel, batch.source.length, batch.dirty];
    return JSON.stringify([shots, tasks, document, this.run.isRunning(batch), this.run.generatorSettings()]);
  }

  /** Stops the work on the batch after the account or the project has changed. */
  private leaveScope(): void {
    this.session.interrupt();
    this.source.recognition?.abort();
    this.run.preparation?.abort();
    this.review.close();
    this.panel?.hide();
  }

  /** `opening` is a panel that is about to be shown. */
  private draw(opening?: BatchFloatingPanel): void {
    const { session, run, source, studio, review, panel } = this;
    const batch = session.current;
    if (!batch || !panel || !(opening || panel.open || panel.minimized)) return;
    const attempts = session.attempts(batch);
    const panelState: PanelState = {
      ...batchProgress(batch, attempts),
      batch,
      busy: session.busy,
      running: run.isRunning(batch),
      delay: run.delay(batch),
      clearing: taskList.taskClearInFlight,
      taskFor: taskFinder(batch),
    };
    const project = window.DaveduProjects?.current()?.name || '当前项目';
    const status = dockStatus(panelState, Boolean(source.recognition));
    panel.dock.title = `${project} · ${status.replace(/ · 点击展开$/, '')} · 点击展开`;
    render(<Dock project={project} status={status} />, panel.dock);
    if (panel.minimized && !opening) return;

    const openLibrary = () => {
      panel.hide();
      showView('assets', { updateHash: true, focus: true });
    };
    render(
      <Panel
        {...{ panelState, project, session, source, run, studio, panel, openLibrary }}
        hasOpenTasks={attempts.areOpen}
        openReview={() => review.open()}
      />,
      panel.dialog,
    );
    review.render();
  }
}
