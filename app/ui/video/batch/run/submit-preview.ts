// No shot is sent unseen: each is shown in the composer for two seconds before the queue may take it. The user's own draft is put
// aside for that time. Any change of the shown shot pauses the run, and is written into the task before the task is sent.
import { onPageEvent } from '../../../../rules/events.ts';
import { Failure, messageOf } from '../../../../rules/failure.ts';
import { onViewChange } from '../../../kit/page/visible.ts';
import { projectEditor } from '../../composer/drafts.ts';
import { cancelPromptAssetScan } from '../../composer/library-references.ts';
import { captureProjectEditorDraft, saveProjectEditorDraft } from '../../composer/project-draft.ts';
import { composer, type ProjectEditorDraft } from '../../composer/state.ts';
import { editor, element } from '../../elements.ts';
import { currentGenerationProjectId } from '../../project.ts';
import { setStatus } from '../../status-line.ts';
import { cloudAccess } from '../../submit/batch/obstacles.ts';
import { followsUnsentShot } from '../../submit/batch/pacing.ts';
import { isUploaded } from '../../submit/batch/references.ts';
import { availableProcessingSlots, capacityWaitMs } from '../../submit/queue.ts';
import { taskIsActive } from '../../tasks/activity.ts';
import { batchIdOf } from '../../tasks/batch-references.ts';
import type { VideoTaskRecord } from '../../tasks/record.ts';
import { isOnScreen } from '../on-screen.ts';
import { AreaUse, HeldFocus } from './composer-use.ts';
import {
  type ComposerValue,
  composerFingerprint,
  composerPanel,
  HeldComposer,
  readComposer,
  removeReferenceRows,
  scrollToNote,
  showReferenceRows,
  showShot,
  showShotOptions,
  signatureOf,
} from './composer-content.ts';

interface PreviewHost {
  eligible(task: VideoTaskRecord): boolean;
  /** Stops the run that the task belongs to. */
  pause(task: VideoTaskRecord): void;
  submitTick(): void;
  /** Writes an edit into the task. Throws if the edited task can't be sent. */
  commit(task: VideoTaskRecord, value: ComposerValue): void;
  resume(task: VideoTaskRecord): void;
}

interface ShownShot {
  task: VideoTaskRecord;
  focus: HeldFocus;
  draft: ProjectEditorDraft;
  held: HeldComposer;
  note: HTMLElement;
  /** When the two seconds began; 0 while they aren't counted. */
  started: number;
  /** The number of the latest countdown. An older one that is still pending does nothing. */
  turn: number;
  paused: boolean;
  /** The signature of the value that the task holds. */
  signature: string;
  /** The composer's fingerprint when the shot was shown, or after the last edit was written into the task. */
  fingerprint: string;
  /** During a pause: the composer's fingerprint at the last tick, and for how many ticks it hasn't changed. */
  seen: string;
  rested: number;
}

const DISPLAY_MS = 2_000;
const TICK_MS = 100;
const REST_TICKS = 5;
const TEXT_FIELDS = '#editor, #fixedPromptInput';
const EDITABLE_AREAS = `${TEXT_FIELDS}, #imageList, #referenceMediaList, #uploadBtn, #uploadAudioBtn, #uploadVideoBtn, #studioUploadPrompt, #clearAllBtn`;

const isQueued = (task: VideoTaskRecord) => task.status === 'queued' && taskIsActive(task);
const seconds = (ms: number) => Math.ceil(ms / 1000);
const interrupted = <T extends { status?: string }>(item: T): T =>
  item.status === 'uploading' ? { ...item, status: 'failed', error: '上传已中断，请重试或移除' } : item;

export class BatchSubmitPreview {
  private current: ShownShot | undefined;
  /** Edits that couldn't be written into their task yet, for example during an upload. By the task's local id. */
  private readonly pendingEdits = new Map<string, ComposerValue>();
  private timer: ReturnType<typeof setInterval> | undefined;
  private readonly use = new AreaUse(composerPanel);

  constructor(private readonly host: PreviewHost) {
    onViewChange(shown => shown || this.clear());
    window.addEventListener('pagehide', () => this.clear());
    onPageEvent(window, 'rozudovu:models-updated', () => {
      this.current?.held.takeModelList();
      if (this.current) showShotOptions(this.current.task.options);
    });
    // Listen in the capture phase, so that these handlers run before the page's own.
    const watch = (type: string, selector: string, act: (event: Event, shown: ShownShot) => void) =>
      document.addEventListener(
        type,
        event => this.current && event.target instanceof Element && event.target.closest(selector) && act(event, this.current),
        true,
      );
    watch('pointerdown', EDITABLE_AREAS, () => this.interact());
    watch('beforeinput', TEXT_FIELDS, () => this.interact());
    watch('input', TEXT_FIELDS, () => this.interact());
    watch('drop', '.composer', () => this.interact());
    watch('keydown', 'body', (event, { focus }) => {
      // Move the focus before the key types anything, so that its text goes into the user's own draft.
      if (focus.isMissedBy(event as KeyboardEvent)) this.giveWay();
    });
    watch('click', '#generateBtn', (event, { task }) => {
      event.stopImmediatePropagation();
      host.resume(task);
    });
  }

  /** The user's own choices, while a shot is shown in their place. */
  get held(): { draft: ProjectEditorDraft; resolution: string } | undefined {
    return this.current && { draft: this.current.draft, resolution: this.current.held.resolution };
  }

  visible({ projectId }: { projectId: string }): boolean {
    return projectId === currentGenerationProjectId() && isOnScreen(composerPanel());
  }

  /** True while the user is writing in the composer. Shots then wait. */
  get isInUse(): boolean {
    return !this.current && this.use.isActive;
  }

  shows(task: VideoTaskRecord): boolean {
    return this.current?.task === task;
  }

  /** Whether the task has been shown for long enough. The first call shows it; if it can't be shown now, the queue asks again. */
  ready(task: VideoTaskRecord): boolean {
    if (!this.visible(task)) return false;
    let shown = this.current;
    if (shown?.task !== task) {
      if (this.use.isActive || (shown && isQueued(shown.task) && this.host.eligible(shown.task))) return false;
      try {
        shown = this.show(task);
      } catch (error) {
        setStatus(messageOf(error));
        return false;
      }
    }
    if (shown.paused && !this.unpause(shown)) return false;
    if (composerFingerprint() !== shown.fingerprint) this.interact();
    return shown.started > 0 && performance.now() - shown.started >= DISPLAY_MS;
  }

  private unpause(shown: ShownShot): boolean {
    try {
      this.flush();
    } catch (error) {
      this.interact();
      this.tell(shown, messageOf(error), 'fail');
      return false;
    }
    shown.paused = false;
    this.countdown(shown);
    return true;
  }

  private show(task: VideoTaskRecord): ShownShot {
    this.clear();
    // Take the focus away first: an input method then puts its unfinished text into the draft.
    const focus = new HeldFocus();
    const draft = captureProjectEditorDraft();
    saveProjectEditorDraft();
    // Until the stored draft has been read, no shot may be shown: the draft would be joined to the shot.
    if (!draft || !projectEditor.projectEditorDrafts.has(draft.key)) {
      focus.restore();
      throw new Failure('当前项目草稿尚未就绪');
    }
    const held = new HeldComposer();
    clearTimeout(projectEditor.projectEditorSaveTimer ?? undefined);
    cancelPromptAssetScan();
    composer.set({ batchComposerDraft: { scope: { owner: draft.owner, projectId: draft.projectId }, draft } });

    const note = Object.assign(document.createElement('p'), { id: 'batchShotNote', className: 'notice number', role: 'status' });
    element('studioPromptLabel')?.parentElement?.before(note);
    const edit = this.pendingEdits.get(task.localId);
    const { prompt, fixedPrompt = '', images, media } = edit ?? task;
    showShot({ prompt, fixedPrompt, images: images.map(interrupted), media: media.map(interrupted) }, task.options);
    editor()?.setAttribute('data-batch-task', task.localId);

    const signature = edit ? '' : signatureOf(readComposer());
    const shown = {
      task,
      focus,
      draft,
      held,
      note,
      started: 0,
      turn: 0,
      paused: false,
      signature,
      fingerprint: composerFingerprint(),
      seen: '',
      rested: 0,
    };
    this.current = shown;
    this.timer = setInterval(() => this.tick(), TICK_MS);
    if (edit) this.pause(batchIdOf(task));
    else this.countdown(shown);
    scrollToNote(note);
    return shown;
  }

  private tell({ note }: ShownShot, text: string, kind: 'running' | 'paused' | 'fail'): void {
    if (note.textContent !== text) note.textContent = text;
    note.dataset.state = kind;
    note.classList.toggle('fail', kind === 'fail');
  }

  private tellProgress(shown: ShownShot, text: string): void {
    this.tell(shown, `第 ${shown.task.automationReferences?.shotIndex ?? 1} 镜 · ${text}`, 'running');
  }

  /** The two seconds count from the first frame on which the shot is on the screen. */
  private countdown(shown: ShownShot): void {
    shown.started = 0;
    const turn = ++shown.turn;
    this.tellProgress(shown, '即将开始两秒展示');
    const begin = () => {
      if (this.current !== shown || shown.turn !== turn || shown.paused) return;
      if (!this.visible(shown.task)) return this.clear();
      shown.started = performance.now();
      editor()?.setAttribute('data-batch-shown-at', String(Date.now()));
      this.tick();
    };
    requestAnimationFrame(() => requestAnimationFrame(begin));
  }

  private isComposerOf({ draft }: ShownShot): boolean {
    return (
      projectEditor.projectEditorScope?.owner === draft.owner && projectEditor.projectEditorScope.projectId === draft.projectId
    );
  }

  private tick(): void {
    const shown = this.current;
    if (!shown) return;
    const { task } = shown;
    // While the cloud can't be reached or is busy, the user gets the composer back.
    const isStuck = !shown.paused && cloudAccess.obstacle !== '';
    if (isStuck || !isQueued(task) || !this.visible(task) || !this.isComposerOf(shown)) {
      this.clear();
      return;
    }
    if (!shown.paused && composerFingerprint() !== shown.fingerprint) this.interact();
    if (!shown.paused && !this.host.eligible(task)) this.pause(batchIdOf(task));
    if (shown.paused) {
      showReferenceRows();
      this.saveWhenIdle(shown);
    }
    if (!shown.started) return;

    const left = DISPLAY_MS - (performance.now() - shown.started);
    const backOff = capacityWaitMs();
    if (left > 0) this.tellProgress(shown, `${seconds(left)} 秒后提交，直接编辑可暂停`);
    else if (backOff > 0) this.tellProgress(shown, `接口繁忙，${seconds(backOff)} 秒后自动重试`);
    else if (!availableProcessingSlots() || followsUnsentShot(task))
      this.tellProgress(shown, '前序分镜正在处理素材，完成后自动提交');
    else this.tellProgress(shown, '正在发起提交…');
    if (left <= 0) this.host.submitTick();
  }

  /** Pauses the shown shot if it belongs to this batch. Its two seconds start again when the run continues. */
  pause(batchId: string): void {
    const shown = this.current;
    if (!shown || batchIdOf(shown.task) !== batchId) return;
    shown.paused = true;
    shown.started = 0;
    this.tell(shown, '已暂停 · 直接修改素材或提示词，点“开始生成”继续本批', 'paused');
  }

  /** Gives the composer back after the batch was replaced. Otherwise its button would order the old shot that it still shows. */
  leave(batchId: string): void {
    const task = this.current?.task;
    if (task && batchIdOf(task) === batchId && !this.host.eligible(task)) this.clear();
  }

  private interact(): void {
    const task = this.current?.task;
    if (!task || !isQueued(task)) return;
    this.pause(batchIdOf(task));
    this.host.pause(task);
  }

  /** Writes the user's edit of the shown shot into its task. */
  flush(): void {
    const shown = this.current;
    if (!shown || !this.isComposerOf(shown)) return;
    const value = readComposer();
    if ([...value.images, ...value.media].some(item => item.status !== 'ok')) {
      throw new Failure('请等待当前素材上传完成，失败素材可重试或移除');
    }
    const signature = signatureOf(value);
    if (signature !== shown.signature) this.host.commit(shown.task, value);
    showReferenceRows();
    Object.assign(shown, { signature, fingerprint: composerFingerprint() });
    this.pendingEdits.delete(shown.task.localId);
  }

  /** Stores an edit as soon as the user stops typing for a moment: when the program is closed, there is no time left for that. */
  private saveWhenIdle(shown: ShownShot): void {
    const seen = composerFingerprint();
    Object.assign(shown, { seen, rested: seen === shown.seen ? shown.rested + 1 : 0 });
    if (shown.rested !== REST_TICKS || seen === shown.fingerprint) return;
    try {
      this.flush();
    } catch {
      // The user is told what is wrong when they resume the run.
      this.saveSendable(shown);
    }
  }

  /** Stores an edit without the references that aren't uploaded. If the program is closed now, at least the new text is kept. */
  private saveSendable(shown: ShownShot): void {
    const value = readComposer();
    const [images, media] = [value.images.filter(isUploaded), value.media.filter(isUploaded)];
    try {
      this.host.commit(shown.task, { ...value, images, media });
      // The task no longer holds the value that it had when it was shown.
      shown.signature = '';
    } catch {
      // The task keeps what it had.
    }
  }

  /** Says in the composer why the shown shot can't be sent. */
  refuse(error: unknown): void {
    if (this.current) this.tell(this.current, messageOf(error), 'fail');
  }

  /** Called when the next input is meant for the user's own draft, not for the shot that is shown in its place. */
  giveWay(): void {
    this.use.touch();
    this.clear();
  }

  /** Takes the shot out of the composer and puts the user's own content back. */
  clear(): void {
    const shown = this.current;
    if (!shown) return;
    const isOwn = this.isComposerOf(shown);
    if (isOwn && isQueued(shown.task)) this.keepEdit(shown);
    this.current = undefined;
    clearInterval(this.timer);
    shown.note.remove();
    removeReferenceRows();
    for (const mark of ['data-batch-task', 'data-batch-shown-at']) editor()?.removeAttribute(mark);
    composer.set({ batchComposerDraft: null });
    shown.held.restoreOptions();
    if (!isOwn) return;
    shown.held.restoreContent();
    shown.focus.restore();
  }

  private keepEdit(shown: ShownShot): void {
    const { task, signature } = shown;
    const value = readComposer();
    if (signatureOf(value) === signature) return;
    this.pendingEdits.set(task.localId, value);
    this.host.pause(task);
    try {
      this.flush();
    } catch {
      // The edit stays in `pendingEdits` until the shot is shown again.
      this.saveSendable(shown);
    }
  }
}
