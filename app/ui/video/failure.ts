import { Failure, type FailureFields } from '../../rules/failure.ts';

/** What an error of the video page contains besides its message. */
interface VideoFailureFields extends FailureFields {
  /** The task's id from the reply. A refusal can contain one, too. */
  taskId?: string;
  /** True if the request itself succeeded, but the reply reports a failed generation. */
  generationFailed?: boolean;
  stage?: string;
  referenceIndex?: number | null;
  elapsedMs?: number | null;
  referenceReadStage?: string;
  referenceReadAttempts?: number;
  referenceReadBytes?: number;
  /** The network error's code, as the main process names it. */
  networkCode?: string;
  /** Why the main process could not prepare the request. */
  reasonCode?: string;
  /** The status with which the cloud refused a step of that preparation. */
  preparationStatus?: number;
  /** The library asset that couldn't be read or uploaded. */
  assetId?: string;
}

export class VideoFailure extends Failure {
  declare taskId?: string;
  declare generationFailed?: boolean;
  declare stage?: string;
  declare referenceIndex?: number | null;
  declare elapsedMs?: number | null;
  declare referenceReadStage?: string;
  declare referenceReadAttempts?: number;
  declare referenceReadBytes?: number;
  declare networkCode?: string;
  declare reasonCode?: string;
  declare preparationStatus?: number;
  declare assetId?: string;

  constructor(message: string, fields: VideoFailureFields = {}) {
    super(message, fields);
  }
}

/** Lets callers read these fields from any thrown value. Each of them may be missing. */
export const factsOf = (error: unknown): VideoFailureFields =>
  typeof error === 'object' && error !== null ? (error as VideoFailureFields) : {};

const NOT_SUBMITTED = '视频尚未提交';

export const saysNothingWasSent = (text: string): boolean => text.includes(NOT_SUBMITTED);

/** A refusal before anything was sent: the task ends as not submitted and nothing is charged. */
export const refusal = (text: string, code?: string, more: VideoFailureFields = {}): VideoFailure =>
  new VideoFailure(saysNothingWasSent(text) ? text : `${text}；${NOT_SUBMITTED}`, {
    ...more,
    ...(code ? { code } : {}),
    videoSubmitted: false,
    preSubmitValidation: true,
  });
