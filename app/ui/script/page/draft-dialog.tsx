// "草稿管理": saves the whole draft as a file, and restores it from a file or from a version kept on this computer.
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { Button } from '../../kit/design/button.tsx';
import { DialogClose } from '../../kit/design/dialog.tsx';
import { FileButton } from '../../kit/design/file-button.tsx';
import type { NovelScriptDraft } from '../core/types.ts';
import { historyEntries } from '../draft/draft.ts';
import type { PageParts } from './parts.ts';
import { StatusLine } from './records-view.tsx';
import { ShownDialog } from './shown-dialog.tsx';

/**
 * The draft is passed next to the parts, so the components below have one for certain and needn't
 * handle a page without a draft.
 */
interface Props {
  parts: PageParts;
  draft: NovelScriptDraft;
}

/**
 * Restoring a version is blocked by a locked page and also by work in the studio, because it
 * replaces the draft. Downloading only reads, so it needs just the unlocked page.
 */
function RestorePoints({ parts: { page, studio, wholeDraft } }: { parts: PageParts }): VNode {
  const locked = page.locked();
  // Before a document is loaded the list is empty, and the hint that explains when versions are
  // kept is shown in its place.
  const points = page.doc?.restorePoints ?? [];
  return (
    <section id="novelBackups">
      <h3>恢复列表</h3>
      {points.map(point => (
        <div key={point.key} class="row">
          <span class="one-line" title={point.name}>
            恢复前版本 · {point.name}
          </span>
          <span class="at number"> · {new Date(point.at).toLocaleString()}</span>
          <Button size="s" disabled={locked || studio.hasWork()} onClick={() => wholeDraft.restorePoint(point)}>
            恢复此版本
          </Button>
          <Button kind="quiet" size="s" disabled={locked} onClick={() => wholeDraft.downloadPoint(point)}>
            下载
          </Button>
        </div>
      ))}
      {!points.length && (
        <p class="hint">恢复草稿、重新切分已有描述的分镜，或在有待确认请求时清空项目，会先在这里保留当前版本。</p>
      )}
    </section>
  );
}

/**
 * Older texts are offered only as downloads; nothing here writes to the draft. The index is enough
 * as a key, since the rows keep no state.
 */
function History({ parts: { page }, draft }: Props): VNode {
  const history = historyEntries(draft);
  return (
    <section id="novelHistory">
      <h3>本机历史稿</h3>
      {history.map(({ name, text }, index) => (
        <Button key={index} kind="quiet" size="s" disabled={page.locked()} onClick={() => page.download(name, text)}>
          <span class="one-line">{name} · 下载</span>
        </Button>
      ))}
      {!history.length && <p class="hint">暂无历史稿，完整草稿可随时导出。</p>}
    </section>
  );
}

/**
 * The dialog is shown only while the remembered draft is the same object as the current one. Edits
 * inside the draft therefore leave it open, while a replaced draft makes it disappear without a
 * call of close(). The remembered value then stays behind unused until the next press of the
 * button overwrites it.
 */
export function DraftDialog({ parts, draft }: Props): VNode {
  const { page, models, studio, wholeDraft } = parts;
  /** The draft that the dialog was opened for, and what the status line said then. A restored draft closes the dialog. */
  const [opened, setOpened] = useState<{ draft: NovelScriptDraft; status: object }>();
  const close = () => setOpened(undefined);
  // The status line is compared by identity too: a message from before the opening is left out,
  // and only one set since then appears in the dialog. Exporting waits just for a busy page, while
  // importing also waits for the page's lock, the loading of the models and work in the studio,
  // because it replaces the draft.
  return (
    <>
      <Button
        id="novelDrafts"
        kind="quiet"
        size="s"
        aria-haspopup="dialog"
        onClick={() => setOpened({ draft, status: page.statusLine })}
      >
        草稿管理
      </Button>
      {opened?.draft === draft && (
        <ShownDialog id="novelDraftsDialog" label="草稿管理" class="records drafts" busy={() => page.busy} onDismiss={close}>
          <h2>草稿管理</h2>
          <p class="hint">仅在原账号、原项目恢复。恢复前保留当前版本，不会自动生成。</p>
          <DialogClose disabled={page.busy} onPress={close} />
          <div class="pair">
            <Button id="novelExport" icon="download" disabled={page.busy} onClick={wholeDraft.exportBackup}>
              导出完整草稿
            </Button>
            <FileButton
              id="novelRestore"
              icon="upload"
              accept=".md,.json"
              disabled={page.locked() || models.loading() || studio.hasWork()}
              onFiles={wholeDraft.restoreFile}
            >
              导入完整草稿
            </FileButton>
          </div>
          {page.statusLine !== opened.status && <StatusLine page={page} />}
          <RestorePoints parts={parts} />
          <History parts={parts} draft={draft} />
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
