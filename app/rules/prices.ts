/** Amounts of credits, and the prices of video models. All have at most six decimals. */

/** Rounded to six decimals. */
export const money = (value: number): number => Math.round(value * 1_000_000) / 1_000_000 || 0;

/** The shortest form, without trailing zeros. */
export const moneyText = (value: number): string => String(money(value));

const ledger = new Intl.NumberFormat('zh-CN', { minimumFractionDigits: 2, maximumFractionDigits: 6 });

/** The format for ledgers: grouped digits with two to six decimals. Anything that isn't a number becomes 0.00. */
export const ledgerText = (value: unknown): string => {
  const amount = typeof value === 'string' && !value.trim() ? 0 : Number(value ?? 0);
  return ledger.format(Number.isFinite(amount) ? money(amount) : 0);
};

/**
 * Reads an amount that the user typed. It is checked as text, because a number can't show whether there was a seventh decimal.
 * Returns null for 0, for more than `max`, and for anything but digits with at most six decimals. `signed` allows a minus sign.
 */
export function parseMoney(text: string, limits: { max: number; signed?: boolean }): number | null {
  const match = /^(-?)\d+(?:\.\d{1,6})?$/.exec(text.trim());
  if (!match || (match[1] && !limits.signed)) return null;
  const value = Number(match[0]);
  return value !== 0 && Math.abs(value) <= limits.max ? value : null;
}

export type BillingMode = 'per_task' | 'per_second';

interface BillingUnit {
  /** Shown after a price: "余额/秒". */
  word: string;
  /** How many units a video costs. */
  quantity(seconds: number): number;
}

const BILLING_UNITS: Record<BillingMode, BillingUnit> = {
  per_task: { word: '次', quantity: () => 1 },
  per_second: { word: '秒', quantity: seconds => seconds },
};
export const BILLING_MODES = Object.keys(BILLING_UNITS) as BillingMode[];

/** A model without a known mode is sold per video. */
export const billingModeOf = (word: unknown): BillingMode => BILLING_MODES.find(mode => mode === word) ?? 'per_task';
export const billingUnit = (mode: unknown): BillingUnit => BILLING_UNITS[billingModeOf(mode)];

interface PricedModel {
  billingMode?: string;
  price?: unknown;
  variants?: readonly { resolution: string; price?: unknown }[];
}

/** The price of one unit. Returns `missing` for a price that isn't a positive number. */
export function unitPrice<M extends 1 | 0 | null>(model: PricedModel, resolution: string, missing: M): number | M {
  const variant = model.variants?.find(one => one.resolution === resolution);
  const price = (variant ?? model).price;
  const value = typeof price === 'number' || (typeof price === 'string' && price.trim()) ? Number(price) : Number.NaN;
  return Number.isFinite(value) && value >= 0.000001 ? money(value) : missing;
}

export function taskPrice<M extends 1 | 0 | null>(
  model: PricedModel,
  choice: { resolution: string; seconds: number; count: number },
  missing: M,
): number | (M extends null ? null : never) {
  const unit = unitPrice(model, choice.resolution, missing);
  if (unit === null) return null as M extends null ? null : never;
  return money(money(unit * billingUnit(model.billingMode).quantity(choice.seconds)) * choice.count);
}
