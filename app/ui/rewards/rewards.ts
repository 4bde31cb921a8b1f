// The two gift activities: daily sign-in and invitations. The cloud decides the rules. This class keeps the cloud's answers and
// sends one request at a time.
import { Failure } from '../../rules/failure.ts';
import { failed, type Message, NO_MESSAGE } from '../kit/account/account-page.tsx';
import { rewardDevice } from '../kit/account/reward-device.ts';
import { messageInReply, RequestFailure, request } from '../kit/request.ts';

/**
 * A successful reply is stored whole as this shape. A refused one may carry a few of the same
 * fields, which #keep copies into the state that is already there.
 */
export interface RewardsState {
  ok?: boolean;
  adminPreview?: boolean;
  developmentPreview?: boolean;
  enrolled?: boolean;
  frozen?: boolean;
  reason?: string;
  rechargeRequired?: boolean;
  signinRechargeRequired?: boolean;
  participationExcluded?: boolean;
  days?: { day: string; amount: number; signed?: boolean; makeup?: boolean }[];
  today: string;
  start: string;
  restarted?: boolean;
  makeupUsed?: boolean;
  inviteUrl?: string;
  invites?: number;
  reviews?: number;
  sources?: { source: string; amount: number }[];
  records?: { source: string; created_at: string; amount: number; revoked?: number }[];
  terms?: string;
  termsVersion?: string;
  deviceReset?: { supported?: boolean; available?: boolean; nextAllowedAt?: string };
  deviceResetResult?: string;
}

export type Activity = 'signin' | 'invite';
type RewardAction =
  | { action: 'enroll' | 'signin'; activity: Activity }
  | { action: 'signin'; day: string }
  | { action: 'reset_device'; requestId: string };

export const TITLES = { signin: '每日签到', invite: '邀请有奖' };

export class Rewards {
  state: RewardsState | null = null;
  busy = false;
  /** True for employees of a team, who can't take part. */
  excluded = false;
  message: Message = NO_MESSAGE;
  /**
   * An aborted controller can't be used again. After endSession, a later load on this object would
   * pass a signal that is already aborted, so a new session needs a new Rewards.
   */
  readonly #session = new AbortController();

  constructor(
    readonly view: Activity,
    private readonly page: { draw(): void; showAnswer(): void; askForRecharge(): void },
  ) {}

  /**
   * Gives false while no state is loaded. An admin preview is never held back, whatever the
   * cloud's flag says.
   */
  get rechargeRequired(): boolean {
    return !this.state?.adminPreview && this.state?.rechargeRequired === true;
  }

  /** Tells the user that the daily gift needs a recharge. Empty if no recharge is needed. */
  get blockedBy(): string {
    // This test comes first because a missing balance blocks both activities. The flag tested
    // below concerns the sign-in alone.
    if (this.rechargeRequired)
      return '签到或补签需在最近 3 天（72 小时）内成功充值，且当前可用充值余额大于零。赠送余额不计入可用充值余额。';
    if (this.state?.adminPreview || !this.state?.signinRechargeRequired) return '';
    return '最近 3 天（72 小时）内有成功充值，才可签到或补签领取积分。你当前暂无符合条件的充值记录。';
  }

  /**
   * Compares days as strings, so the cloud must send them in a form whose text order is also date
   * order. Today is not missed yet: of a signed first day, an unsigned second day and an unsigned
   * today, only the second is returned.
   */
  get missedDays(): string[] {
    const { days = [], today = '' } = this.state ?? {};
    return days.filter(({ day, signed }) => day < today && !signed).map(({ day }) => day);
  }

  say(message: Message): void {
    this.message = message;
    this.page.draw();
  }

  /**
   * The abort comes first, so a load that is still waiting ends in its catch block and can't write
   * the old account's answer back into the cleared state.
   */
  endSession(): void {
    this.#session.abort();
    this.state = null;
    this.say(NO_MESSAGE);
  }

  /**
   * Without a body this reads the activity, and with one it posts the action. The busy flag is set
   * before the first wait, so a second call returns at once and is not queued.
   */
  async load(body?: RewardAction): Promise<void> {
    if (this.busy) return;
    this.busy = true;
    this.say({ text: body ? '正在核对领奖记录…' : '正在读取活动与余额…' });
    const resets = body?.action === 'reset_device';
    // This text does two jobs: it is what the user reads, and it is how the catch block recognises
    // a reply that could not be read. Both uses must keep the same string.
    const closed = `${TITLES[this.view]}界面已就绪，服务端尚未开通本次活动。`;
    try {
      const reply = await request<RewardsState>('/api/user/rewards', {
        ...(body && { method: 'POST', json: { ...body, device: rewardDevice.id(), terms: this.state?.termsVersion } }),
        signal: this.#session.signal,
        timeoutMs: 20_000,
        message: messageInReply,
        fallback: '暂时无法读取活动',
        unreadableText: closed,
      });
      if (reply.ok !== true) throw new Failure('暂时无法读取活动');
      this.excluded = reply.participationExcluded === true;
      // Must be set before the message, because #greeting reads the state.
      this.state = this.excluded ? null : reply;
      this.message = body
        ? { text: resets ? resetText(reply) : '已核对完成，余额与记录已更新。', kind: 'ok' }
        : { text: this.#greeting() };
    } catch (error) {
      if (this.#session.signal.aborted) return;
      // Separates a refusal by the cloud from a request with no usable answer. A network error and
      // the Failure thrown above both give null, so nothing is kept from them.
      const answered = error instanceof RequestFailure && error.code !== 'desktop_network_error' ? error : null;
      const notOffered = answered !== null && ([404, 405, 410].includes(answered.status ?? 0) || answered.message === closed);
      if (answered && !notOffered) this.#keep(answered.reply);
      // Without a clear answer the device may or may not have been reset, so the user is told to
      // check and not that the reset failed.
      if (resets && (!answered || notOffered)) this.message = failed('重置结果尚未确认，请重新打开签到页核对重置时间。');
      else this.message = failed(notOffered ? closed : error, '服务暂不可用，请稍后刷新。');
      if (this.excluded) this.message = { text: this.message.text };
    }
    this.busy = false;
    this.page.draw();
    if (body) this.page.showAnswer();
    if (!resets && this.view === 'signin' && this.blockedBy) this.page.askForRecharge();
  }

  /** Stores what a refused request says about the account. */
  #keep({ participationExcluded, deviceReset, signinRechargeRequired, rechargeRequired }: Partial<RewardsState>): void {
    if (participationExcluded) {
      this.excluded = true;
      this.state = null;
    }
    // Does nothing while the state is null, also right after the exclusion above. A refusal can
    // switch the recharge flags on but not off; the next successful load replaces them. On the
    // sign-in view, a refusal with signinRechargeRequired makes blockedBy non-empty, so load goes
    // on to ask for a recharge.
    this.state &&= {
      ...this.state,
      ...(deviceReset && { deviceReset }),
      ...(signinRechargeRequired && { signinRechargeRequired }),
      ...(rechargeRequired && { rechargeRequired, inviteUrl: '' }),
    };
  }

  #greeting(): string {
    if (this.state?.adminPreview) return '管理员可查看同款界面；赠送活动仅面向用户与团队老板。';
    if (this.view === 'signin' && this.blockedBy) return this.blockedBy;
    if (this.rechargeRequired) return '当前没有可用充值余额，请充值后再参与签到或邀请活动。';
    return this.view === 'invite' ? '邀请好友，每次实际充值即时赠送 5%。' : '每日小积累，创作多一点。';
  }
}

/**
 * Any result other than these two, also a missing one, gives the text for a completed reset.
 */
function resetText({ deviceResetResult }: RewardsState): string {
  if (deviceResetResult === 'unchanged') return '当前客户端已是领奖设备，无需重置，未占用重置次数。';
  if (deviceResetResult === 'replayed') return '该重置请求已处理，请核对当前设备及下次可重置时间。';
  return '领奖设备已重置为当前客户端，历史签到和奖励已保留。';
}
