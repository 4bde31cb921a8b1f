// What a typed amount will do to a balance.
import { money, parseMoney } from '../../../rules/prices.ts';
import { number } from '../frame/parts.tsx';

export type Change = 'recharge' | 'add' | 'deduct' | 'set';

const MAX_AMOUNT = 1_000_000;
const INVALID_AMOUNT = '请填写有效数量，最多六位小数；仅设置余额允许为 0。';

/**
 * Returns the typed amount, or null if it is invalid. Checks the text, because rounding errors in a number could hide a seventh
 * decimal place.
 */
export function typedAmount(text: string, change: Change): number | null {
  const digits = text.trim().replace(/^\./, '0.');
  if (change === 'set' && /^0+(?:\.0{1,6})?$/.test(digits)) return 0;
  return parseMoney(digits, { max: MAX_AMOUNT });
}

export function previewOf(text: string, change: Change, balance: number, rate: number): { text: string; kind?: 'fail' } {
  if (!text.trim())
    return { text: change === 'set' ? '输入最终余额，填写 0 可清空可用余额。' : '填写数量后，将显示变动和预计余额。' };
  const amount = typedAmount(text, change);
  if (amount === null) return { text: INVALID_AMOUNT, kind: 'fail' };
  const moved = money({ set: amount - balance, recharge: amount * rate, add: amount, deduct: -amount }[change]);
  const expected = change === 'set' ? amount : money(balance + moved);
  if (expected < 0) return { text: '扣减数量超过当前可用余额；如需清零，选择“直接设置余额”并填写 0。', kind: 'fail' };
  const direction = moved < 0 ? '扣减' : '增加';
  return { text: `本次${direction} ${number(Math.abs(moved))} 余额，预计余额 ${number(expected)} 余额（以保存时余额为准）` };
}
