// Shared by the features of the team page: who is signed in, and requests to the cloud.
import { Failure } from '../../rules/failure.ts';
import { messageInReply, type RequestOptions, request as requestJson, withUserMessage } from '../kit/request.ts';

export interface Profile {
  username: string;
  /** The username of the team's owner. */
  owner: string;
  role: string;
  primaryAdmin?: boolean;
  unlimited?: boolean;
  balance: number;
}

export interface TeamEmployee {
  username: string;
  loginName?: string;
  email?: string;
  teamNote?: string;
  credits: number;
  createdAt?: string;
}

export interface TeamPage {
  /** Null before it is read, after a refusal and after the session's end. */
  readonly profile: Profile | null;
  readonly manager: boolean;
  draw(): void;
}

export const loginOf = (person: { username: string; loginName?: string }): string => person.loginName || person.username;

const AMOUNT = new Intl.NumberFormat('zh-CN', { maximumFractionDigits: 6 });
export const amountText = (value: unknown): string => AMOUNT.format(Number(value) || 0);

export const pageCount = (total = 0, pageSize = 50): number => Math.max(1, Math.ceil(total / pageSize));

export const statusOf = (error: unknown): number | undefined => (error instanceof Failure ? error.status : undefined);

export const UNCONFIRMED = '服务器响应无法确认，请重试原操作';

/** An error without a status means that the cloud gave no readable answer. It is then unknown whether a change was made. */
export async function request<T>(path: string, options: RequestOptions = {}): Promise<T> {
  try {
    return await requestJson<T>(path, {
      timeoutMs: 20_000,
      headers: { 'Content-Type': 'application/json' },
      message: messageInReply,
      fallback: status => `请求失败（${status}）`,
      unreadableText: UNCONFIRMED,
      ...options,
    });
  } catch (error) {
    if (!(error instanceof Failure)) throw withUserMessage(error);
    const unanswered = error.message === UNCONFIRMED || error.code === 'ETIMEDOUT' || error.code === 'desktop_network_error';
    throw unanswered ? new Failure(error.message, { code: error.code }) : error;
  }
}
