/** The cashier window and installer invitations. This build has neither: a payment is refused before anything opens. */
import { Failure } from '../rules/failure.ts';
import type { Channels } from '../shell/types.ts';

export function registerPaymentCheckout({ channels }: { channels: Channels }): void {
  channels.handle('desktop:payment-checkout', '不允许的收银台地址', () => {
    throw new Failure('当前版本暂不支持在线充值');
  });
  channels.handle('desktop:payment-warm', '不允许的调用', () => false);
  channels.handle('desktop:payment-complete', '不允许的调用', () => false);
}

export interface InvitationLinks {
  /** Looks for a new invitation; true when one was found. */
  refresh(): boolean;
  /** The pending code, or an empty text. */
  read(): string;
  clear(code: string): boolean;
  /** Adds a pending invitation to a registration. */
  prepare(request: Request): Promise<Request>;
}

export function createInvitationLinks(): InvitationLinks {
  return { refresh: () => false, read: () => '', clear: () => false, prepare: async request => request };
}
