/** Updates of the pages and of the program, and the restart that applies them. */
export { AppUpdates } from './installer/app-updates.ts';
export type { AppUpdateInfo, RestartOrder } from './installer/app-updates.ts';
export { createUpdateTransport } from './installer/update-transport.ts';
export { createUiUpdateService } from './pages/ui-update-service.ts';
export type { UiUpdateInfo, UiUpdateService } from './pages/ui-update-service.ts';
export { handoffInstaller } from './restart/handoff.ts';
export { createRestartAction } from './restart/restart-action.ts';
export { createUpdateRestart } from './restart/restart-gate.ts';
