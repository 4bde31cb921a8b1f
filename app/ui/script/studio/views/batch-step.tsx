// The step "批量制作": lets the user check what will be handed over to the batch runner.
import type { ComponentChildren, VNode } from 'preact';
import { studioPromptText } from '../../../../rules/prompt-display.ts';
import { cut } from '../../../../rules/text.ts';
import { characterImageApproved } from '../../assets/images/character-reference.ts';
import { studioStale } from '../../core/batches.ts';
import { assetLabel } from '../../core/catalog.ts';
import type { NovelScriptDraft, StudioAsset, StudioEpisode } from '../../core/types.ts';
import { Choice } from './choice.tsx';
import { Action, type StudioProps } from './controls.tsx';
import './steps.css';

/**
 * Limits only the text on a card. A click passes the uncut text to the preview.
 */
const EXCERPT = 200;
/**
 * `as const` keeps the values as the literals `current` and `all`, not just strings, so the type
 * of the chosen scope can follow from this list.
 */
const SCOPES = [
  { value: 'current', label: '当前集' },
  { value: 'all', label: '全部已切分的集' },
] as const;

/**
 * An asset with a staged image doesn't count as linked, even if it has a library id. The summary,
 * the asset list and the identity check all use this rule, so their numbers agree.
 */
const isLinked = (asset: StudioAsset) => Boolean(asset.libraryId) && !asset.stagedImageKey;

function ShotList({ studio, draft, episodes }: StudioProps & { draft: NovelScriptDraft; episodes: StudioEpisode[] }): VNode {
  // Puts the shots of all episodes into one list, so the numbers on the cards run on: after an
  // episode with three shots, the next one starts at 4.
  const rows = episodes.flatMap(episode => {
    // Worked out once per episode and shared by its shots, since staleness belongs to the split as
    // a whole.
    const stale = studioStale(episode.shotBatch, episode, draft);
    return (episode.shots ?? []).map(shot => ({ episode, shot, stale }));
  });
  const locked = studio.locked();
  return (
    <div id="studioBatchShots">
      {rows.map(({ episode, shot, stale }, index) => {
        const title = `${episode.title} · ${shot.title}`;
        const prompt = studioPromptText(shot.prompt);
        // A prompt that is blank after conversion for display gives way to the shot's own text.
        // The card and the preview both use the result, so they can't show different sources.
        const text = prompt.trim() ? prompt : shot.text;
        // An unconfirmed request takes precedence over a changed script. If neither applies, the
        // value is falsy and the card shows the ordinary hint.
        const warning = shot.request ? '有待确认请求' : stale && '剧本已变化，请重新切分';
        return (
          <button
            key={shot.id}
            type="button"
            class="card batch-shot"
            disabled={locked}
            onClick={() => studio.previewShot(title, text)}
          >
            <b class="one-line">{`${index + 1}. ${title}`}</b>
            <span class={warning ? 'badge yours' : 'hint'}>{warning || '查看完整分镜 ›'}</span>
            <span class="excerpt">{cut(text, EXCERPT) || '尚无内容'}</span>
          </button>
        );
      })}
      {rows.length === 0 && <p class="studio-empty">尚无已切分的分镜，请先完成上传与切分。</p>}
    </div>
  );
}

/**
 * The picture depends on `libraryUrl` alone, the status on `isLinked`. An asset with a staged
 * image can thus show its library picture and still be marked as waiting.
 */
function AssetList({ assets }: { assets: StudioAsset[] }): VNode {
  return (
    <div id="studioBatchAssets">
      {assets.map(asset => (
        <div key={asset.id} class="batch-asset">
          {asset.libraryUrl ? (
            <span class="picture">
              <img src={asset.libraryUrl} alt="" loading="lazy" />
            </span>
          ) : (
            <span class="viewfinder" />
          )}
          <b class="one-line" title={assetLabel(asset)}>
            {assetLabel(asset)}
          </b>
          <span class="hint one-line">
            {isLinked(asset) ? '已关联图片' : '待生图 / 入库'}
            {asset.voiceId && ` · 音色：${asset.voiceName || '已关联'}`}
          </span>
        </div>
      ))}
      {assets.length === 0 && <p class="studio-empty">尚未提取资产，请返回资产生图。</p>}
    </div>
  );
}

/**
 * The set compares objects, not ids. An asset used by two episodes is counted once only if both
 * hold the same object; two copies with equal ids would be listed twice.
 */
const assetsOf = (episodes: StudioEpisode[]) => [...new Set(episodes.flatMap(episode => episode.assets ?? []))];

export function BatchTools({ studio }: StudioProps): VNode {
  const { batchImport } = studio;
  // Unlinked assets are left out, as they have no library image to check yet.
  const unapproved = assetsOf(batchImport.episodes()).filter(asset => isLinked(asset) && !characterImageApproved(asset));
  // Undefined when nothing is left to check, which also hides the button. The button opens this
  // asset only, while its tooltip names all of them and its label gives their number.
  const [first] = unapproved;
  return (
    <>
      <label class="scope" htmlFor="studioBatchScope">
        <span class="label">导入范围</span>
        <Choice
          id="studioBatchScope"
          label="导入范围"
          value={batchImport.scope}
          options={SCOPES}
          disabled={studio.locked()}
          onChange={scope => batchImport.chooseScope(scope)}
        />
      </label>
      {first && (
        <Action
          id="studioBatchIdentityReview"
          studio={studio}
          title={unapproved.map(assetLabel).join('、')}
          run={() => studio.plugins.assets.openAsset(first)}
        >
          {`核对人物一致性（${unapproved.length}）`}
        </Action>
      )}
      <Action
        id="studioBatchImport"
        studio={studio}
        kind={batchImport.isReceived() ? undefined : 'primary'}
        busy={studio.taskOf('batch')?.active}
        run={() => batchImport.run()}
      >
        导入分镜与资产
      </Action>
    </>
  );
}

/** `children`: further buttons of the summary's row. */
export function BatchPreview({ studio, children }: StudioProps & { children?: ComponentChildren }): VNode | null {
  const draft = studio.draft();
  if (!draft) return null;
  const episodes = studio.batchImport.episodes();
  // The summary and the list share this result, so the total always matches the rows shown.
  const assets = assetsOf(episodes);
  // Episodes without shots add nothing. Two episodes with 12 and 8 shots, and three linked assets
  // out of five, give "2 集 · 20 镜 · 3 / 5 项资产已关联图片".
  const shots = episodes.reduce((sum, episode) => sum + (episode.shots?.length ?? 0), 0);
  return (
    <>
      <header class="bar studio-batch-panel">
        <p id="studioBatchSummary" class="summary number">
          {`${episodes.length} 集 · ${shots} 镜 · ${assets.filter(isLinked).length} / ${assets.length} 项资产已关联图片`}
        </p>
        <p class="hint one-line">使用已切好的分镜、资产图片和关联音色，不重复切分。</p>
        <Action id="studioBatchBack" studio={studio} kind="quiet" run={() => studio.navigation.switchStep('assets')}>
          返回资产生图
        </Action>
        {children}
      </header>
      <div class="scroll studio-step batch-preview">
        <section>
          <h3>待导入分镜</h3>
          <ShotList studio={studio} draft={draft} episodes={episodes} />
        </section>
        <section>
          <h3>本次资产</h3>
          <AssetList assets={assets} />
        </section>
      </div>
    </>
  );
}
