// The account's balance and sign-in state as the page shows them.
import { money, moneyText } from '../../../rules/prices.ts';
import { element } from '../elements.ts';
import { authRequest } from './request.ts';
import { authState, hasUnlimitedCredits } from './state.ts';

const isAmount = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);

/** `value` is undefined or null while the balance isn't known. */
export function renderCredits(value?: number | null): void {
  const text = element('creditText');
  const place = text?.parentElement;
  if (!place) return;
  const [amount, detail, mark] = balanceTexts(value);
  text.textContent = amount;
  place.title = detail;
  place.classList.toggle('low', mark === 'low');
  place.classList.toggle('ok', mark === 'ok');
}

function balanceTexts(value: unknown): [amount: string, detail: string, mark?: 'low' | 'ok'] {
  if (!authState.authenticated) return ['--', '登录后查看'];
  if (hasUnlimitedCredits()) return ['无限', '管理员账号 · 免扣费'];
  if (!isAmount(value)) return ['--', '正在获取余额'];
  const amount = moneyText(Math.max(0, value));
  return value > 0 ? [amount, '可用于生成视频', 'ok'] : [amount, '余额不足，请充值', 'low'];
}

/** Reads the balance. If that fails, the last known balance stays and nothing is thrown. */
export async function refreshCreditsOnce(): Promise<number | undefined> {
  const { user } = authState;
  if (!authState.authenticated || !user || hasUnlimitedCredits()) return undefined;
  try {
    const { credits } = await authRequest<{ credits?: unknown }>('/api/credits');
    if (!isAmount(credits)) throw new Error('余额接口返回格式不正确');
    // Ignore the answer if another account has signed in by now.
    if (authState.user === user) {
      user.credits = Math.max(0, money(credits));
      if (user.role === 'studio') user.wallet = user.credits;
      authState.changed();
    }
  } catch {}
  const known = authState.user?.credits;
  return isAmount(known) ? known : undefined;
}

export const renderLoginStatus = (): void => renderCredits(authState.user?.credits);

/** Called after a submission and after a finished task. */
export async function refreshLoginStatus(): Promise<void> {
  if (authState.authenticated) await refreshCredits();
}

let creditsRequest: Promise<number | undefined> | null = null;

/** Only one read runs at a time. Calls during a read get its result, too. */
export function refreshCredits(): Promise<number | undefined> {
  creditsRequest ??= refreshCreditsOnce().finally(() => {
    creditsRequest = null;
  });
  return creditsRequest;
}
