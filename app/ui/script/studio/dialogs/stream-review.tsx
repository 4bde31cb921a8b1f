// Shows the shots that arrived before an answer broke off. They are used only if the user confirms them here.
import type { VNode } from 'preact';
import { Failure, messageOf } from '../../../../rules/failure.ts';
import { Button } from '../../../kit/design/button.tsx';
import { DialogClose, type OpenDialog, openDialog } from '../../../kit/design/dialog.tsx';
import { studioStale } from '../../core/batches.ts';
import { SHOT_FIELDS } from '../../core/shot-fields.ts';
import { validateStreamShotRecovery } from '../../core/stream-shots.ts';
import type { ShotSlice, StreamReason } from '../../core/types.ts';
import { type JobPlace, saveReviewedJob } from '../runner/jobs.ts';
import type { StudioSession } from '../session.ts';
import './dialogs.css';

/**
 * An interruption reason without an entry here falls back to the general 响应中断 in the dialog's
 * header.
 */
const REASONS: Partial<Record<StreamReason, string>> = {
  missing_finish: '没有收到生成结束标记',
  incomplete_event: '最后一段数据未接收完整',
  transport_error: '连接在接收内容时中断',
  invalid_utf8: '后续数据的文本编码无效',
};

function shotText({ title, text, prompt, fields }: ShotSlice, index: number): string {
  // Only undefined leaves a field out: an empty string still gives a line with its label, so the
  // user sees that the field arrived empty.
  const fieldLines = SHOT_FIELDS.filter(({ key }) => fields?.[key] !== undefined).map(
    ({ key, label }) => `${label}：${fields?.[key]}`,
  );
  return [`第 ${index + 1} 镜 · ${title}`, `原文：${text}`, prompt, ...fieldLines].join('\n');
}

export function createStudioStreamRecovery(session: StudioSession): {
  open(place: JobPlace): void;
  busy(): boolean;
  close(): void;
} {
  const { host } = session;
  let dialog: OpenDialog | undefined;
  let saving = false;

  function open(place: JobPlace): void {
    // While the dialog is open, another call changes nothing. Otherwise the shots on screen and
    // the place that gets saved could come from different calls.
    if (dialog?.open) return;
    host.guard();
    const { draft, episode, batch, job } = place;
    // The owner and the recovery object are kept from the moment of opening. `apply` compares them
    // with the current ones, so the user can only confirm what this dialog has shown.
    const owner = host.owner();
    const shown = job.streamRecovery;
    // The shots and both counts on screen come from the validated result. If the validation
    // throws, no dialog opens.
    const { reason, shots, coveredCharacters, totalCharacters } = validateStreamShotRecovery(shown, job.text);
    const guidance =
      coveredCharacters === totalCharacters
        ? '原文已全部覆盖，请核对镜头设计。确认仅保存当前草稿，不会重新调用模型。'
        : '请核对镜头设计。确认仅保存这些完整镜头；剩余原文需要另行点击继续，不会自动生成。';
    let failure = '';

    async function apply(): Promise<void> {
      host.guard();
      // These comparisons are by identity. A batch, job or recovery object that was replaced while
      // the user was reading fails here, even if the new one has equal content.
      const sameJob = episode.shotBatch === batch && batch.jobs.includes(job) && job.streamRecovery === shown;
      if (
        session.locked() ||
        host.owner() !== owner ||
        !session.holds(draft, episode) ||
        !sameJob ||
        studioStale(batch, episode, draft)
      ) {
        throw new Failure('剧本或制作设置已变化，已保留草稿，请恢复原设置后核对');
      }
      // `batch.complete` is read only after this save, so the message below tells whether source
      // text is still left to split.
      await saveReviewedJob(host, place);
      host.guard();
      session.message(
        batch.complete
          ? '已确认并保存中断前收到的分镜；原请求仍保留中断记录，本次未重新生成。'
          : '已保存核对过的完整镜头，请点击“继续剩余原文拆镜”处理剩余部分；本次确认未重新生成。',
      );
    }

    // Runs `apply` with the buttons blocked. Success finishes the dialog. A failure is caught and
    // shown in the footer in place of the guidance, and the dialog stays open so that the user can
    // try again.
    async function confirm(): Promise<void> {
      saving = true;
      dialog?.update(body());
      try {
        await apply();
        dialog?.finish();
      } catch (error) {
        failure = messageOf(error);
      }
      saving = false;
      // The flag is cleared first, so that this redraw enables the buttons again. A dialog that is
      // no longer open isn't redrawn.
      if (dialog?.open) dialog.update(body());
    }

    // Builds the whole content anew from `saving` and `failure`. A change to either shows only
    // after the next `update`.
    function body(): VNode {
      const kept = `已保留 ${shots.length} 镜，覆盖本批原文 ${coveredCharacters} / ${totalCharacters} 字`;
      const close = () => dialog?.close();
      return (
        <>
          <header>
            <h2>核对已接收分镜</h2>
            <p class="hint">{`${REASONS[reason] ?? '响应中断'}。${kept}。原编号：${job.failedRequest?.requestId}`}</p>
            <DialogClose label="关闭分镜核对" disabled={saving} onPress={close} />
          </header>
          <div class="content">
            <textarea class="input" rows={16} readOnly aria-label="已接收分镜" value={shots.map(shotText).join('\n\n')} />
          </div>
          <footer>
            <p class={failure ? 'hint is-error' : 'hint'} role="status">
              {failure || guidance}
            </p>
            <Button disabled={saving} onClick={close}>
              暂不使用
            </Button>
            <Button id="studioStreamRecoveryApply" kind="primary" busy={saving} onClick={confirm}>
              {`确认使用这 ${shots.length} 镜`}
            </Button>
          </footer>
        </>
      );
    }

    dialog = openDialog({
      id: 'studioStreamRecovery',
      class: 'wide studio-dialog',
      label: '核对已接收分镜',
      unsaved: false,
      body: body(),
      // Passed as a function, because `saving` changes after the dialog has been opened.
      busy: () => saving,
    });
    // Focusing scrolls to the caret, so move it to the first shot.
    const received = dialog.element.querySelector('textarea');
    received?.setSelectionRange(0, 0);
    received?.focus();
    received?.scrollTo(0, 0);
  }

  return { open, busy: () => saving, close: () => dialog?.finish() };
}
