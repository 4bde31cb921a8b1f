/*
 * Refuses a video before anything is paid if its settings or references don't fit the chosen
 * model, and estimates the price of one attempt. The main check goes from the submission interval
 * to the model's catalog status, then to the settings, and last to the references if a job is
 * given. The first violated rule throws a 422 failure, so the order decides which message the user
 * sees. Price estimation is separate: it reports an unknown price as null instead of throwing.
 */
import { Failure } from '../failure.ts';
import { billingUnit } from '../prices.ts';
import { own } from '../records.ts';
import type { VideoRunSettings, VideoServiceModel, WorkflowVideoJob } from './video-run.ts';

/** Checks before payment that the model supports a video's settings and references. */

type Job = Pick<WorkflowVideoJob, 'refs' | 'shot'>;

const refused = (message: string) => new Failure(message, { status: 422 });
const notSubmitted = (message: string, code: string) =>
  new Failure(`${message}；视频尚未提交`, { status: 422, code, videoSubmitted: false, preSubmitValidation: true });

/**
 * A status that isn't listed here, such as "ready", doesn't stop the checks.
 */
const UNREADY: Record<string, [message: string, code: string]> = {
  unavailable: ['当前模型目录同步失败，请刷新模型列表后重试', 'model_catalog_unavailable'],
  loading: ['当前模型正在加载，请稍候', 'model_catalog_loading'],
  incomplete: ['当前模型参数尚未完整确认，请联系管理员处理', 'model_capabilities_unknown'],
};

/** Returns the pause between two submissions, in milliseconds. */
export function videoSubmissionInterval({ submissionInterval: seconds = 1.5 }: VideoRunSettings): number {
  // The finite check is needed for NaN, which would pass both comparisons. Both 0 and 3600 are
  // allowed.
  if (!Number.isFinite(seconds) || seconds < 0 || seconds > 3600) throw refused('提交间隔须为 0–3600 秒');
  return seconds * 1000;
}

/**
 * Only asks whether a limit is known; comparing the count with it is left to the caller. A count
 * of 0 passes in any case.
 */
export function requireKnownLimit(label: string, count: number, most: number | null, leftToSupplier: boolean): void {
  // Leaving the limit to the supplier helps only if none is stated. A malformed one such as -1 or
  // 2.5 still counts as unknown.
  const known = most === null || most === undefined ? leftToSupplier : Number.isSafeInteger(most) && most >= 0;
  if (count > 0 && !known) throw refused(`当前模型的参考${label}能力尚未确认，请刷新模型列表或联系管理员`);
}

export function validateContinuityModel({ refs, shot }: Job, model: VideoServiceModel): void {
  const { maxImages, maxAudios, referenceLimitPolicy: policy } = model;
  const voices = shot?.voices?.length ?? 0;
  const relays = Boolean(shot?.continuityFrom);
  const native = relays && shot?.relayMode === 'native';
  // Every image counts towards the maximum, whatever its role. With one plain ref, one last frame
  // and a native relay, count is 2 + 1 = 3, while ordinary below is just 1.
  const count = refs.length + Number(relays);
  if (model.capabilitiesSource === 'live') {
    const ordinary = refs.filter(ref => !ref.frameRole).length + Number(relays && !native);
    requireKnownLimit('图片', ordinary, maxImages, model.supportsImages === true && policy.image === 'provider');
    requireKnownLimit('音频', voices, maxAudios, model.supportsAudio && policy.audio === 'provider');
  }
  const has = (role: string) => refs.some(ref => ref.frameRole === role);
  // The first operand keeps two unset ids from counting as the same picture.
  if (shot?.firstFrameId && shot.firstFrameId === shot.lastFrameId) throw refused('首帧和尾帧请选择不同图片');
  if (shot?.firstFrameId && native) throw refused('已有原生接力首帧，不能再指定另一张首帧');
  if ((has('first_frame') || native) && !model.supportsFirstFrame)
    throw refused('当前模型未声明原生首帧能力，请换模型或使用普通参考接力');
  if (has('last_frame') && !model.supportsLastFrame) throw refused('当前模型未声明原生尾帧能力，请换模型或取消尾帧绑定');
  if (voices && !model.supportsAudio) throw refused('当前模型不支持人物参考音频，请换模型或取消本镜音频绑定');
  // Without a stated limit the count is compared with itself, so it can't exceed it. The image
  // check below works the same way.
  if (voices > (maxAudios ?? voices)) throw refused(`人物音频超出模型上限 ${maxAudios} 条`);
  if (count > (maxImages ?? count)) throw refused(`参考图与接力首帧共 ${count} 张，超出模型上限 ${maxImages} 张`);
  if (model.requiresMedia && !count) throw refused('当前模型要求参考图片');
}

/** Checks the settings, and returns the model that they name. */
export function validateVideoSettings(
  settings: VideoRunSettings,
  models: readonly VideoServiceModel[],
  job?: Job,
): VideoServiceModel {
  // Called only for its range check; the result isn't used.
  videoSubmissionInterval(settings);
  const model = models.find(({ id }) => id === settings.model);
  if (!model) throw refused('所选视频模型已下线，请重新选择');
  const unready = own(UNREADY, model.catalogStatus ?? '');
  if (unready) throw notSubmitted(...unready);
  const { durations, ratios, variants } = model;
  // Without this step, an empty list would be reported below as an unsupported setting, although
  // the model's abilities are simply not known yet.
  if (model.capabilitiesSource === 'live' && !(durations.length && ratios.length && variants.length))
    throw notSubmitted('当前模型的时长、比例或分辨率尚未确认，请刷新模型列表或联系管理员', 'model_capabilities_unknown');
  const hasResolution = variants.some(({ resolution }) => resolution === settings.resolution);
  if (!durations.includes(settings.duration) || !ratios.includes(settings.ratio) || !hasResolution)
    throw refused('当前时长、比例或分辨率不受所选模型支持');
  if (![0, 1, 2].includes(settings.retries)) throw refused('自动重试次数须为 0–2');
  if (job) validateContinuityModel(job, model);
  return model;
}

/** Returns the estimated price of one attempt, or null if the catalog has no price. */
export function attemptPrice(settings: VideoRunSettings, models: readonly VideoServiceModel[]): number | null {
  const model = models.find(({ id }) => id === settings.model);
  // NaN stands for a missing model, resolution or price alike, so one finite check covers all
  // three.
  const price = model?.variants.find(({ resolution }) => resolution === settings.resolution)?.price ?? Number.NaN;
  // A price of 0 is valid and returned as 0, so callers must compare with null instead of testing
  // for a falsy value.
  if (!Number.isFinite(price) || price < 0) return null;
  return price * billingUnit(model?.billingMode).quantity(settings.duration);
}
