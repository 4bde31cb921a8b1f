// The page's status line, the dialog with the draft's unanswered requests, and the hidden field with the work's name.
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { Button } from '../../kit/design/button.tsx';
import { DialogClose } from '../../kit/design/dialog.tsx';
import type { NovelScriptDraft } from '../core/types.ts';
import { enterName } from './episode-tools.ts';
import { type LegacyJob, legacyJobs, recoverLegacy } from './legacy-requests.ts';
import type { PageParts } from './parts.ts';
import { ShownDialog } from './shown-dialog.tsx';

interface Props {
  parts: PageParts;
  draft: NovelScriptDraft;
}

/**
 * The list of jobs is worked out from the draft again at each redraw and isn't kept in state, so a
 * request that is settled drops out by itself. `open` is the only state here. When the last job
 * goes while the dialog is shown, the button and the section hide, but the dialog stays until the
 * user closes it.
 */
export function PendingRequests({ parts: { page, studio }, draft }: Props): VNode {
  const [open, setOpen] = useState(false);
  const jobs = legacyJobs(draft);
  const close = () => setOpen(false);
  // `guard()` must return something and the page must not be busy. Otherwise the setter gets false
  // and the dialog stays shut.
  const show = () => page.attempt(() => setOpen(Boolean(page.guard()) && !page.busy));
  // A job without an `episode` leaves the dialog open, with the status line inside it still in
  // view.
  const query = (job: LegacyJob) => {
    // These requests report in the studio's activity box, which the dialog would cover.
    if ('episode' in job) close();
    void recoverLegacy(page, studio, job);
  };
  return (
    <>
      <Button
        id="novelSettings"
        kind="quiet"
        class="end"
        aria-haspopup="dialog"
        hidden={!jobs.length}
        disabled={page.locked()}
        onClick={show}
      >
        待确认请求
      </Button>
      {open && (
        <ShownDialog id="novelSettingsDialog" label="待确认请求" class="records" onDismiss={close}>
          <h2>待确认请求</h2>
          <p class="hint">查询尚未确认的原请求。</p>
          <DialogClose onPress={close} />
          <section hidden={!jobs.length}>
            <h3>历史待确认请求</h3>
            <p class="hint">仅查询已有请求，不重新提交或继续生成。</p>
            {jobs.map((job, index) => (
              <Button key={index} disabled={page.locked()} onClick={() => query(job)}>
                <span class="one-line">查询 {job.name}</span>
              </Button>
            ))}
          </section>
          <StatusLine page={page} />
          <div class="actions">
            <Button kind="primary" onClick={close}>
              完成
            </Button>
          </div>
        </ShownDialog>
      )}
    </>
  );
}

/**
 * The dialog draws this line without an `id`, so it can't clash with another status line on the
 * page that has one. The `title` repeats the text, so a line that is cut short can be read by
 * pointing at it.
 */
export function StatusLine({ page, id }: { page: PageParts['page']; id?: string }): VNode {
  const { text, error } = page.statusLine;
  return (
    <p id={id} class={error ? 'hint page-status is-error' : 'hint page-status'} role="status" title={text}>
      {text}
    </p>
  );
}

/** Hidden from users. Support can find the field by its id. */
export function WorkName({ parts: { page, studio }, draft }: Props): VNode {
  // Each input goes through `enterName`, and the field then shows what the draft holds.
  // `maxLength` limits typing only, not a value that is set from the draft.
  return (
    <label hidden>
      作品名称
      <input
        id="novelName"
        maxLength={80}
        value={draft.name}
        disabled={page.locked() || studio.hasWork()}
        onInput={event => enterName(page, event.currentTarget.value)}
      />
    </label>
  );
}
