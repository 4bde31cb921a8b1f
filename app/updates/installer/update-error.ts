import { Failure } from '../../rules/failure.ts';

/** A failure of an update whose text is meant for the user; others are shown as a general text. */
export class UpdateFailure extends Failure {
  constructor(
    readonly updateMessage: string,
    /** The bytes that were fetched so far are worthless. */
    readonly reset: boolean,
    code?: string,
  ) {
    super(updateMessage, { code });
  }
}

export const updateError = (message: string, { reset = false } = {}) => new UpdateFailure(message, reset);

const DISK_FULL = 'ENOSPC';
export const noRoom = () => new UpdateFailure('磁盘空间不足，请清理空间后重试', false, DISK_FULL);
/** Also as the file system says it. */
export const isNoRoom = (error: unknown): boolean => (error as NodeJS.ErrnoException).code === DISK_FULL;

/** For what keeps an installer from starting: the file system's own words are English and name the user's folders. */
export const inOurWords = (error: unknown): unknown => {
  if (error instanceof Failure) return error;
  return isNoRoom(error) ? noRoom() : new Failure('更新安装器未能启动', { cause: error });
};
