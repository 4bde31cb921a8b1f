import { setTimeout as pause } from 'node:timers/promises';
import { Failure } from '../../rules/failure.ts';
import type { Leaving } from '../../shell/leaving.ts';
import type { DesktopApp, DesktopWindow } from '../../shell/types.ts';
import type { RestartOrder } from '../installer/app-updates.ts';
import type { InstallerHandoff } from './handoff.ts';
import type { UpdateRestart } from './restart-gate.ts';

interface RestartActionOptions {
  app: DesktopApp;
  leaving: Leaving;
  getWindow(): DesktopWindow | null;
  gate: Pick<UpdateRestart, 'prepare' | 'release'>;
  handoff(order: RestartOrder): Promise<InstallerHandoff>;
  survivedMs?: number;
}

/** Ends the program for an update. If all goes well, the call never returns. After a failure, the program works as before. */
export function createRestartAction(options: RestartActionOptions): (order: RestartOrder) => Promise<void> {
  const { app, leaving, getWindow, gate } = options;
  return async function restart(order) {
    let handoff: InstallerHandoff | undefined;
    let withdraw = () => {};
    try {
      if (order.kind === 'app') handoff = await options.handoff(order);
      await gate.prepare({ discardUnsaved: order.discardUnsaved });
      if (handoff) await handoff.commit();
      else withdraw = app.relaunch();
      leaving.exiting = true;
      // The time limit below starts only after `quit`, because the program's last writes can take longer.
      await app.quit();
      await pause(options.survivedMs ?? 1500);
      const window = getWindow();
      // Without a window, nothing can stop the program from ending. If the restart were withdrawn now, it wouldn't start again.
      if (!window || window.isDestroyed()) return await new Promise<never>(() => {});
      throw new Failure('软件尚未退出，请关闭其他编辑窗口后重试更新。');
    } catch (error) {
      leaving.exiting = false;
      withdraw();
      try {
        await handoff?.cancel();
      } finally {
        await gate.release();
      }
      throw error;
    }
  };
}
