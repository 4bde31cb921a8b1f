/** Sends videos to the editor's drafts. This build can't write drafts yet and refuses before any file is read. */
import { Failure } from '../rules/failure.ts';
import type { Channels } from '../shell/types.ts';

/** Pages learn from it whether to offer the editor at all. */
export const WRITES_DRAFTS = false;

export interface JianyingService {
  pauseForUpdate(): void;
  resumeAfterUpdate(): void;
  updateBusy(): boolean;
}

export function registerJianying({ channels }: { channels: Channels }): JianyingService {
  channels.handle('desktop:jianying', '不允许的调用', () => {
    throw new Failure('当前版本暂不支持传送到剪映');
  });
  return { pauseForUpdate: () => {}, resumeAfterUpdate: () => {}, updateBusy: () => false };
}

/** The dialog that finds moved files for the editor's drafts. */
export async function repairDialog(): Promise<never> {
  throw new Failure('当前版本暂不支持修复剪映素材路径');
}
