// Turns assets into image jobs without paying twice for a picture. Every job has a key made of everything that shapes its
// picture; the keys are saved in the draft before anything is submitted, and the image page keeps at most one job for a key. So a
// run that is repeated or cut off at any point comes back to the same jobs.
import { sha256 } from '../../../../rules/bytes.ts';
import { Failure } from '../../../../rules/failure.ts';
import { extensionOf } from '../../../../rules/media-types.ts';
import { ledgerText } from '../../../../rules/prices.ts';
import { MAX_PROMPT } from '../../../../rules/script/asset-prompts.ts';
import { type StyleRef, styleReference } from '../../../../rules/studio-styles.ts';
import { library, projectMediaFile } from '../../../kit/assets/project-exchange.tsx';
import type {
  DaveduImageComposer,
  ImageReference,
  StudioImageEntry,
  StudioImageOptions,
  StudioImageResult,
} from '../../../kit/contracts/image.ts';
import type { LibraryAsset } from '../../../kit/contracts/projects.ts';
import { changeDraft, remember, type Undo } from '../../../kit/draft-change.ts';
import { siteConfirm } from '../../../kit/site-dialogs.tsx';
import { assetLabel } from '../../core/catalog.ts';
import { studioSettings } from '../../core/settings.ts';
import type { StudioAsset } from '../../core/types.ts';
import { requireDraft } from '../host.ts';
import {
  characterReference,
  invalidateCharacterDependents,
  isCharacterVariant,
  readCharacterReference,
} from './character-reference.ts';
import { hasFailed, IMAGE_FIELDS, imageFields, isComplete, reviewNotice, setImageFields } from './fields.ts';
import { type ImageOperation, requireInCatalog } from './operation.ts';
import type { RunFeedback } from './progress.ts';
import { studioImagePrompt } from './prompts.ts';
import { belongsTo, checkDecodable, readStaged } from './staged.ts';

/**
 * The message for this limit spells out the number, so change both together.
 */
const MAX_JOBS = 300;

export interface ImageRun extends ImageOperation {
  feedback: RunFeedback;
}

/**
 * What is decided about an asset before the user confirms. A Job adds what is only known
 * afterwards: the key and the uploaded reference.
 */
interface Plan {
  asset: StudioAsset;
  result: StudioImageResult | undefined;
  prompt: string;
  base: StudioAsset | undefined;
  /** Part of the job's key, and saved in the asset, so that the next run finds this job. A new value starts a new job. */
  nonce: string | undefined;
}

/** The picture of a base character. It is read and uploaded once per run, even if several versions use it. */
interface Identity {
  /**
   * Made from the base asset's id and a hash of the file's bytes, so the same picture gives the
   * same key even if it is stored somewhere else.
   */
  key: string;
  file: File;
  uploaded?: ImageReference;
}

interface Job extends Plan {
  key: string;
  identity: Identity | undefined;
  reference: ImageReference | null;
}

interface KeyInputs {
  referenceKey: string;
  styleRef: StyleRef | null;
  options: StudioImageOptions;
}

/**
 * The asset's id precedes the hash, so two assets with the same prompt still get separate jobs.
 */
async function jobKey({ asset, result, prompt, base, nonce }: Plan, { referenceKey, styleRef, options }: KeyInputs) {
  const keyOf = async (text: string) => `${asset.id}:${await sha256(text)}`;
  const sameOptions =
    result?.ratio === options.ratio && result.resolution === options.resolution && result.steps === options.steps;
  // An old key may only be kept if nothing it leaves out has changed: the options must equal those
  // of the known result, and there must be no new nonce. Variants always take the new form.
  if (!base && sameOptions && nonce === asset.imageResetNonce) {
    // Keys of earlier versions of the program left the options out.
    const inputs = styleRef ? [prompt, referenceKey, styleRef] : [prompt, referenceKey];
    // Three old forms exist: the bare prompt, [prompt, referenceKey] and [prompt, referenceKey,
    // styleRef]. If one gives the recorded key, that key is kept, so the existing job is found
    // instead of paying for a new one.
    if (asset.imageKey === (await keyOf(styleRef || referenceKey ? JSON.stringify(inputs) : prompt))) return asset.imageKey;
  }
  // The order of this array and of the properties in it shapes the hash. Changing either gives
  // existing assets new keys and so new, paid jobs. Without a nonce the array simply has four
  // parts.
  return keyOf(JSON.stringify([prompt, referenceKey, styleRef, options, ...(nonce ? [nonce] : [])]));
}

/**
 * Runs over the whole selection before a file is read or the user is asked, so one unsuitable
 * asset stops the run while nothing has been spent.
 */
function checkPlan({ asset, prompt, base }: Plan, composer: DaveduImageComposer): void {
  if (!prompt || prompt.length > MAX_PROMPT) throw new Failure(`${asset.name} 的单项与分类提示词合计需 1–2048 字`);
  if ((base || asset.referenceImageKey) && !composer.studioReferenceSupported())
    throw new Failure('当前生图模型不支持参考图，请更换支持参考图的模型');
}

async function readIdentities(
  { host, scope, guard, frame }: ImageRun,
  plans: Plan[],
): Promise<Map<StudioAsset | undefined, Identity>> {
  // The key type includes undefined so that generate() can look up plan.base directly; an asset
  // without a base then finds nothing.
  const identities = new Map<StudioAsset | undefined, Identity>();
  let listed: Promise<LibraryAsset[]> | undefined;
  for (const { asset, base } of plans) {
    if (!base || identities.has(base)) continue;
    const image = await readCharacterReference({
      draft: requireDraft(host),
      asset,
      scope,
      guard,
      staged: readStaged,
      result: version => frame.results().get(version.imageKey),
      // Keeps the promise, not the list: the library is requested at most once per run, and only
      // if a base picture comes from it.
      library: () => (listed ??= library().list({ projectId: scope.projectId })),
      file: media => projectMediaFile(scope.owner, scope.projectId, media),
    });
    if (!image) continue;
    const { blob } = image;
    await checkDecodable(blob);
    const key = `identity:${base.id}:${await sha256(new Uint8Array(await blob.arrayBuffer()))}`;
    identities.set(base, { key, file: new File([blob], assetLabel(base) + extensionOf(blob.type), { type: blob.type }) });
  }
  return identities;
}

function confirmRun(
  count: number,
  price: number,
  { replace, kept, keepsFaces }: Record<'replace' | 'kept' | 'keepsFaces', boolean>,
): Promise<boolean> {
  // Without a known price the cost sentence is left out. With a price of 2 and 3 assets, it states
  // the total for 6.
  const description = [
    kept ? '原图和任务保留，可通过“恢复上一张”切回。' : '',
    '每项生成一张，使用当前模型与参数；可能产生接口费用。',
    price ? `预计费用 ¥${ledgerText(price * count)}。` : '',
    keepsFaces ? '人物新版本会携带基础角色原图，并约束保持五官与体型；完成后请对照确认。' : '已有任务沿用原编号。',
  ].join('');
  const title = `${replace ? '重新生成' : '生成'} ${count} 项资产图片？`;
  return siteConfirm({ variant: 'image', title, description, confirmText: '开始生图' });
}

async function referenceOf(
  { scope, guard, feedback }: ImageRun,
  composer: DaveduImageComposer,
  { asset, base }: Plan,
  identity: Identity | undefined,
): Promise<ImageReference | null> {
  const upload = async (file: File) => {
    const reference = await composer.uploadStudioReference({ ...scope, file });
    guard();
    return reference;
  };
  // For a variant, the base picture is the reference, and the asset's own reference picture isn't
  // used.
  if (base && identity) {
    feedback.note(`正在上传基础角色参考 · ${base.name}`);
    // generate() handles the plans one after another, so the second version of a character finds
    // the address that the first one's upload left here.
    identity.uploaded ??= await upload(identity.file);
    return identity.uploaded;
  }
  const key = asset.referenceImageKey;
  if (!key) return null;
  if (!belongsTo(key, scope, asset.id)) throw new Failure('参考图不属于当前资产，请重新上传');
  const name = asset.referenceImageName || '参考图.png';
  // The stored address is only valid for the file it was made from. If the reference picture was
  // replaced, the keys differ and the new file is uploaded.
  if (asset.referenceUploadKey === key && asset.referenceUploadUrl) return { url: asset.referenceUploadUrl, name };
  const blob = await readStaged(key);
  guard();
  if (!blob) throw new Failure(`${asset.name} 的参考图不在本机，请重新上传`);
  return upload(new File([blob], name, { type: blob.type }));
}

/** Saves the keys in the draft. Returns the number of withdrawn approvals. */
async function recordJobs({ host, feedback, lossOf }: ImageRun, jobs: Job[], replace: boolean): Promise<number> {
  const draft = requireDraft(host);
  // Remembered before `record` changes anything. The array grows further while `record` runs, and
  // changeDraft holds the same array, so the withdrawn approvals can be undone too.
  const undos: Undo[] = jobs.map(({ asset }) => remember(asset, ...IMAGE_FIELDS, 'previousImage', 'imageResetNonce'));
  const record = () => {
    let withdrawn = 0;
    for (const { asset, key, prompt, identity, nonce } of jobs) {
      // The asset may itself be the base of other versions, whose approvals end with its old
      // picture.
      const dependents = invalidateCharacterDependents(draft, asset);
      undos.push(dependents.undo);
      withdrawn += dependents.count;
      if (replace) {
        // Must come before the fields are cleared. A deleted picture isn't kept, so an older
        // previous picture stays available.
        if (lossOf(asset) !== 'deleted') asset.previousImage = imageFields(asset);
        setImageFields(asset, {});
      }
      asset.imageKey = key;
      asset.imagePrompt = prompt;
      // Without the saved nonce, the next run would compute another key and miss this job.
      if (nonce) asset.imageResetNonce = nonce;
      if (!identity) continue;
      asset.identityGenerationReference = identity.key;
      // The approval belonged to an earlier picture; the new one must be compared with the base
      // again.
      delete asset.identityApprovedImage;
    }
    feedback.note('正在保存生图任务…');
    return withdrawn;
  };
  return changeDraft(undos, record, host.save);
}

async function submit({ scope }: ImageRun, composer: DaveduImageComposer, jobs: Job[], inputs: Omit<KeyInputs, 'referenceKey'>) {
  const { styleRef, options } = inputs;
  const entries: StudioImageEntry[] = [];
  const ids: string[] = [];
  for (const { asset, result, key, prompt, reference } of jobs) {
    // If the failed job has the same key, it is retried by its id, since submitting the key again
    // would concern the same job. A changed prompt, option or nonce gives another key and
    // therefore a new entry.
    if (result?.error && result.key === key) ids.push(result.id);
    else entries.push({ key, name: assetLabel(asset), kind: asset.kind, prompt, reference, ...(styleRef && { styleRef }) });
  }
  if (entries.length) await composer.generateStudioAssets({ ...scope, entries, ratio: options.ratio, options });
  if (ids.length) await composer.retryStudioImages({ ...scope, ids });
}

/** Makes pictures for the chosen assets that have none yet. With `replace`, also for assets that already have one. */
export async function generate(run: ImageRun, chosen: readonly StudioAsset[], replace = false): Promise<void> {
  // The order carries the guarantees: check and read first, then ask the user, then upload, then
  // save the keys, and only then submit. guard() follows the long waits, so that a change of
  // account or project stops the run before the next step.
  const { host, guard, frame, feedback } = run;
  requireInCatalog(host, chosen);
  if (!chosen.length) throw new Failure('请先提取或关联资产');
  const composer = await frame.composer();
  guard();

  const results = frame.results();
  // A pending job is left alone even with `replace`; the rest depends on whether there is a
  // picture to look at.
  const targets = chosen.filter(asset => {
    const result = results.get(asset.imageKey);
    return !result?.pending && (replace || !isComplete(asset, result));
  });
  if (targets.length > MAX_JOBS) throw new Failure('一次最多生成 300 项，请选择章节或分类缩小范围');
  const deleted = chosen.filter(asset => run.lossOf(asset) === 'deleted').length;
  // Assets whose picture was deleted can still count as complete, so the user is told to open them
  // instead of hearing that they have pictures.
  if (!targets.length && deleted) return host.message(`${deleted} 项资产的图片已删除，请点开这些资产，重新生成或另选图片。`);
  if (!targets.length) return host.message('所选资产已有图片或正在生成，可查看原任务或存入资产库。');

  const draft = requireDraft(host);
  const { ratio } = studioSettings(draft);
  const options = composer.studioOptions(ratio);
  if (!options.size) throw new Failure(`当前生图模型或清晰度不支持剧本画幅 ${ratio}，请调整画幅或清晰度后重试`);
  const plans = targets.map((asset): Plan => {
    const result = results.get(asset.imageKey);
    const base = characterReference(draft, asset);
    // When a character version's picture has failed, make a new job instead of a retry: the uploaded base picture may have
    // expired.
    const isNew = replace || result?.expired || (base && result?.error);
    // Otherwise the old nonce is kept on purpose: the same inputs then give the same key and lead
    // back to the recorded job.
    const nonce = isNew ? crypto.randomUUID() : asset.imageResetNonce;
    return { asset, result, prompt: studioImagePrompt(draft, asset), base, nonce };
  });
  for (const plan of plans) checkPlan(plan, composer);
  const identities = await readIdentities(run, plans);

  feedback.note('请确认本次生图数量与费用');
  // The promise that the old pictures can be restored is only made if none of the chosen assets
  // has lost its picture.
  const question = { replace, kept: replace && !chosen.some(run.lossOf), keepsFaces: identities.size > 0 };
  // Up to here nothing was uploaded, saved or submitted, so declining leaves no trace in the
  // draft.
  if (!(await confirmRun(plans.length, composer.studioPrice(), question))) return host.message('');
  guard();

  const inputs = { styleRef: styleReference(draft), options };
  const jobs: Job[] = [];
  for (const plan of plans) {
    const identity = identities.get(plan.base);
    const reference = await referenceOf(run, composer, plan, identity);
    // The key uses the lasting key of the reference, not its upload address. Uploading the same
    // file again therefore doesn't change the job's key.
    const key = await jobKey(plan, { ...inputs, referenceKey: identity?.key ?? plan.asset.referenceImageKey ?? '' });
    jobs.push({ ...plan, key, identity, reference });
  }
  guard();
  // If the program stops between this step and submit(), the draft already names the jobs, and the
  // next run computes the same keys for unchanged inputs.
  const withdrawn = await recordJobs(run, jobs, replace);
  guard();
  await submit(run, composer, jobs, inputs);
  guard();

  const next = identities.size ? '新版本完成后请对照基础角色图确认人物一致性。' : '完成后存入资产库。';
  host.message(`生图任务已保存，进度和图片会自动更新。${next}${reviewNotice(withdrawn)}`);
  run.tell('生图任务已保存');
}

export async function retryFailed(run: ImageRun, chosen: readonly StudioAsset[]): Promise<void> {
  const { host, scope, frame } = run;
  const composer = await frame.composer();
  run.guard();
  const results = frame.results();
  // An asset that shows a staged or library picture isn't a target, even if its last job failed.
  const targets = chosen.filter(asset => hasFailed(asset, results.get(asset.imageKey)));
  if (!targets.length) return host.message('当前范围没有已确认失败的图片。');
  // One variant sends the whole selection through generate(), which asks for confirmation. There
  // the variants get new jobs, while the others are still retried by id if their key is unchanged.
  if (targets.some(isCharacterVariant)) return generate(run, targets);
  run.feedback.prepare(targets, `正在重试 ${targets.length} 项失败图片…`);
  const ids = targets.flatMap(asset => results.get(asset.imageKey)?.id ?? []);
  const { retried, failed } = await composer.retryStudioImages({ ...scope, ids });
  run.guard();
  // Some retries can be refused while others start; the reasons are added to the message, and the
  // second argument tells the host that there were failures.
  host.message(`已创建 ${retried} 项重试任务。${failed.length ? ` ${failed.join('；')}` : ''}`, failed.length > 0);
}
