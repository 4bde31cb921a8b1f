// Turns the storyboard into what the batch runner needs: each shot's text, and its pictures and voices from the library. The
// batch runs unattended and every shot is paid, so the hand-over stops here if something is unfinished, outdated or ambiguous.
import { crc32 } from '../../../../rules/bytes.ts';
import { Failure } from '../../../../rules/failure.ts';
import { usable } from '../../../../rules/library-items.ts';
import { studioPromptText } from '../../../../rules/prompt-display.ts';
import { sameAsset } from '../../../../rules/script/asset-identity.ts';
import { storedKeys } from '../../../../rules/stored-keys.ts';
import { customStyleText, styleReference } from '../../../../rules/studio-styles.ts';
import type { StudioBatchPayload, StudioBatchShot } from '../../../kit/contracts/batch.ts';
import type { LibraryAsset } from '../../../kit/contracts/projects.ts';
import { openPage } from '../../../kit/page/frame-client.ts';
import { stored } from '../../../kit/stored.ts';
import { needsScriptPreparation } from '../../core/adaptation.ts';
import { voiceDirection } from '../../core/asset-profile.ts';
import { studioAssetsReady, studioStale } from '../../core/batches.ts';
import { appearanceAssets, assertSingleVersions, assetLabel, bindSharedAssets } from '../../core/catalog.ts';
import { studioEpisodeSceneContexts } from '../../core/scene-context.ts';
import { assertCompleteSegments } from '../../core/segments.ts';
import { studioSettings } from '../../core/settings.ts';
import { checkStudioManualReferences, studioReferenceDelivery, studioShotReferences } from '../../core/shot-references.ts';
import type { NovelScriptDraft, StudioAsset, StudioEpisode, StudioShot } from '../../core/types.ts';
import { characterImageApproved } from '../images/character-reference.ts';
import { matchStudioShotAssetsWithContext } from './shot-assets.ts';

/**
 * Limits one shot, both before and after the voice directions are added. Like the limit for the
 * whole batch, it counts UTF-16 units as `length` does, not bytes.
 */
const MAX_SHOT_TEXT = 10_000;
const MAX_SHOTS = 2000;
const MAX_TEXT = 500_000;

/** An asset with its picture and its voice from the library. */
interface BoundAsset extends StudioAsset {
  /**
   * Undefined if the asset has no library picture, if a newer picture is still staged, or if the
   * item isn't usable in this project.
   */
  stored?: LibraryAsset;
  /**
   * Only looked up for characters.
   */
  voice?: LibraryAsset;
}

interface HandOverOptions {
  /**
   * Together with `projectId`, this selects the inbox that `sendStudioBatch` writes to.
   */
  owner: string;
  projectId: string;
  /** By default, an asset without a library image is refused. With this option, it is listed in `missingImages`. */
  allowMissingImages?: boolean;
}

/**
 * Returns the shots of an episode only if its script, storyboard and assets are all ready. The
 * first check that fails decides which message the user sees.
 */
function finishedShots(draft: NovelScriptDraft, episode: StudioEpisode): StudioShot[] {
  const { title, shots = [], shotBatch } = episode;
  if (needsScriptPreparation(episode)) throw new Failure(`${title} 的剧本尚未确认`);
  const unfinished = `${title} 的分镜尚未完成或已变化`;
  // Only an explicit `false` counts as incomplete here. An episode without `shotBatch` goes on to
  // the next checks.
  if (!shots.length || shotBatch?.complete === false) throw new Failure(unfinished);
  // Names the button that fits the way in which the shots were made, as the message sends the user
  // there.
  const remedy = shotBatch?.method === 'manual' ? '手动切分镜' : '生成本集分镜';
  if (studioStale(shotBatch, episode, draft)) throw new Failure(`${unfinished}，请在“导入网文/剧本”中点击“${remedy}”`);
  assertCompleteSegments(shots);
  if (!studioAssetsReady(episode, draft))
    throw new Failure(`${title} 的资产尚未完成提取或已变化，请在“管理本集资产”中点击“提取本集全部资产”`);
  return shots;
}

/**
 * Takes the first text that isn't blank: the video field, then the prompt, then the shot's slice
 * of the script. A video field with only spaces is therefore skipped. The custom video style
 * follows on its own line, if there is one.
 */
function shotText(draft: NovelScriptDraft, shot: StudioShot): string {
  const description = studioPromptText(shot.prompt);
  const text = shot.fields?.video?.trim() || (description.trim() ? description : shot.text);
  return [text, customStyleText(draft, 'video')].filter(Boolean).join('\n');
}

/** The library id of the asset's picture, or undefined while its current picture isn't saved in the library yet. */
const libraryPicture = (asset: StudioAsset) => (asset.stagedImageKey ? undefined : asset.libraryId);

/** A checksum of what the batch runner gets of an episode and the user can still change. */
export function deliveredContent(draft: NovelScriptDraft, { shots = [], assets = [] }: StudioEpisode): number {
  // Each item is paired with its asset's id, so moving a picture from one asset to another changes
  // the checksum. Absent items are filtered out below.
  const media = assets.flatMap(asset => [libraryPicture(asset), asset.voiceId].map(item => item && [asset.id, item]));
  // JSON writes a missing `assetIds` as null and an empty one as [], so "no choice" and "no
  // assets" give different contents.
  const texts = shots.map(shot => [shotText(draft, shot), shot.assetIds]);
  // The voice direction is included because it also carries settings such as the speed, which the
  // voice's id doesn't show.
  const content = JSON.stringify([texts, media.filter(Boolean), voiceDirection(assets), styleReference(draft)]);
  return crc32(new TextEncoder().encode(content));
}

interface ShotPlace {
  draft: NovelScriptDraft;
  episode: StudioEpisode;
  assets: BoundAsset[];
  /**
   * The scene headings that apply to this shot. Undefined is treated like an empty list when
   * assets are matched.
   */
  headings: readonly string[] | undefined;
  allowMissingImages: boolean;
}

/** The text to deliver, and the assets that the shot shows. */
function bindShot(shot: StudioShot, place: ShotPlace): { text: string; shown: BoundAsset[] } {
  const { assets } = place;
  // Undefined means that the user made no choice, and an empty list means that the shot shows no
  // assets. The checks below depend on this difference.
  const { assetIds: chosen } = shot;
  const refusal = (reason: string) => new Failure(`${place.episode.title} / ${shot.title} ${reason}`);
  if (shot.request) throw new Failure('分镜还有待确认请求，请先查询');
  const text = shotText(place.draft, shot);
  if (!text.trim() || text.length > MAX_SHOT_TEXT) throw refusal('需 1–10000 字，请编辑后再导入批量');
  // Without this check, the filter below would silently drop a deleted asset and the shot would go
  // out without it.
  if (chosen?.some(id => !assets.some(asset => asset.id === id))) throw refusal('的关联资产已删除，请重新选择');

  // A manual choice is taken as it is, in the order of the episode's assets. Otherwise the names
  // in the text decide, and this can throw if names overlap.
  const shown = chosen
    ? assets.filter(asset => chosen.includes(asset.id))
    : matchStudioShotAssetsWithContext(assets, text, shot.text, place.headings);
  const mentions = studioShotReferences(assets, text);
  checkStudioManualReferences(shown, mentions);
  for (const asset of shown) {
    if (!asset.stored && !place.allowMissingImages) throw new Failure(`${assetLabel(asset)} 还没有可用的资产库图片，请完成入库`);
    if (asset.voiceId && !asset.voice) throw new Failure(`${assetLabel(asset)} 的音色不可用，请重新关联`);
  }
  assertSingleVersions(shown);
  // Compares each shown asset with the ones before it, so each pair is checked once. If 阿雪 has the
  // alias 林雪, the text 林雪 matches both assets, and only the user can tell which is meant. A manual
  // choice has already answered this.
  if (!chosen && shown.some((asset, index) => shown.slice(0, index).some(earlier => sameAsset(earlier, asset))))
    throw refusal('有同名或别名歧义，请手动选择本镜资产版本');
  // An asset without a library picture is skipped, since no picture of it is delivered that could
  // need approval.
  const unapproved = shown.find(asset => asset.stored && !characterImageApproved(asset));
  if (unapproved) throw new Failure(`「${assetLabel(unapproved)}」尚未确认人物一致性，请打开该资产对照基础角色图并确认`);

  const delivered = [studioReferenceDelivery(text, mentions), voiceDirection(shown)].filter(Boolean).join('\n\n');
  if (delivered.length > MAX_SHOT_TEXT) throw refusal('加上声音参考后超过 10000 字，请精简参考文本');
  return { text: delivered, shown };
}

function selectionOf(shown: BoundAsset[]): StudioBatchShot['selection'] {
  // The set compares objects, which works because all bound assets take their items from the same
  // two maps. If two characters share a voice, the shot lists it once.
  const items = new Set(shown.flatMap(asset => [asset.stored, asset.voice]).filter(item => !!item));
  return [...items].map(item => ({ assetId: item.id, name: item.name }));
}

/** Maps each voice to its character. A voice that several characters share is left out. */
function voiceRolesOf(assets: Iterable<BoundAsset>): Record<string, string> {
  const speakers = new Map<string, Set<string>>();
  // Collects names rather than assets, so several versions of one character count as a single
  // speaker.
  for (const { voice, name } of assets) if (voice) speakers.set(voice.id, new Set(speakers.get(voice.id)).add(name));
  return Object.fromEntries([...speakers].filter(([, names]) => names.size === 1).map(([id, names]) => [id, [...names].join()]));
}

/**
 * Builds the payload without storing or sending it. One refused shot stops the whole hand-over, so
 * there is never a payload with only some of the shots.
 */
export function studioBatchPayload(
  draft: NovelScriptDraft,
  episodes: readonly StudioEpisode[],
  library: readonly LibraryAsset[],
  { owner, projectId, allowMissingImages = false }: HandOverOptions,
): StudioBatchPayload {
  // Runs before the episodes' assets are read below.
  bindSharedAssets(draft);
  if (!episodes.length) throw new Failure('请先完成分镜切分');
  // The key type allows undefined, so an asset without a picture or voice can be looked up
  // directly and simply finds nothing.
  const itemsOf = (type: 'image' | 'audio') =>
    new Map<string | undefined, LibraryAsset>(
      library.filter(item => usable(item, { projectId, type })).map(item => [item.id, item]),
    );
  const [images, voices] = [itemsOf('image'), itemsOf('audio')];
  const styleRef = styleReference(draft);
  const shots: StudioBatchShot[] = [];
  /** The assets that the shots show, with the title of the episode. Each episode has its own copies of the assets. */
  const used = new Map<BoundAsset, string>();

  for (const episode of episodes) {
    const storyboard = finishedShots(draft, episode);
    // The copies keep the library items out of the draft. All shots of an episode share the same
    // copies, which `used` relies on to recognize an asset again.
    const assets: BoundAsset[] = appearanceAssets(draft, episode).map(asset => ({
      ...asset,
      stored: images.get(libraryPicture(asset)),
      voice: asset.kind === 'character' ? voices.get(asset.voiceId) : undefined,
    }));
    const headings = studioEpisodeSceneContexts(episode);
    for (const shot of storyboard) {
      const { text, shown } = bindShot(shot, { draft, episode, assets, headings: headings.get(shot.id), allowMissingImages });
      // An asset shown in three shots of one episode is recorded once. If it appears in two
      // episodes, it is recorded for each of them.
      for (const asset of shown) used.set(asset, episode.title);
      const title = `${episode.title} · ${shot.title}`;
      // Without any assets and without a choice by the user, the batch may choose for itself. An
      // empty choice is still a choice, so it prevents this.
      const automatic = !assets.length && !shot.assetIds;
      shots.push({
        title,
        text,
        ...(styleRef && { styleRef }),
        selection: selectionOf(shown),
        ...(automatic && { automatic }),
      });
    }
  }
  // The total counts the delivered texts without the titles. Exactly 2,000 shots or 500,000
  // characters still pass.
  if (shots.length > MAX_SHOTS || shots.reduce((sum, shot) => sum + shot.text.length, 0) > MAX_TEXT)
    throw new Failure('本次批量过大，请按集导入（最多 2000 镜、50 万字）');

  // Can only have entries if missing images are allowed, because otherwise `bindShot` has already
  // thrown.
  const missingImages = [...used]
    .filter(([asset]) => !asset.stored)
    .map(([asset, episode]) => ({ episode, name: assetLabel(asset) }));
  return {
    id: crypto.randomUUID(),
    owner,
    projectId,
    name: draft.name || '剧本分镜',
    shots,
    ratio: studioSettings(draft).ratio,
    ...(allowMissingImages && { missingImages }),
    voiceRoles: voiceRolesOf(used.keys()),
    createdAt: Date.now(),
  };
}

/** Leaves the payload in the batch runner's inbox and goes to the video page. */
export function sendStudioBatch(payload: StudioBatchPayload): void {
  // There is one inbox for each owner and project. A waiting payload is never overwritten, so it
  // has to be received before the next one can be sent.
  const inbox = stored(storedKeys.studioBatchTransfer(payload.owner, payload.projectId));
  if (inbox.get()) throw new Failure('还有一份待接收的批量导入，请先打开批量挂机完成接收');
  // The page only changes after the payload is stored. If storing fails, the user stays here and
  // sees the reason.
  if (!inbox.set(JSON.stringify(payload))) throw new Failure('本机草稿空间不足，批量内容尚未发送');
  openPage(`/?project=${encodeURIComponent(payload.projectId)}#generate`);
}
