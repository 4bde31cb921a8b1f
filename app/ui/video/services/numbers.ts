/**
 * Formats amounts with up to six decimals, and tells finite numbers from other values.
 */
const AMOUNT = new Intl.NumberFormat('zh-CN', { maximumFractionDigits: 6 });

export const amountText = (value: number): string => AMOUNT.format(value);

export const isAmount = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);
