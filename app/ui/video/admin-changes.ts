// Reloads the balance and the models while the page is open, because a recharge or an administrator can change them.
import { onPageEvent } from '../../rules/events.ts';
import { inView } from '../kit/page/visible.ts';
import { refreshCredits } from './account/credits.ts';
import { authState } from './account/state.ts';
import { loadDerodoModels } from './models/loading.ts';
import { submissionQueue } from './submit/state.ts';

/**
 * One gap for all triggers. If a focus event loads at 0 s, a visibility change at 1 s is dropped,
 * and a timer tick at 20 s loads again.
 */
const GAP_MS = 15_000;
const EVERY_MS = 30_000;
let adminSyncAt = 0;

export async function syncAdminChanges(): Promise<void> {
  if (!authState.authenticated || !inView() || submissionQueue.isGenerating || Date.now() - adminSyncAt < GAP_MS) return;
  // Set before the wait, so that a second event during the loading is dropped too. A failed load
  // also uses up the gap.
  adminSyncAt = Date.now();
  await Promise.allSettled([refreshCredits(), loadDerodoModels({ silent: true, checkOnly: true })]);
}

export function followAdminChanges(): void {
  for (const name of ['focus', 'online']) window.addEventListener(name, () => void syncAdminChanges());
  document.addEventListener('visibilitychange', () => void syncAdminChanges());
  onPageEvent(window, 'workspace:visibility', ({ active }) => void (active && syncAdminChanges()));
  // A payment reloads the balance directly, without waiting for the gap.
  onPageEvent(window, 'recharge:paid', () => void refreshCredits());
  setInterval(() => void syncAdminChanges(), EVERY_MS);
}
