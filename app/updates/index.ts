/** Updates of the pages and the restart into an update. Neither exists in this build, and both say so. */
import type { Fetch } from '../road/fetch.ts';
import { Failure } from '../rules/failure.ts';

export { AppUpdates } from './installer/app-updates.ts';
export type { AppUpdateInfo, RestartOrder } from './installer/app-updates.ts';
export { handoffInstaller } from './restart/handoff.ts';
export type { InstallerHandoff } from './restart/handoff.ts';

export interface UiUpdateInfo {
  enabled: boolean;
  status: string;
  active: string;
  pending: string;
  error: string;
}

export interface UiUpdateService {
  /** The folder of page files in use. */
  root(): string;
  info(): UiUpdateInfo;
  check(): Promise<UiUpdateInfo>;
  start(): void;
  close(): void;
}

export async function createUiUpdateService({ bundledRoot }: { bundledRoot: string }): Promise<UiUpdateService> {
  const info = (): UiUpdateInfo => ({ enabled: false, status: 'development', active: '', pending: '', error: '' });
  return { root: () => bundledRoot, info, check: async () => info(), start: () => {}, close: () => {} };
}

export interface UpdateRestart {
  /** The outermost layer of the road: refuses writes while a restart is being prepared. */
  handle(request: Request, dispatch: Fetch): Promise<Response>;
  prepare(options?: { discardUnsaved?: boolean }): Promise<true>;
  release(): Promise<void>;
}

/** Without the pages' own checks nobody knows whether their work is saved, so no restart can be prepared and nothing is refused. */
export function createUpdateRestart(): UpdateRestart {
  return {
    handle: (request, dispatch) => dispatch(request),
    prepare: async () => {
      throw new Failure('工作区尚未完成重启检查，请先保存草稿并重试。', { code: 'update_restart_busy' });
    },
    release: async () => {},
  };
}
