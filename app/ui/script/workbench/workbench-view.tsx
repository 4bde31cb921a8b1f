// The layout of the workbench: the sidebar on the left, the current step on the right.
import './workbench.css';
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { DialogClose } from '../../kit/design/dialog.tsx';
import { AdaptationOverview } from '../adaptation/panel-view.tsx';
import type { NovelScriptDraft, StudioEpisode } from '../core/types.ts';
import { ModelField } from '../page/model-field.tsx';
import type { PageParts } from '../page/parts.ts';
import { useRedrawUnless } from '../page/settled.ts';
import { ShownDialog } from '../page/shown-dialog.tsx';
import { Choice } from '../studio/views/choice.tsx';
import { AssetsStep, RatioField, ShotsStep } from '../studio/views/index.ts';
import { BatchStep, BatchToolbar, BatchWorkspace } from './batch-view.tsx';
import { IntakeDialog } from './intake-dialog.tsx';
import { ScreenplayPanel } from './screenplay.tsx';
import { Sidebar } from './sidebar.tsx';
import { categoryName, toolbarTexts } from './summaries.ts';

interface Props {
  parts: PageParts;
  draft: NovelScriptDraft;
}

/**
 * Puts the position, counted from 1, before the title, so that episodes with equal titles can be
 * told apart.
 */
const numbered = (episode: StudioEpisode, index: number) => `${index + 1}. ${episode.title}`;

/**
 * The value is either "all" or an episode id, and `selectAssetScope` receives it as it is. With a
 * single episode the caption is left out but the choice stays, because the view of all assets is
 * still a second option.
 */
function AssetScope({ parts: { studio }, draft }: Props): VNode {
  const episodes = draft.episodes.map((episode, index) => ({ value: episode.id, label: numbered(episode, index) }));
  return (
    <div class="scope">
      {episodes.length > 1 && <span class="label">查看范围</span>}
      <Choice
        id="studioAssetScope"
        label="资产所属剧集"
        value={studio.view.assetScope === 'all' ? 'all' : studio.episode()?.id}
        options={[{ value: 'all', label: '全剧资产（所有版本）' }, ...episodes]}
        disabled={studio.blocked()}
        onChange={value => studio.selectAssetScope(value)}
      />
    </div>
  );
}

function Toolbar({ parts, draft }: Props): VNode {
  const { studio } = parts;
  const { step, assetScope, stylePending } = studio.view;
  const { heading, hint } = toolbarTexts(studio.view, studio.episode());
  // The button for editing the source needs one definite episode. The shots step has one; the
  // assets step has one only while its scope isn't the whole project.
  const ofEpisode = step === 'shots' || (step === 'assets' && assetScope !== 'all');
  return (
    <header class="toolbar">
      <h1 class="one-line" title={heading}>
        {heading}
      </h1>
      <p class="one-line number" title={hint} hidden={step === 'batch'}>
        {hint}
      </p>
      {ofEpisode && (
        <Button
          id="studioEditSource"
          kind="quiet"
          icon="pencil"
          aria-haspopup="dialog"
          disabled={studio.blocked() || stylePending}
          onClick={() => studio.openAiSource()}
        >
          编辑本集剧本
        </Button>
      )}
      {step === 'assets' && <AssetScope parts={parts} draft={draft} />}
      {step === 'batch' && <BatchToolbar studio={studio} />}
    </header>
  );
}

/** Assets are extracted from one episode, so the view of the whole project first lets the user choose one. */
function ExtractionEntry({ parts: { studio }, draft }: Props): VNode | null {
  const { workbench } = studio.plugins;
  // Once an episode is chosen the scope is no longer "all", so this whole entry, with its dialog,
  // is gone at the next draw.
  if (studio.view.assetScope !== 'all' || !draft.episodes.length) return null;
  const action = `提取${categoryName(studio.view.filter, '资产')}`;
  const choose = (episode: StudioEpisode, event: { currentTarget: HTMLElement }) => {
    // A click can come after things have changed, so the state is checked again. `includes`
    // compares objects, not ids: an episode that was replaced since this list was drawn is
    // ignored, even if its id is the same.
    if (studio.blocked() || !workbench.extractionOpen() || !studio.draft()?.episodes.includes(episode)) return;
    // The button is looked up when the dialog closes, not at the click, so one that is drawn in
    // between is found. If there is none, nothing happens.
    const focusRun = () => document.getElementById('studioRun')?.focus({ preventScroll: true });
    // The listener has to be attached before the two calls below, because they can close the
    // dialog or take it off the page. `currentTarget` is also read here, while the event is still
    // being handled.
    event.currentTarget.closest('dialog')?.addEventListener('close', focusRun);
    // Selects the episode before the dialog is closed, so that the new scope is already set when
    // the focus moves.
    studio.selectAssetScope(episode.id);
    workbench.closeExtraction();
  };
  return (
    <div class="bar extraction-entry">
      <Button
        id="studioProjectExtract"
        aria-haspopup="dialog"
        disabled={studio.blocked() || studio.view.stylePending}
        onClick={workbench.openExtraction}
      >
        {action}
      </Button>
      <p class="hint one-line">从剧本中识别资产，再生成或上传图片</p>
      {workbench.extractionOpen() && (
        <ShownDialog
          id="studioExtractionEpisodes"
          label={`${action} · 选择剧集`}
          class="studio-options"
          onDismiss={workbench.closeExtraction}
        >
          <h2>{action} · 选择剧集</h2>
          <p class="hint">选择一集，查看提取设置并开始提取。</p>
          <div class="options">
            {draft.episodes.map((episode, index) => (
              <button key={episode.id} type="button" onClick={event => choose(episode, event)}>
                {numbered(episode, index)}
              </button>
            ))}
          </div>
          <DialogClose label="关闭剧集选择" onPress={workbench.closeExtraction} />
        </ShownDialog>
      )}
    </div>
  );
}

/** Also shown behind the intake dialog on the step `script`, which has no view of its own. */
function StyleStep({ studio }: Pick<PageParts, 'studio'>): VNode {
  // The panel comes from the assets plugin as a component. It keeps its capital letter here
  // because JSX would treat a lower-case name as an HTML element.
  const { StylePanel } = studio.plugins.assets;
  const welcome = (
    <div class="welcome">
      <b>从文字到画面，在这里完成</b>
      <p>先确定作品画风，再导入网文或剧本；人物、场景、道具与每一集分镜都在左侧。</p>
    </div>
  );
  return <StylePanel welcome={welcome} ratio={<RatioField studio={studio} />} />;
}

/**
 * Maps the current step to its view. The screenplay, the model field and the extraction entry are
 * handed over as finished elements, so the step views place them without needing `parts` or
 * `draft`.
 */
function Step({ parts, draft }: Props): VNode {
  const { studio } = parts;
  switch (studio.view.step) {
    case 'shots':
      return <ShotsStep studio={studio} screenplay={<ScreenplayPanel studio={studio} />} />;
    case 'assets':
      return (
        <AssetsStep
          studio={studio}
          modelChoice={<ModelField parts={parts} />}
          extractionEntry={<ExtractionEntry parts={parts} draft={draft} />}
        />
      );
    case 'batch':
      return <BatchStep studio={studio} />;
    // Catches both `style` and `script`.
    default:
      return <StyleStep studio={studio} />;
  }
}

/**
 * `BatchWorkspace` stands outside `Step`, beside the main section, so a change of step doesn't
 * remove it from the tree as it removes `BatchStep`. The adaptation overview is left out as long
 * as the intake dialog has a mode.
 */
function Project({ parts, draft }: Props): VNode {
  const { studio } = parts;
  const { workbench, adaptation } = studio.plugins;
  return (
    <>
      <Sidebar parts={parts} draft={draft} />
      <div class="work">
        <section class="main">
          <Toolbar parts={parts} draft={draft} />
          {!workbench.intakeMode() && <AdaptationOverview studio={studio} adaptation={adaptation} />}
          <Step parts={parts} draft={draft} />
        </section>
        <BatchWorkspace batch={workbench.batch} />
      </div>
    </>
  );
}

export function WorkbenchView({ parts, draft }: Props): VNode {
  // Null means that no dialog is open. The mode is read here and not inside `Project`, so the
  // dialog can open, change its tab and close even while the part behind it is held back. Holding
  // back takes both conditions: typing without an open dialog doesn't stop the redraw.
  const mode = parts.studio.plugins.workbench.intakeMode();
  // The part behind the dialog isn't redrawn until the typed text is saved.
  const project = useRedrawUnless(mode !== null && parts.page.isTyping(), () => <Project parts={parts} draft={draft} />);
  // The dialog is a sibling of the project and not its child, so it is redrawn with current props
  // at each render, whether or not the project is.
  return (
    <>
      {project}
      {mode && <IntakeDialog parts={parts} draft={draft} mode={mode} />}
    </>
  );
}
