/*
 * Draws the whole page from the parts and the state of `ScriptPage`; it keeps no state of its own.
 * Until the draft is ready, and again once the page is dead, a panel replaces the workbench. With
 * a draft, the workbench stands above a footer that shows the status and how saving went.
 */
import './page.css';
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { Blank } from '../../kit/design/marks.tsx';
import { WorkbenchView } from '../workbench/workbench-view.tsx';
import type { NovelScriptDraft } from '../core/types.ts';
import { DraftDialog } from './draft-dialog.tsx';
import { SAVE_FAILED, SAVING, type ScriptPage } from './page.ts';
import type { PageParts } from './parts.ts';
import { StatusLine, WorkName } from './records-view.tsx';

const HEADING = '剧本工作台';

/**
 * The backup button appears only when saving has stopped, since exporting is then the way to keep
 * the text. The save indicator has no icon while a save runs, a tick after success and a warning
 * after failure.
 */
function Foot({ parts, draft }: { parts: PageParts; draft: NovelScriptDraft }): VNode {
  const { page, studio, wholeDraft } = parts;
  const { saveIndicator } = page;
  const { step } = studio.view;
  const failed = saveIndicator === SAVE_FAILED;
  // Most steps show the status in an activity box, where the next progress text replaces it. If saving has stopped, the status
  // must stay visible, so it is shown here too.
  const tells = page.stopped() || step === 'style' || (step === 'batch' && page.statusLine.error);
  return (
    <footer class="foot">
      {tells ? <StatusLine page={page} /> : <p class="one-line">手动切分镜不调用 AI · AI 制作分镜可能产生接口费用</p>}
      <Button id="novelBackup" size="s" hidden={!page.stopped()} disabled={page.busy} onClick={wholeDraft.exportBackup}>
        导出完整草稿
      </Button>
      <DraftDialog parts={parts} draft={draft} />
      <p id="novelSaved" class={failed ? 'saved is-error' : 'saved'} role="status">
        {saveIndicator && saveIndicator !== SAVING && <Icon name={failed ? 'triangle-alert' : 'check'} />}
        {saveIndicator}
      </p>
    </footer>
  );
}

function LoadPanel({ page }: { page: ScriptPage }): VNode {
  const { load, dead, projectId } = page;
  // Leads back to the open project, or to the project list if the address named no project.
  const home = (
    <a
      class="btn quiet"
      aria-label="返回项目首页"
      href={projectId ? `/?project=${encodeURIComponent(projectId)}#home` : '/#projects'}
    >
      ‹ 返回项目
    </a>
  );
  // Comes first, because a session can end in any load state. The text is the last status, such as
  // the request to log in again.
  if (dead) {
    return (
      <Blank title={HEADING} action={home}>
        {page.statusLine.text}
      </Blank>
    );
  }
  // Covers `ready` without a draft too, so the panel then shows progress, not an error.
  if (load.state !== 'error') {
    return (
      <section class="blank" role="status">
        <h3>{HEADING}</h3>
        <p>正在读取项目与已保存的制作内容…</p>
        <progress class="progress" />
      </section>
    );
  }
  const actions = (
    <div class="row">
      {home}
      <Button id="novelReload" kind="primary" onClick={() => location.reload()}>
        重新读取
      </Button>
    </div>
  );
  return (
    <Blank kind="fail" title={HEADING} action={actions}>
      {load.message}；已有内容不会清空，请重试或返回项目首页。
    </Blank>
  );
}

export function PageView({ parts }: { parts: PageParts }): VNode {
  const { page, studio } = parts;
  const { draft } = page;
  // `dead` is tested as well as the load state, which stays `ready` when the session ends.
  if (page.load.state !== 'ready' || page.dead || !draft) {
    return (
      <main class="novel-load" data-load-state={page.load.state}>
        <LoadPanel page={page} />
      </main>
    );
  }
  return (
    <main
      class="novel-shell"
      data-load-state="ready"
      data-step={studio.view.step}
      aria-label={`${page.projectName} · ${HEADING}`}
    >
      <WorkbenchView parts={parts} draft={draft} />
      <Foot parts={parts} draft={draft} />
      <WorkName parts={parts} draft={draft} />
    </main>
  );
}
