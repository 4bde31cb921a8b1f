/** Updates of the pages and of the program, and the restart into them. */
export { AppUpdates } from './installer/app-updates.ts';
export type { AppUpdateInfo, RestartOrder } from './installer/app-updates.ts';
export { createUpdateTransport } from './installer/update-transport.ts';
export { handoffInstaller } from './restart/handoff.ts';
export { createRestartAction } from './restart/restart-action.ts';
export { createUpdateRestart } from './restart/restart-gate.ts';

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
