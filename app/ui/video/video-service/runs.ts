// Prepares queued shots before they are paid: checks whether they can be generated, and uploads their references.
import { pool } from '../../../rules/queue.ts';
import { relayDependency } from '../../../rules/workflow/video-outputs.ts';
import { validateRouteCatalog } from '../../../rules/workflow/video-route.ts';
import type { VideoReference, WorkflowVideoJob, WorkflowVideoRun } from '../../../rules/workflow/video-run.ts';
import { nextVideoSettings } from '../../../rules/workflow/video-run.ts';
import { validateContinuityModel, validateVideoSettings } from '../../../rules/workflow/video-settings.ts';
import type { LibraryAsset } from '../../kit/contracts/projects.ts';
import type { WorkflowVideoService } from '../../kit/contracts/video.ts';
import { extractRelayFrame, isVersionedContent, readCharacterAudio } from '../../kit/media/continuity-media.ts';
import { installPackageCache } from '../../kit/projects/package-cache.ts';
import { assetToFile } from '../assets/asset-file.ts';
import { factsOf } from '../failure.ts';
import { validateTaskModelCatalog, validateTaskReferenceCapabilities } from '../models/checks.ts';
import { throwUnlessSignedIn, whileSignedIn, ownedRequest, ready, refused, requireSession } from './account.ts';
import { serviceModel, videoServiceCatalog } from './catalog.ts';
import { uploadReference } from './upload.ts';

type Service = WorkflowVideoService;

const preparations = pool(2);
/**
 * Holds promises rather than results, so that overlapping calls for the same owner and project
 * wait for one installation.
 */
const packageCaches = new Map<string, Promise<unknown>>();

/** Returns null if the asset no longer exists. */
export async function readAsset(owner: string, id: string): Promise<LibraryAsset | null> {
  try {
    // The await inside the try is needed: without it a rejected request would bypass the catch
    // below.
    return (await ownedRequest<{ asset?: LibraryAsset }>(owner, `/api/library/assets/${encodeURIComponent(id)}`)).asset ?? null;
  } catch (error) {
    // Only 404 and 410 mean that the asset is gone. An error without a status counts as 0 and is
    // thrown on, so a network failure isn't mistaken for a deletion.
    if ([404, 410].includes(factsOf(error).status ?? 0)) return null;
    throw error;
  }
}

/**
 * Checks the jobs in order and throws at the first that can't be generated; otherwise returns the
 * catalog it checked against. Nothing is uploaded here.
 */
export const verify: Service['verify'] = async run => {
  const { owner, projectId, scope } = run;
  await ready(owner);
  await requireSession(owner, '当前账号与队列不一致，已暂停');
  const catalog = await videoServiceCatalog(owner);
  for (const job of run.jobs) {
    // A scope that isn't an array means that the whole run is wanted.
    const inScope = !Array.isArray(scope) || scope.includes(job.index);
    // A job that already has a request is skipped along with the finished ones, so its settings
    // aren't judged again.
    if (!inScope || job.state === 'succeeded' || job.state === 'failed' || job.request) continue;
    const { maxImages, requiresMedia } = validateVideoSettings(nextVideoSettings(run, job), catalog.models, job);
    const { error } = relayDependency(run, job);
    if (error) throw refused(error);
    // The audio itself is discarded. Reading it only shows that it is available before the run
    // goes on.
    for (const voice of job.shot?.voices ?? []) await whileSignedIn(owner, readCharacterAudio(voice, owner, projectId));
    // A limit of null means no limit. With a limit of 4, a job with 5 references is refused.
    if (maxImages !== null && job.refs.length > maxImages) throw refused(`第 ${job.index} 段超过模型参考图上限 ${maxImages} 张`);
    // A job that continues another shot may have no references of its own, because prepareRelay
    // adds a frame of the source video as its image.
    if (requiresMedia && !job.refs.length && !job.shot?.continuityFrom)
      throw refused(`第 ${job.index} 段缺少此模型要求的参考图片`);
  }
  return catalog;
};

export const validateRoute: Service['validateRoute'] = async (request, run, job) =>
  validateRouteCatalog(run, job, request, (await videoServiceCatalog(run.owner)).models);

export const prepare: Service['prepare'] = async (refs, { owner, projectId }) => {
  await ready(owner);
  const cache = `${owner}:${projectId}`;
  if (!packageCaches.has(cache)) packageCaches.set(cache, installPackageCache(owner, projectId));
  // A failed installation is forgotten, so the next call tries again instead of meeting the same
  // rejected promise.
  await packageCaches.get(cache)?.catch(error => {
    packageCaches.delete(cache);
    throw error;
  });

  const prepareOne = async ({ id, name, version, frameRole }: (typeof refs)[number]): Promise<VideoReference> => {
    const asset = await readAsset(owner, id);
    // The version must match exactly, newer ones included, because the caller asked for that
    // content. A missing asset is refused here too.
    if (asset?.projectId !== projectId || asset.version !== version)
      throw refused(`素材“${name}”的归属或版本已变化，请重新整理本批提示词`, 409);
    if (!isVersionedContent(asset.dataUrl)) throw refused('项目素材地址无效');
    const file = await assetToFile({ ...asset, localSaved: true });
    const upload = await uploadReference(owner, file, 'image', '参考图片上传未返回有效地址');
    return { id, assetId: id, name, ...upload, ...(frameRole && { frameRole }) };
  };
  // Wait for all uploads before reporting a failure, so that none of them is still running afterwards.
  const outcomes = await Promise.allSettled(refs.map(ref => preparations.run(undefined, () => prepareOne(ref))));
  throwUnlessSignedIn(owner);
  // Results keep the order of refs, whichever upload ends first. If several fail, the first in
  // that order is thrown, not the earliest in time.
  return outcomes.map(outcome => {
    if (outcome.status === 'rejected') throw outcome.reason;
    return outcome.value;
  });
};

/**
 * Makes the opening image for a job that continues another shot, from a frame of that shot's saved
 * video. Without a usable source it throws the reason that relayDependency gives.
 */
async function prepareRelay(job: WorkflowVideoJob, run: WorkflowVideoRun) {
  const { owner, projectId } = run;
  const { source, error, waiting } = relayDependency(run, job);
  if (!source) throw refused(error ?? waiting ?? '');
  const { saved } = source;
  const asset = await readAsset(owner, saved.id);
  // Version and address must both equal what the run recorded. Otherwise the frame could come from
  // a different video than the one the run saved.
  const same = asset?.version === saved.version && asset?.dataUrl === saved.dataUrl;
  if (!same || asset?.projectId !== projectId || asset.kind !== 'video') throw refused('接力来源视频归属或版本已变化', 409);
  const { blob, time } = await extractRelayFrame(saved);
  const file = new File([blob], 'relay-frame.png', { type: 'image/png' });
  const image: VideoReference = {
    id: `relay-${saved.id}`,
    name: '衔接首帧',
    ...(await uploadReference(owner, file, 'image', '接力首帧上传未返回有效地址')),
    ...(job.shot?.relayMode === 'native' && { frameRole: 'first_frame' }),
  };
  // Records which shot, asset version and moment the frame was taken from.
  return { images: [image], relay: { shotId: source.shot?.id ?? '', assetId: saved.id, version: saved.version, time } };
}

export const prepareContinuity: Service['prepareContinuity'] = async (job, run) => {
  const { owner, projectId } = run;
  await ready(owner);
  const { model } = nextVideoSettings(run, job);
  const voices = job.shot?.voices ?? [];
  // The checks on the model come before the first upload, so a job that the model can't take fails
  // without sending files.
  validateTaskModelCatalog(model);
  const clips = voices.map(({ id, name }) => ({ id, name, type: 'audio' as const }));
  validateTaskReferenceCapabilities(model, job.refs, clips);
  validateContinuityModel(job, serviceModel(model));

  const media: VideoReference[] = [];
  for (const voice of voices) {
    const { id, name, characterName, fileName, mimeType } = voice;
    const file = new File([await readCharacterAudio(voice, owner, projectId)], fileName, { type: mimeType });
    const upload = await uploadReference(owner, file, 'audio', '人物音频上传未返回有效地址');
    media.push({ id, characterName, name: `${characterName} · ${name}`, ...upload });
  }
  // The relay is prepared after the voices. A job that continues nothing gets the same shape, with
  // no images and a null relay.
  return { media, ...(job.shot?.continuityFrom ? await prepareRelay(job, run) : { images: [], relay: null }) };
};
