// The shot review: a dialog in which the user can change the shots that have no task yet.
import { messageOf } from '../../../../rules/failure.ts';
import { setOwn } from '../../../../rules/records.ts';
import { type OpenDialog, openDialog } from '../../../kit/design/dialog.tsx';
import type { PageAsset } from '../../assets/state.ts';
import type { ShotPlan } from '../../planning/shot-plan.ts';
import { type BatchShot, editShot } from '../records/batch.ts';
import type { BatchRun } from '../run/run.ts';
import { start } from '../run/start.ts';
import type { BatchSession } from '../session.ts';
import { PAGE_SIZE, ReviewView } from './view.tsx';

interface MatchFeedback {
  text: string;
  isError: boolean;
}

const MEDIA_UNITS = { image: '张图片', audio: '个音色', video: '段视频' };

const boundIds = (plan: ShotPlan) => String(plan.bindings.map(({ assetId }) => assetId).sort());

function matchReport(before: ShotPlan, plan: ShotPlan): string {
  const counts = Object.entries(MEDIA_UNITS).flatMap(([type, unit]) => {
    const count = plan.bindings.filter(binding => binding.type === type).length;
    return count ? [`${count}${unit}`] : [];
  });
  const same = boundIds(before) === boundIds(plan) ? '，匹配结果与原来相同' : '';
  const result = counts.length ? `已匹配${counts.join('、')}${same}` : '未找到明确引用，请检查提示词中的素材名称或手动勾选';
  return `已恢复自动匹配：${result}。${plan.issues.length ? '请同时查看本镜上方的素材提醒。' : ''}`;
}

export class ShotReview {
  /** Counted from 1. */
  page = 1;
  /** The shots whose details are open, by id. */
  readonly opened = new Set<string>();
  /** The messages about matching, by plan. A change of the shot, the voices or the library makes a new plan without a message. */
  readonly feedback = new WeakMap<ShotPlan, MatchFeedback>();
  private dialog: OpenDialog | undefined;
  private shots: readonly BatchShot[] | undefined;
  private isPressed = false;

  constructor(
    readonly session: BatchSession,
    private readonly run: BatchRun,
  ) {}

  /** Opens the review. If a shot is given, scrolls to it and shows its details. */
  open(shot?: BatchShot): void {
    if (!this.dialog?.open)
      this.dialog = openDialog({
        id: 'batchReviewDialog',
        class: 'batch-review',
        label: '检查分镜',
        unsaved: false,
        body: this.view(),
      });
    const place = shot && this.shots ? this.shots.indexOf(shot) : -1;
    if (!shot || place < 0) return;
    this.page = Math.floor(place / PAGE_SIZE) + 1;
    this.toggle(shot, true);
    document.querySelector(`#batchReviewDialog [data-shot="${place + 1}"]`)?.scrollIntoView({ block: 'start' });
  }

  close(): void {
    this.dialog?.close();
  }

  render(): void {
    if (this.dialog?.open && !this.isPressed) this.dialog.update(this.view());
  }

  private view() {
    const batch = this.session.current;
    if (batch?.shots !== this.shots) this.page = 1;
    this.shots = batch?.shots;
    return batch && <ReviewView review={this} batch={batch} />;
  }

  /**
   * Stops redrawing while the mouse is pressed. The press first commits the text area that was being edited, and a redraw then
   * could move the pressed button away before its click.
   */
  readonly holdStill = (press: PointerEvent): void => {
    if (press.button !== 0) return;
    this.isPressed = true;
    const pressed = new AbortController();
    const release = () => {
      pressed.abort();
      setTimeout(() => {
        this.isPressed = false;
        this.render();
      });
    };
    for (const type of ['pointerup', 'pointercancel', 'blur']) window.addEventListener(type, release, pressed);
  };

  turnTo(page: number): void {
    this.page = page;
    this.render();
  }

  toggle(shot: BatchShot, open: boolean): void {
    if (open) this.opened.add(shot.id);
    else this.opened.delete(shot.id);
    this.render();
  }

  // ---- Changes

  private change(shot: BatchShot, change: Partial<BatchShot>): void {
    if (shot.taskId) return;
    this.session.edit(() => {
      editShot(shot, change);
      this.session.plans.of(shot);
    });
  }

  setText(shot: BatchShot, text: string): void {
    this.change(shot, { text });
  }

  /** The first change turns what was matched automatically into the user's own choice. */
  setBound(shot: BatchShot, asset: PageAsset, isBound: boolean): void {
    const others = this.session.plans.of(shot).assets.filter(({ id }) => id !== asset.id);
    this.change(shot, { selection: (isBound ? [...others, asset] : others).map(({ id, name }) => ({ assetId: id, name })) });
  }

  restoreShotMatching(shot: BatchShot): void {
    const { session } = this;
    if (session.busy || shot.taskId) return;
    const { selection } = shot;
    const before = session.plans.of(shot);
    delete shot.selection;
    try {
      session.save();
      const plan = session.plans.of(shot);
      this.feedback.set(plan, { text: matchReport(before, plan), isError: false });
    } catch (error) {
      shot.selection = selection;
      const text = `恢复自动匹配未保存，已保留原选择：${messageOf(error, '本地保存失败，请稍后重试')}`;
      this.feedback.set(session.plans.of(shot), { text, isError: true });
    }
    session.changed();
  }

  setVoiceRole(voice: PageAsset, role: string): void {
    this.session.edit(batch => {
      setOwn(batch.voiceRoles, voice.id, role.trim());
      this.session.updateLibrary();
    });
  }

  rematch(): Promise<void> {
    const { session } = this;
    return session.act(async (_batch, isWanted) => {
      await session.reloadAssets(isWanted);
      await session.warmPlans();
      if (isWanted()) session.say('已重新读取项目素材并匹配未提交分镜。');
    });
  }

  retry(shot: BatchShot): void {
    const batch = this.session.current;
    this.session.changed();
    if (this.session.busy || !batch || !this.session.attempts(batch).canRetry(shot)) return;
    this.close();
    void start(this.run, { retryOnly: true, shotId: shot.id });
  }
}
