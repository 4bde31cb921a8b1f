// The dialog for an episode's text: importing, dividing into episodes, adapting, and cutting into shots by model or by hand.
import './intake.css';
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { Button } from '../../kit/design/button.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Tabs } from '../../kit/design/tabs.tsx';
import { AdaptationView, isAdaptable } from '../adaptation/panel-view.tsx';
import { DialogHead, Fold } from '../assets/parts.tsx';
import type { NovelScriptDraft, StudioShot } from '../core/types.ts';
import { downloadAllEpisodes, downloadEpisode, hasText, saveAsset, enterTitle } from '../page/episode-tools.ts';
import { ModelField } from '../page/model-field.tsx';
import type { PageParts } from '../page/parts.ts';
import { PendingRequests, StatusLine } from '../page/records-view.tsx';
import { useRedrawUnless } from '../page/settled.ts';
import { ShownDialog } from '../page/shown-dialog.tsx';
import { ImportButton, SourceEditor } from '../page/source-editor.tsx';
import type { IntakeMode } from '../studio/contract.ts';
import {
  AiStoryboard,
  EpisodeChoice,
  isOutdated,
  PartitionSection,
  ProcessingRoute,
  SourceActions,
  SplitControls,
  sourceTexts,
} from '../studio/views/index.ts';
import { MoreMenu } from '../studio/views/more-menu.tsx';
import { ClearButton } from './sidebar.tsx';
import { isPartlySplit } from './summaries.ts';

interface Props {
  parts: PageParts;
  draft: NovelScriptDraft;
}

const TITLE = '导入网文/剧本';
/**
 * Limits the rows, not the count: 120 shots give 50 rows while the note still says 120. The notice
 * under the list has the number 50 written into its text, so change both together.
 */
const LISTED_SHOTS = 50;

/** Runs an action that shows another episode. If typed text would be lost, the user is asked first. */
async function replacing(studio: PageParts['studio'], action: () => void): Promise<void> {
  // If the user declines, nothing happens and no error is raised. `action` is called without an
  // object, so a method handed over directly, such as `studio.addEpisode`, must not depend on
  // `this`.
  if (await studio.plugins.workbench.releaseTypedText()) action();
}

/**
 * Separates actions that only read the text from those that change the list of episodes, and
 * disables the two groups by different rules.
 */
function SourceTools({ parts, draft }: Props): VNode {
  const { page, studio } = parts;
  const episode = studio.episode();
  // Downloading and saving need some text and an unlocked page, but they stay available while the
  // studio has work, since they leave the episodes as they are.
  const noText = page.locked() || !hasText(episode);
  // Adding or removing an episode also waits for unfinished work, because a result may still be
  // due for an episode in the list.
  const fixed = studio.locked() || studio.hasWork();
  return (
    <div class="row" role="group" aria-label="剧本导入与管理">
      <div class="row" role="group" aria-label="导入与新增">
        <ImportButton parts={parts} />
        <Button id="studioAdd" disabled={fixed} onClick={() => replacing(studio, studio.addEpisode)}>
          ＋ 新增一集
        </Button>
      </div>
      <MoreMenu label="更多剧本操作">
        <small>保存与导出</small>
        <Button id="novelDownload" kind="quiet" disabled={noText} onClick={() => downloadEpisode(page)}>
          下载本集
        </Button>
        <Button
          id="novelDownloadAll"
          kind="quiet"
          disabled={page.locked() || !draft.episodes.some(hasText)}
          onClick={() => downloadAllEpisodes(page)}
        >
          导出全部剧本
        </Button>
        <Button id="novelSave" kind="quiet" disabled={noText} onClick={() => saveAsset(page)}>
          存入项目素材
        </Button>
        {studio.preservedSource() && (
          <Button id="studioPreservedSource" kind="quiet" disabled={studio.locked()} onClick={() => studio.openPreservedSource()}>
            查看旧导入原文
          </Button>
        )}
        <hr />
        <small>清理</small>
        <Button
          id="studioDelete"
          kind="quiet"
          class="removes"
          disabled={fixed || !episode}
          onClick={() => studio.deleteEpisode(episode)}
        >
          移除本集
        </Button>
        <ClearButton parts={parts} draft={draft} />
      </MoreMenu>
      <PendingRequests parts={parts} draft={draft} />
    </div>
  );
}

/**
 * Stacks the parts in working order: choose the episode, choose the route, divide and adapt, make
 * the storyboard, edit the source. Choosing another episode goes through `replacing`, so typed
 * text isn't dropped without asking.
 */
function SourceColumn({ parts }: { parts: PageParts }): VNode {
  const { page, studio } = parts;
  const episode = studio.episode();
  const { heading, titleRowShown } = sourceTexts(studio);
  // The same field is handed to the adaptation view and to the storyboard section, so both set the
  // one model choice of the page.
  const modelField = <ModelField parts={parts} />;
  const adaptation = <AdaptationView studio={studio} adaptation={studio.plugins.adaptation} modelField={modelField} />;
  // Once the episode is ready for the AI split, the adaptation moves into a fold, and an episode
  // that isn't adaptable shows none. Before that it stands open, because it is the step the user
  // has to finish.
  const settled = studio.state().readyForAi;
  return (
    <section class="intake-source" aria-label={heading}>
      {episode && titleRowShown && (
        <div class="pair">
          <EpisodeChoice studio={studio} onChoose={index => replacing(studio, () => studio.navigation.chooseEpisode(index))} />
          <Field label="集名">
            <input
              id="novelTitle"
              class="input"
              maxLength={80}
              value={episode.title}
              disabled={page.locked() || studio.hasWork()}
              onInput={event => enterTitle(page, episode, event.currentTarget.value)}
            />
          </Field>
        </div>
      )}
      <ProcessingRoute studio={studio} />
      <PartitionSection studio={studio}>
        {settled ? isAdaptable(episode) && <Fold title="改编设置与原文">{adaptation}</Fold> : adaptation}
      </PartitionSection>
      <AiStoryboard studio={studio} modelChoice={modelField} />
      <SourceEditor parts={parts} />
      <SourceActions studio={studio} />
    </section>
  );
}

function ShotResult({ shot, number }: { shot: StudioShot; number: number }): VNode {
  // The text is put into the page only at the first toggle, so a list of 50 long shots stays
  // light. The flag never goes back to false, so folding and unfolding again reuses the paragraph.
  const [opened, setOpened] = useState(false);
  return (
    <Fold title={`${number}. ${shot.title}`} onToggle={() => setOpened(true)}>
      {opened && <p>{shot.text}</p>}
    </Fold>
  );
}

function SourcePane({ parts }: { parts: PageParts }): VNode {
  // The results depend on saved shots and not on the keystrokes in the editor beside them. So this
  // column is drawn through the hook with the typing state, while the source column is drawn each
  // time.
  const results = useRedrawUnless(parts.page.isTyping(), () => <ResultColumn studio={parts.studio} />);
  return (
    <>
      <SourceColumn parts={parts} />
      {results}
    </>
  );
}

/**
 * Shows the shots saved so far, also while more are being made.
 */
function ResultColumn({ studio }: { studio: PageParts['studio'] }): VNode | null {
  const episode = studio.episode();
  const shots = episode?.shots ?? [];
  // With no shots the column still appears if there is a shot request, so the user sees where the
  // results will arrive.
  if (!shots.length && !studio.state().hasShotRequest) return null;
  // A partly split episode renames the finish button and takes away its primary look, so that
  // leaving doesn't look like the completed state.
  const partly = isPartlySplit(episode);
  // 12 shots of a partly split episode read "12 镜已保存 · 剩余原文待续作". The text is used only if there
  // are shots.
  const saved = `${shots.length} 镜已保存${partly ? ' · 剩余原文待续作' : ''}`;
  // The finish button merely leaves the dialog; the shots listed here are already saved. It is
  // disabled while the studio is processing.
  return (
    <section class="intake-results">
      <div>
        <h3>本集解析结果</h3>
        <p id="intakeResultNote" class="hint number">
          {episode?.title || '当前集'} · {shots.length ? saved : '解析后在这里核对分镜，关闭弹框仍会保留已保存的正文。'}
        </p>
      </div>
      {studio.view.step === 'shots' && <SplitControls studio={studio} />}
      <div class="results">
        {shots.slice(0, LISTED_SHOTS).map((shot, index) => (
          <ShotResult key={shot.id} shot={shot} number={index + 1} />
        ))}
        {shots.length > LISTED_SHOTS && <p class="hint">预览前 50 镜，全部分镜已保存。</p>}
      </div>
      {shots.length > 0 && (
        <Button
          id="intakeFinish"
          kind={partly || isOutdated(studio) ? undefined : 'primary'}
          disabled={studio.processing()}
          onClick={studio.plugins.workbench.intake.leave}
        >
          {partly ? '查看已保存分镜' : '完成，查看本集分镜'}
        </Button>
      )}
    </section>
  );
}

/**
 * Holds the two ways of making shots behind tabs, with the import tools above both. `mode` comes
 * from outside: a tab only calls `open`, and the dialog changes when it is drawn with the new
 * mode.
 */
export function IntakeDialog({ parts, draft, mode }: Props & { mode: IntakeMode }): VNode {
  const { page, studio } = parts;
  const { workbench, manual } = studio.plugins;
  // The close button and `onLeave` use `leave`, while `onDismiss` uses `exit`. All three functions
  // are taken off their object here, so they must work without `this`.
  const { leave, exit, open } = workbench.intake;
  const disabled = studio.locked();
  // The ids are paired with `aria-labelledby` in `pane`: the tab `intakeTab-ai` names the panel
  // for `ai`. Change the prefix in both places.
  const tabs = [
    { id: 'intakeTab-ai', value: 'ai', label: 'AI 剧本解析', disabled },
    { id: 'intakeTab-manual', value: 'manual', label: '手动切分镜', disabled },
  ] as const;
  // Both panels stay in the page so that each tab has its counterpart, but only the chosen one has
  // content. Switching tabs therefore unmounts the other side, and local state such as opened
  // shots is lost.
  const pane = (own: IntakeMode) => ({ role: 'tabpanel', 'aria-labelledby': `intakeTab-${own}`, hidden: mode !== own }) as const;
  // `busy` gets the function itself, so the dialog can ask for the state at the moment of closing,
  // while the head gets the value from this drawing. The mode is written to the element through
  // `onDrawn`.
  return (
    <ShownDialog
      id="studioIntake"
      label={TITLE}
      class="wide intake"
      busy={studio.processing}
      onLeave={leave}
      onDismiss={exit}
      onDrawn={element => element.setAttribute('data-intake-mode', mode)}
    >
      <DialogHead
        title={TITLE}
        hint="AI 解析普通正文，或按标记整理已有分镜。"
        closeLabel="关闭"
        disabled={studio.processing()}
        onClose={leave}
      />
      <SourceTools parts={parts} draft={draft} />
      <div class="intake-tabs">
        <Tabs label="导入方式" value={mode} choices={tabs} onChange={open} />
        <StatusLine id="novelStatus" page={page} />
      </div>
      <div class="halves" {...pane('ai')}>
        {mode === 'ai' && <SourcePane parts={parts} />}
      </div>
      <div class="intake-manual" {...pane('manual')}>
        {mode === 'manual' && <manual.Body />}
      </div>
    </ShownDialog>
  );
}
