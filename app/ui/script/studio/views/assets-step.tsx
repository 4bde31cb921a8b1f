// The step "提取资产": the extraction at the top, the assets with their pictures below. The asset panels provide the cards and
// tools; the studio provides the runs and their progress.
import type { ComponentChildren, VNode } from 'preact';
import { useState } from 'preact/hooks';
import { ASSET_KIND_LABELS, ASSET_KINDS } from '../../../../rules/asset-kinds.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Icon } from '../../../kit/design/icon.tsx';
import { Blank } from '../../../kit/design/marks.tsx';
import { assetBatches, assetBatchFor, extractionLabel } from '../../assets/extraction/core.ts';
import { projectAssets } from '../../core/catalog.ts';
import { studioSettings } from '../../core/settings.ts';
import type { NovelScriptDraft, StudioAsset, StudioBatch, StudioEpisode } from '../../core/types.ts';
import type { AssetFilter } from '../contract.ts';
import { awaitsReview, failedJob } from '../job-states.ts';
import {
  Action,
  ExportAction,
  hasScript,
  MenuAction,
  NoEpisode,
  StepHint,
  StopButton,
  StudioActivity,
  type StudioProps,
} from './controls.tsx';
import { MoreMenu } from './more-menu.tsx';
import { assetProgressLabel, extractionRunLabel, offersResubmit } from './texts.ts';
import './steps.css';

const FILTERS: AssetFilter[] = ['all', ...ASSET_KINDS];

/**
 * True for an extraction that still runs or failed halfway, and for a complete one whose result
 * waits for review. It accepts undefined and narrows the type, so a list with gaps from
 * `assetBatchFor` can be filtered with it directly.
 */
const isOpen = (batch: StudioBatch | undefined): batch is StudioBatch =>
  batch !== undefined && (!batch.complete || awaitsReview(batch));
const ofFilter = (assets: StudioAsset[], filter: AssetFilter) =>
  assets.filter(asset => filter === 'all' || asset.kind === filter);

/**
 * The short text beside the settings button. With scope `key`, source `shots` and blank
 * instructions it reads "关键资产 · 本集分镜"; any instruction that isn't just white space adds "已补充要求".
 * Under the filter `all` no single set of settings applies, so a fixed text stands in.
 */
function settingsSummary(draft: NovelScriptDraft, filter: AssetFilter): string {
  if (filter === 'all') return '人物、场景、道具 · 各分类设置';
  const { scope, extractionSource, extractionInstructions } = studioSettings(draft);
  const facts = [scope === 'key' ? '关键资产' : '全量资产', extractionSource === 'shots' ? '本集分镜' : '原文剧本'];
  return [...facts, ...(extractionInstructions.trim() ? ['已补充要求'] : [])].join(' · ');
}

/**
 * The head of the step: run button, settings and progress. Two different meanings of "all" meet
 * here: `view.assetScope` chooses between one episode and the whole project, while `view.filter`
 * chooses between one kind and all kinds. They are independent, so each label and button has to
 * check the right one.
 */
function Extraction({ studio, draft, modelChoice, extractionEntry }: AssetsStepProps & { draft: NovelScriptDraft }): VNode {
  // Only the visibility of the fold depends on this. The settings stay mounted while hidden, so
  // what they hold in component state survives folding.
  const [settingsOpen, setSettingsOpen] = useState(false);
  const { session, runs, view } = studio;
  const { ExtractionSettings } = studio.plugins.assets;
  // Comes from the draft's settings, not from the filter, so it names one kind even while the
  // filter is `all`. The labels below therefore test `allKinds` before they use it.
  const kind = session.extractionKind();
  // Undefined in two cases: the filter is `all`, or this kind has no extraction yet in the
  // episode.
  const batch = session.selectedAssetBatch();
  const resubmit = offersResubmit(batch);
  // A project without episodes has nothing to pick from, so it gets the ordinary step hint in
  // place of the episode picker.
  const wholeProject = view.assetScope === 'all' && draft.episodes.length > 0;
  const allKinds = view.filter === 'all';
  const allKindsLabel = session.allExtraction ? '正在提取全部资产' : '提取本集全部资产';
  const hasAssets = Boolean(studio.episode()?.assets?.length);
  // Decides whether the run button stands out as the next thing to do. For all kinds, that is
  // while the episode has no assets and no result waits for review. For one kind, it is while
  // there is no extraction or an open one; a complete and reviewed extraction makes the button
  // plain again.
  const due = allKinds ? !hasAssets && !assetBatches(studio.episode()).some(awaitsReview) : !batch || isOpen(batch);
  // Counts only episodes whose script has a visible character. Of three episodes with one blank
  // script two remain, so the entry for the whole script appears; with two blank ones it doesn't.
  const severalEpisodes = draft.episodes.filter(episode => /\S/.test(episode.script)).length > 1;
  return (
    <div class="extract">
      <header class="bar">
        <h2 id="studioHeading" class={wholeProject ? 'only-read' : 'summary'}>
          提取资产
        </h2>
        {wholeProject ? extractionEntry : <StepHint studio={studio} batch={batch} />}
        <Button
          kind="quiet"
          size="s"
          class="opens"
          aria-expanded={settingsOpen}
          aria-controls="studioExtractionFold"
          onClick={() => setSettingsOpen(!settingsOpen)}
        >
          <Icon name="chevron-right" class="turns" />
          提取设置
          <span class="hint">{settingsSummary(draft, view.filter)}</span>
        </Button>
        <StopButton studio={studio} />
        {wholeProject && <span class="hint one-line">{studio.episode()?.title}</span>}
        <Action
          id="studioRun"
          studio={studio}
          kind={due && !wholeProject ? 'primary' : undefined}
          title={studio.episode()?.title}
          disabled={!hasScript(studio)}
          run={() => runs.runCurrent(resubmit)}
        >
          {allKinds ? allKindsLabel : extractionRunLabel(batch, kind)}
        </Action>
        {(severalEpisodes || hasAssets) && (
          <MoreMenu id="studioMore">
            {severalEpisodes && (
              <MenuAction id="studioAll" studio={studio} run={runs.runEveryEpisode}>
                {`提取整部剧本${allKinds ? '全部资产' : extractionLabel(kind)}`}
              </MenuAction>
            )}
            {hasAssets && <ExportAction studio={studio} of="assets" />}
          </MoreMenu>
        )}
      </header>
      <div id="studioExtractionFold" class="settings studio-stage-prompts" hidden={!settingsOpen}>
        <ExtractionSettings modelChoice={modelChoice} />
      </div>
      <StudioActivity studio={studio} />
    </div>
  );
}

/**
 * Shown above both the project's and the episode's cards, hence `keepScope` when a kind is chosen.
 * The buttons test `blocked()` rather than `locked()`, so the user can look at another kind while
 * an extraction runs.
 */
function Filters({ studio }: StudioProps): VNode {
  const choose = (kind: AssetFilter) => studio.attempt(() => studio.navigation.selectCategory(kind, { keepScope: true }));
  return (
    <span id="studioFilters" class="filter" role="group" aria-label="资产分类">
      {FILTERS.map(kind => (
        <button
          key={kind}
          type="button"
          data-kind={kind}
          aria-pressed={kind === studio.view.filter}
          disabled={studio.blocked()}
          onClick={() => choose(kind)}
        >
          {kind === 'all' ? '全部' : ASSET_KIND_LABELS[kind]}
        </button>
      ))}
    </span>
  );
}

/** One entry for each extraction of the episode that is unfinished or waits for its review. */
function ProgressEntries({ studio, episode }: StudioProps & { episode: StudioEpisode }): VNode {
  const { filter } = studio.view;
  // A single kind gives a list of one that may hold undefined; `isOpen` removes it below. A batch
  // without `assetKind` covers several kinds at once and gets the key `combined`.
  const batches = filter === 'all' ? assetBatches(episode) : [assetBatchFor(episode, filter)];
  return (
    <>
      {batches.filter(isOpen).map(batch => (
        <button
          key={batch.assetKind ?? 'combined'}
          type="button"
          class="notice studio-project-asset-pending"
          disabled={studio.blocked()}
          onClick={() => studio.attempt(() => studio.navigation.openExtracted(episode, batch.assetKind))}
        >
          <Icon name={failedJob(batch) ? 'triangle-alert' : 'info'} />
          <span class="one-line">
            {`${episode.title} · ${extractionLabel(batch.assetKind)} · ${assetProgressLabel(studio.session, episode, batch)} →`}
          </span>
        </button>
      ))}
    </>
  );
}

/**
 * Maps an asset's id to the episodes that refer to it, in the order of the draft. An asset in the
 * first and third episodes gets "第 1 集" and "第 3 集". The numbers are positions, so they shift when
 * an earlier episode is removed. An asset without references has no entry, and its card shows a
 * fallback text.
 */
function appearances(draft: NovelScriptDraft): Map<string, string[]> {
  const episodesOf = new Map<string, string[]>();
  for (const [index, episode] of draft.episodes.entries()) {
    for (const { assetId } of episode.assetRefs ?? [])
      episodesOf.set(assetId, [...(episodesOf.get(assetId) ?? []), `第 ${index + 1} 集`]);
  }
  return episodesOf;
}

function ProjectCards({ studio, draft }: StudioProps & { draft: NovelScriptDraft }): VNode {
  const { filter } = studio.view;
  const { AssetCard } = studio.plugins.assets;
  const assets = ofFilter(projectAssets(draft), filter);
  const episodesOf = appearances(draft);
  // Uses the same choice of batches as `ProgressEntries`. If at least one entry is shown there,
  // the blank page below would wrongly say that nothing has been started, so it is left out.
  const inProgress = draft.episodes.some(episode =>
    (filter === 'all' ? assetBatches(episode) : [assetBatchFor(episode, filter)]).some(isOpen),
  );
  const name = extractionLabel(filter === 'all' ? undefined : filter);
  // Used only on the blank page. It opens the workbench's extraction instead of starting a run,
  // because the project view has no single episode in focus.
  const extract = (
    <Button
      kind="primary"
      data-empty-extract
      disabled={studio.blocked() || draft.episodes.length === 0}
      onClick={() => studio.plugins.workbench.openExtraction()}
    >
      {`提取${name}`}
    </Button>
  );
  return (
    <>
      {draft.episodes.map(episode => (
        <ProgressEntries key={episode.id} studio={studio} episode={episode} />
      ))}
      {assets.map(asset => (
        <AssetCard key={asset.id} asset={asset} appearances={`出场：${episodesOf.get(asset.id)?.join('、') ?? '暂未关联章节'}`} />
      ))}
      {assets.length === 0 && !inProgress && (
        <Blank title={`还没有${name}`} action={extract}>
          从剧本中提取，或进入指定剧集手动添加。
        </Blank>
      )}
    </>
  );
}

/**
 * Progress entries appear only under `all`. With one kind chosen, the head of the step already
 * gets that kind's batch for its hint.
 */
function EpisodeCards({ studio }: StudioProps): VNode {
  const episode = studio.episode();
  if (!episode) return <NoEpisode />;
  const { filter } = studio.view;
  const { AssetCard } = studio.plugins.assets;
  // The text for an empty list looks at the batches of all kinds, not just the filtered one. An
  // open extraction of characters therefore changes the text under scenes too.
  const assets = ofFilter(episode.assets ?? [], filter);
  return (
    <>
      {filter === 'all' && <ProgressEntries studio={studio} episode={episode} />}
      {assets.map(asset => (
        <AssetCard key={asset.id} asset={asset} />
      ))}
      {assets.length === 0 && (
        <p class="studio-empty">
          {assetBatches(episode).some(isOpen)
            ? '提取任务和结果已保留；完成后确认所需资产，左侧数量才会更新。'
            : '选择人物、场景或道具，分别提取并确认后开始生图；也可手动添加资产。'}
        </p>
      )}
    </>
  );
}

interface AssetsStepProps extends StudioProps {
  modelChoice: ComponentChildren;
  /** Lets the user pick an episode for extraction while the whole project is shown. */
  extractionEntry: ComponentChildren;
}

/**
 * Checks for the draft once and hands it down, so the parts that need it can rely on it. Without a
 * draft the step draws nothing.
 */
export function AssetsStep({ studio, modelChoice, extractionEntry }: AssetsStepProps): VNode | null {
  const draft = studio.draft();
  if (!draft) return null;
  // Read during rendering because plug-ins are added after the studio's features are built. The
  // capital letter is needed: JSX would take a lower-case name for an HTML element.
  const { Tools } = studio.plugins.assets;
  return (
    <>
      <Extraction studio={studio} draft={draft} modelChoice={modelChoice} extractionEntry={extractionEntry} />
      <Tools filters={<Filters studio={studio} />} />
      <div class="scroll studio-step">
        <div id="studioCards" class="assets">
          {studio.view.assetScope === 'all' ? <ProjectCards studio={studio} draft={draft} /> : <EpisodeCards studio={studio} />}
        </div>
      </div>
    </>
  );
}
