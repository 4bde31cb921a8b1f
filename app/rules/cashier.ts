/**
 * The addresses of the payment page (the "cashier"), which belongs to the payment service. No other address is opened for paying.
 */
export const CASHIER_ORIGIN = 'https://pay.davedu.example';

const CASHIER_PATH = /^\/(?:xpay\/epay\/submit\.php|pay\/[A-Za-z0-9/_-]+)$/;

export function cashierUrl(value: unknown): value is string {
  if (typeof value !== 'string' || !URL.canParse(value)) return false;
  const url = new URL(value);
  return url.origin === CASHIER_ORIGIN && !url.username && !url.password && CASHIER_PATH.test(url.pathname);
}

export const isOrderId = (value: string): boolean => /^P[0-9a-f]{32}$/.test(value);

export interface CashierReturn {
  orderId: string;
  reason: 'merchant-return' | 'closed';
}
