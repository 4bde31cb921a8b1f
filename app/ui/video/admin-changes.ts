// Balance and models change while the page is open: a recharge, another price, a model switched off.
import { onPageEvent } from '../../rules/events.ts';
import { inView } from '../kit/page/visible.ts';
import { updateAuthUi } from './account/dialog.tsx';
import { syncGenerateButtonState, refreshCredits } from './credits.ts';
import { loadDerodoModels } from './models/catalog.ts';
import { authState } from './account/state.ts';
import { submissionQueue } from './submit/state.ts';

const GAP_MS = 15_000;
const EVERY_MS = 30_000;
let adminSyncAt = 0;

export async function syncAdminChanges(): Promise<void> {
  if (!authState.authenticated || !inView() || submissionQueue.isGenerating || Date.now() - adminSyncAt < GAP_MS) return;
  adminSyncAt = Date.now();
  await Promise.allSettled([refreshCredits(), loadDerodoModels({ silent: true, checkOnly: true })]);
  updateAuthUi();
  syncGenerateButtonState();
}

export function followAdminChanges(): void {
  for (const name of ['focus', 'online']) window.addEventListener(name, () => void syncAdminChanges());
  document.addEventListener('visibilitychange', () => void syncAdminChanges());
  onPageEvent(window, 'workspace:visibility', ({ active }) => void (active && syncAdminChanges()));
  onPageEvent(window, 'recharge:paid', () => void refreshCredits());
  setInterval(() => void syncAdminChanges(), EVERY_MS);
}
