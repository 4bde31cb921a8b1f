import { Failure } from '../../rules/failure.ts';

/** A failed update with a text for the user. */
export class UpdateFailure extends Failure {
  constructor(
    readonly updateMessage: string,
    /** True if the bytes that were fetched so far can't be used. */
    readonly reset: boolean,
    code?: string,
  ) {
    super(updateMessage, { code });
  }
}

export const updateError = (message: string, { reset = false } = {}) => new UpdateFailure(message, reset);

const DISK_FULL = 'ENOSPC';
export const diskFullError = () => new UpdateFailure('磁盘空间不足，请清理空间后重试', false, DISK_FULL);
/** Returns true if the disk is full, whether this program or the file system reported it. */
export const isDiskFull = (error: unknown): boolean => (error as NodeJS.ErrnoException).code === DISK_FULL;

/** Replaces errors of the file system when an installer can't be started: their texts are English and name the user's folders. */
export const installerStartError = (error: unknown): unknown => {
  if (error instanceof Failure) return error;
  return isDiskFull(error) ? diskFullError() : new Failure('更新安装器未能启动', { cause: error });
};
