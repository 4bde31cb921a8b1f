// The shot cards of one episode. Each card shows, from left to right, the assets' pictures, the source text and the description.
import type { VNode } from 'preact';
import { useMemo, useState } from 'preact/hooks';
import { studioShotDescription } from '../../../../rules/prompt-display.ts';
import { Button } from '../../../kit/design/button.tsx';
import { mayResubmit, RESUBMIT_LABEL } from '../../../kit/durable-request.ts';
import { matchStudioShotAssetsWithContext } from '../../assets/handoff/shot-assets.ts';
import { needsAdaptation } from '../../core/adaptation.ts';
import { appearanceAssets, assetLabel } from '../../core/catalog.ts';
import { studioEpisodeSceneContexts } from '../../core/scene-context.ts';
import type { StudioAsset, StudioEpisode, StudioShot } from '../../core/types.ts';
import type { StudioProps } from './controls.tsx';

/**
 * Both the first batch of cards and the step of the "show more" button.
 */
const SHOTS_AT_ONCE = 50;
/**
 * Applied after sorting, so the scene isn't cut off when a shot has more assets than this.
 */
const MATERIAL_SHOWN = 4;
/** Characters of a text on a card, which has room for three lines. A hand-split shot may be as long as its episode. */
const EXCERPT = 400;

/**
 * The keys are also written to each card's `data-description-state`, so renaming one affects
 * whatever selects on that attribute.
 */
const STATES = {
  pending: { label: '待确认', badge: 'badge yours' },
  ready: { label: '已有描述', badge: 'badge plain ok' },
  empty: { label: '待生成', badge: 'badge plain' },
};

/** The data that is needed to find the assets of each shot. Made again only when assets or shots change. */
interface Cast {
  assets: StudioAsset[];
  /**
   * Keyed by shot id. A shot without an entry is matched on its texts alone.
   */
  sceneHeadings: Map<string, string[]>;
}

function assetsOfShot(shot: StudioShot, { assets, sceneHeadings }: Cast): Set<string> {
  // A saved list wins even when it is empty: `[]` means that the shot has no assets, and no
  // matching is tried.
  if (shot.assetIds) return new Set(shot.assetIds);
  // The first text that isn't blank is used: the video field, then the prompt, then the source. A
  // shot with a blank video field and the prompt "A" is matched on "A".
  const text = shot.fields?.video?.trim() || shot.prompt.trim() || shot.text;
  return new Set(matchStudioShotAssetsWithContext(assets, text, shot.text, sceneHeadings.get(shot.id)).map(asset => asset.id));
}

/** Pictures of the assets that go to the video model together with this shot, the scene first. */
function Material({ studio, shot, cast, assets }: StudioProps & { shot: StudioShot; cast: Cast; assets: StudioAsset[] }): VNode {
  const { AssetPicture } = studio.plugins.assets;
  // The prompt and the asset ids are listed besides the shot, so that a change made on the same
  // object is noticed too.
  const bound = useMemo(() => assetsOfShot(shot, cast), [shot, shot.prompt, shot.assetIds, cast]);
  // `filter` returns a new array, so sorting leaves the episode's own order alone. Scenes compare
  // as 1 against 0 and move to the front; the others keep their order, as the sort is stable.
  const shown = assets
    .filter(asset => bound.has(asset.id))
    .sort((a, b) => Number(b.kind === 'scene') - Number(a.kind === 'scene'));
  return (
    <ul class="material">
      {shown.slice(0, MATERIAL_SHOWN).map((asset, index) => (
        <li key={asset.id}>
          <AssetPicture asset={asset} />
          {index === 0 && <span class="one-line">{assetLabel(asset)}</span>}
        </li>
      ))}
    </ul>
  );
}

function stateOf(episode: StudioEpisode, shot: StudioShot): keyof typeof STATES {
  // An open request outranks an existing description: a shot that has both shows "待确认".
  if (shot.request) return 'pending';
  return studioShotDescription(shot, episode) ? 'ready' : 'empty';
}

function describeLabel(episode: StudioEpisode, shot: StudioShot): string {
  if (shot.request) return mayResubmit(shot) ? RESUBMIT_LABEL : '查询原描述请求';
  // A prompt counts as generated unless the batch was split by hand, where the user may have
  // written it. An episode without a batch isn't manual, so its prompt counts.
  const generated = shot.generatedInstructions || (episode.shotBatch?.method !== 'manual' && shot.prompt);
  return generated ? '重新生成描述' : '生成分镜描述';
}

interface ShotCardProps extends StudioProps {
  episode: StudioEpisode;
  shot: StudioShot;
  index: number;
  locked: boolean;
}

/** Redrawn only when something that it shows has changed, because the page redraws at every line of a task's progress. */
function ShotWords({ studio, episode, shot, index, locked }: ShotCardProps): VNode {
  // Worked out on every draw, outside the memo, because this text and `action` are what reveal a
  // change inside the same shot object. A request that comes or goes changes `action`.
  const description = studioShotDescription(shot, episode);
  const action = describeLabel(episode, shot);
  return useMemo(() => {
    const state = stateOf(episode, shot);
    // Called while drawing, it returns the handler: `edit(true)` opens the editor for the source
    // text, `edit(false)` for the prompt.
    const edit = (source: boolean) => () => studio.attempt(() => studio.shotEditor.open(episode, shot, index, source));
    // The label shown decides whether to resubmit, so the press does what the button says.
    const describe = () => studio.attempt(() => studio.describe({ shot, resubmit: action === RESUBMIT_LABEL }));
    const quiet = { kind: 'quiet', size: 's', disabled: locked } as const;
    return (
      <>
        <header>
          <i>{String(index + 1).padStart(2, '0')}</i>
          <h3 class="one-line" title={shot.title}>
            {shot.title}
          </h3>
          <span class={STATES[state].badge}>{STATES[state].label}</span>
          <span class="acts">
            <Button {...quiet} onClick={edit(true)}>
              查看原文
            </Button>
            <Button {...quiet} onClick={edit(false)}>
              编辑提示词
            </Button>
            <Button {...quiet} class={state === 'ready' ? undefined : 'due'} onClick={describe}>
              {action}
            </Button>
          </span>
        </header>
        <div class="source">
          <span class="label">剧本原文</span>
          <p role="note" aria-label="剧本原文摘要">
            {shot.text.trim().slice(0, EXCERPT)}
          </p>
        </div>
        <div class="described">
          <span class="label">分镜描述</span>
          <button type="button" aria-label="编辑分镜提示词" disabled={locked} onClick={edit(false)}>
            <span>
              {shot.request
                ? '正在核对原描述请求，原内容已保留'
                : description.slice(0, EXCERPT) || '尚未生成分镜描述，点击可手动编写'}
            </span>
          </button>
        </div>
      </>
    );
  }, [episode, shot, shot.title, index, description, action, locked]);
}

export function ShotCards({ studio, episode }: StudioProps & { episode: StudioEpisode }): VNode {
  const [visibleCount, setVisibleCount] = useState(SHOTS_AT_ONCE);
  const shots = episode.shots ?? [];
  // Read once here and passed down as a plain value, so that the cards' memo can compare it. Read
  // inside the memo, a change of the lock would go unnoticed.
  const locked = studio.locked();
  const assets = episode.assets ?? [];
  // Falsy without a draft or without assets; the cards then have no picture column. The ids and
  // labels are joined into one string, so a rebuilt but equal asset list keeps the same object,
  // and the matching in `Material` isn't repeated.
  const cast = useMemo(() => {
    const draft = studio.draft();
    return (
      draft &&
      assets.length > 0 && { assets: appearanceAssets(draft, episode), sceneHeadings: studioEpisodeSceneContexts(episode) }
    );
  }, [episode.shots, assets.map(asset => `${asset.id} ${assetLabel(asset)}`).join()]);
  // An empty string sets `data-material`, undefined leaves it out. With 120 shots, 50 show, then
  // 100; the next press raises the limit to 150 and the button goes. The closing hint is held back
  // while the episode still needs adapting or has an applied adaptation.
  return (
    <div id="studioCards" class="shots" data-material={cast ? '' : undefined}>
      {shots.slice(0, visibleCount).map((shot, index) => (
        <article key={shot.id} class="card shot" data-description-state={stateOf(episode, shot)}>
          {cast && <Material studio={studio} shot={shot} cast={cast} assets={assets} />}
          <ShotWords studio={studio} episode={episode} shot={shot} index={index} locked={locked} />
        </article>
      ))}
      {shots.length > visibleCount && (
        <Button class="show-more" onClick={() => setVisibleCount(visibleCount + SHOTS_AT_ONCE)}>
          {`显示更多分镜（已显示 ${visibleCount} / ${shots.length}）`}
        </Button>
      )}
      {shots.length === 0 && !episode.adaptation?.applied && !needsAdaptation(episode) && (
        <p class="studio-empty">还没有分镜？选择“AI 制作分镜”设计镜头。已有分镜文本？选择“手动切分镜”，自动识别后确认保存。</p>
      )}
    </div>
  );
}
