// What the draft keeps beside the work in hand: unanswered requests, backups, restore points and earlier texts.
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { FileButton } from '../../kit/design/file-button.tsx';
import { Button } from '../../kit/design/button.tsx';
import { DialogClose } from '../../kit/design/dialog.tsx';
import { Field } from '../../kit/design/field.tsx';
import type { NovelScriptDraft } from '../core/types.ts';
import { historyEntries } from '../draft/draft.ts';
import { typeName } from './episode-tools.ts';
import { type LegacyJob, legacyJobs, recoverLegacy } from './legacy-requests.ts';
import type { PageParts } from './parts.ts';
import { ShownDialog } from './shown-dialog.tsx';

interface Props {
  parts: PageParts;
  draft: NovelScriptDraft;
}

export function PendingRequests({ parts: { page, studio }, draft }: Props): VNode {
  const [open, setOpen] = useState(false);
  const jobs = legacyJobs(draft);
  const close = () => setOpen(false);
  const show = () => page.attempt(() => setOpen(Boolean(page.guard()) && !page.busy));
  const query = (job: LegacyJob) => {
    // These report in the studio's own activity box, which the dialog would cover.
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
        <ShownDialog id="novelSettingsDialog" label="待确认请求" class="pending-requests" onDismiss={close}>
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

export function StatusLine({ page, id }: { page: PageParts['page']; id?: string }): VNode {
  const { text, error } = page.statusLine;
  return (
    <p id={id} class={error ? 'hint page-status is-error' : 'hint page-status'} role="status" title={text}>
      {text}
    </p>
  );
}

/** The page doesn't offer these to its users; support reaches them by their ids. */
export function HiddenRecords({ parts: { page, models, studio, wholeDraft }, draft }: Props): VNode {
  const locked = page.locked();
  const history = historyEntries(draft);
  return (
    <div hidden>
      <Field label="作品名称">
        <input
          id="novelName"
          class="input"
          maxLength={80}
          value={draft.name}
          disabled={locked || studio.hasWork()}
          onInput={event => typeName(page, event.currentTarget.value)}
        />
      </Field>
      <section id="novelBackups">
        <h3>草稿备份与恢复</h3>
        <p class="hint">仅在原账号、原项目恢复。恢复前保留当前版本，不会自动生成。</p>
        <FileButton
          id="novelRestore"
          accept=".md,.json"
          disabled={locked || models.loading() || studio.hasWork()}
          onFiles={wholeDraft.restoreFile}
        >
          导入完整草稿
        </FileButton>
        {page.doc?.restorePoints.map(point => (
          <p key={point.key} class="row">
            恢复前版本 · {point.name} · {new Date(point.at).toLocaleString()}
            <Button disabled={locked || studio.hasWork()} onClick={() => wholeDraft.restorePoint(point)}>
              恢复此版本
            </Button>
            <Button disabled={locked} onClick={() => wholeDraft.downloadPoint(point)}>
              下载
            </Button>
          </p>
        ))}
      </section>
      <section id="novelHistory">
        <h3>本机历史稿</h3>
        {history.map(({ name, text }, index) => (
          <Button key={index} disabled={locked} onClick={() => page.download(name, text)}>
            {name} · 下载
          </Button>
        ))}
        {!history.length && <p class="hint">暂无历史稿，完整草稿可随时导出。</p>}
      </section>
    </div>
  );
}
