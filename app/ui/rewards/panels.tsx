/*
 * Draws the sign-in, device and invitation panels of the rewards page. Each derives its texts and
 * disabled buttons from the `Rewards` object it is given; the only state kept here is the consent
 * tick. Buttons call `rewards.load` with an action, either directly or after a question in a
 * dialog. The panels don't change the rewards state themselves, so the caller must render them
 * again after a change. While `state` is null, they show placeholders and offer no action.
 */
import type { VNode } from 'preact';
import { useRef, useState } from 'preact/hooks';
import { Section } from '../kit/account/account-page.tsx';
import { copyText } from '../kit/copy.ts';
import { Button } from '../kit/design/button.tsx';
import { Checkbox } from '../kit/design/checkbox.tsx';
import { Badge, Notice } from '../kit/design/marks.tsx';
import { beijingTime } from '../kit/times.ts';
import { askForMakeup, askForRecharge, askForReset } from './dialogs.tsx';
import type { Rewards, RewardsState } from './rewards.ts';

const CONSENT = '我已阅读活动规则与声明，同意赠送余额单独记账。';
const EXCLUDED = '员工号不在此次活动内';
const EXCLUDED_NOTE = '工作室老板可正常参与签到与邀请奖励。';
/**
 * Shown until the state brings real days. The empty `day` makes `Days` fall back to its text for a
 * day without a date.
 */
const PLACEHOLDER_DAYS: NonNullable<RewardsState['days']> = [2, 2, 2, 2, 2, 2, 10].map(amount => ({ day: '', amount }));

type Props = { rewards: Rewards };

/**
 * Signing any other day, for example by a makeup, doesn't count. The comparison with true turns a
 * missing list into false.
 */
const signedToday = (state: RewardsState) => state.days?.some(({ day, signed }) => signed && day === state.today) === true;

/**
 * The first reason that fits wins, so the order matters. A user who has signed today but must
 * recharge reads the recharge label, which agrees with what `sign` does on a click.
 */
function signinLabel({ state, excluded, blockedBy }: Rewards): string {
  if (excluded) return EXCLUDED;
  if (state?.adminPreview) return '管理员无需签到';
  if (blockedBy) return '充值后可签到';
  if (!state?.enrolled) return '开启每日签到';
  if (signedToday(state)) return '今日已签到';
  // With six signed days the next one is the seventh, so the label says ¥10. With five or fewer it
  // says ¥2. The count includes made-up days if they are marked as signed.
  return state.days?.filter(day => day.signed).length === 6 ? '签到领取 ¥10' : '签到领取 ¥2';
}

/**
 * Without a state there is no start day to show, so a general note stands in. A restarted cycle is
 * reported instead of its start day.
 */
function cycleNote({ state, excluded }: Rewards): string {
  if (!state) return excluded ? EXCLUDED_NOTE : '北京时间 · 每轮一次补签 · 中断重新开始';
  if (state.restarted) return '上轮签到已中断，本次从第 1 天重新开始';
  return `${state.start} 起 · 每轮 7 天 · ${state.makeupUsed ? '补签已用完' : '可补签一次'}`;
}

/**
 * `slice(5)` leaves month and day of a day written as YYYY-MM-DD. An empty day leaves an empty
 * text, so the fallback is shown. A signed day shows its mark instead of its date.
 */
function Days({ rewards: { state, excluded } }: Props): VNode {
  const signedText = (makeup?: boolean) => (makeup ? '已补签' : '已签到');
  return (
    <ol id="rewardsDays">
      {(state?.days ?? PLACEHOLDER_DAYS).map(({ day, amount, signed, makeup }, index) => (
        <li key={index} data-signed={signed || undefined} aria-current={day === state?.today ? 'date' : undefined}>
          <span class="label">第 {index + 1} 天</span>
          <b class="number">¥{amount}</b>
          <span class="hint">{signed ? signedText(makeup) : day.slice(5) || (excluded ? '不可参与' : '待开通')}</span>
        </li>
      ))}
    </ol>
  );
}

export function SigninPanel({ rewards }: Props): VNode {
  const [agreed, setAgreed] = useState(false);
  const { state, busy, blockedBy } = rewards;
  // The common condition for both buttons: a state has been read, no request is running, and the
  // user is neither previewing as an administrator nor frozen.
  const mayAct = state !== null && !busy && !state.adminPreview && !state.frozen;
  // When a recharge is needed, the button stays active even without consent or after today's
  // sign-in, because it then only opens the recharge question. Otherwise today must be unsigned,
  // and the user must be enrolled or have ticked the consent.
  const maySign = mayAct && (blockedBy || (!signedToday(state) && (state.enrolled || agreed)));
  // At least one missed day is required, since the makeup dialog offers one button for each and
  // would otherwise have no choice.
  const mayMakeUp = mayAct && !blockedBy && state.enrolled && !state.makeupUsed && rewards.missedDays.length > 0;
  // One button serves both steps: a user who isn't enrolled sends 'enroll', and an enrolled one
  // sends 'signin'.
  const sign = () =>
    blockedBy
      ? askForRecharge(rewards)
      : void rewards.load({ action: state?.enrolled ? 'signin' : 'enroll', activity: 'signin' });
  return (
    <div class="card rewards-panel">
      <Section title="连续签到 7 天" about="前六天每天 ¥2，第七天 ¥10。" tools={<span class="hint">{cycleNote(rewards)}</span>}>
        {blockedBy && <Notice>{blockedBy}</Notice>}
        <Days rewards={rewards} />
        <p class="hint">每轮可免费补签一次。漏签超过可补次数，或到期未签满，就从第 1 天重新开始。</p>
        <div class="row">
          {state && !state.enrolled && !state.adminPreview && !blockedBy && (
            <Checkbox id="rewardsConsent" checked={agreed} onChange={setAgreed}>
              {CONSENT}
            </Checkbox>
          )}
          <Button id="rewardsMakeup" class="end" disabled={!mayMakeUp} onClick={() => askForMakeup(rewards)}>
            {state?.makeupUsed ? '本轮补签已使用' : '免费补签'}
          </Button>
          <Button id="rewardsSignin" kind="primary" disabled={!maySign} onClick={sign}>
            {signinLabel(rewards)}
          </Button>
        </div>
      </Section>
    </div>
  );
}

/**
 * `supported` is tested first because `DevicePanel` passes an empty object when the state has no
 * reset data. That case must end here, before `nextAllowedAt` is formatted.
 */
function resetNote({ supported, available, nextAllowedAt }: NonNullable<RewardsState['deviceReset']>): string {
  if (!supported) return '服务端尚未开放自助重置，请稍后重试或联系管理员。';
  if (!available) return `每 7 天可重置一次。下次可重置：${beijingTime(nextAllowedAt)}（北京时间）。到时重新打开此页即可。`;
  return '换电脑后，可将领奖设备绑定到当前客户端。每 7 天只能重置一次，历史签到和奖励保留。';
}

export function DevicePanel({ rewards }: Props): VNode | null {
  const { state, busy } = rewards;
  // Returning null leaves the section out, so the lines below can rely on an enrolled user.
  if (!state?.enrolled || state.adminPreview) return null;
  const reset = state.deviceReset ?? {};
  const disabled = busy || state.frozen || !reset.supported || !reset.available;
  const button = (
    <Button id="rewardsReset" disabled={disabled} onClick={() => askForReset(rewards)}>
      重置领奖设备
    </Button>
  );
  return (
    <Section title="更换领奖设备" about={resetNote(reset)} tools={button}>
      {null}
    </Section>
  );
}

/**
 * If no rewards await review, whether the count is 0 or missing, the refund note takes that place.
 */
function inviteCount({ state, excluded }: Rewards): string {
  if (!state) return excluded ? EXCLUDED_NOTE : '仅限新注册用户 · 退款撤回对应奖励';
  return `已邀请 ${state.invites ?? 0} 位好友 · ${state.reviews ? `${state.reviews} 笔异常奖励待审核` : '退款将撤回对应奖励'}`;
}

/**
 * The consent box has the same id as the one in `SigninPanel`, so a page should show only one of
 * the two panels.
 */
export function InvitePanel({ rewards }: Props): VNode {
  const [agreed, setAgreed] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  const { state, busy, excluded, rechargeRequired } = rewards;
  // A required recharge hides even a link that the state already has. The empty link also disables
  // the copy button and lets the placeholder show.
  const link = rechargeRequired ? '' : (state?.inviteUrl ?? '');
  const placeholder = rechargeRequired ? '充值后可开启邀请' : '开启后生成专属邀请链接';

  async function copy(): Promise<void> {
    try {
      await copyText(link);
      rewards.say({ text: '邀请链接已复制，好友下载安装后注册会自动绑定。', kind: 'ok' });
    } catch {
      // If copying fails, the link is selected so that the user can copy it by hand, as the
      // message then asks.
      field.current?.select();
      rewards.say({ text: '请复制已选中的邀请链接。' });
    }
  }

  // A frozen account still sees the consent row, but its button is disabled. The row disappears
  // once the user is enrolled.
  return (
    <div class="card rewards-panel">
      <Section
        title="邀请有奖"
        about="好友通过专属链接下载安装并注册，每次成功充值后，奖励立即进入邀请赠送余额。"
        tools={<Badge kind="ok">每次充值都奖励</Badge>}
      >
        <p class="rewards-share">
          <b>5%</b> 实付金额即时赠送
        </p>
        {rechargeRequired && <Notice>须有成功充值记录且可用充值余额大于零，才能参与邀请。赠送余额不计入。</Notice>}
        {state && !state.enrolled && !state.adminPreview && !rechargeRequired && (
          <div class="row">
            <Checkbox id="rewardsConsent" checked={agreed} onChange={setAgreed}>
              {CONSENT}
            </Checkbox>
            <Button
              id="rewardsEnableInvite"
              kind="primary"
              class="end"
              disabled={busy || state.frozen || !agreed}
              onClick={() => void rewards.load({ action: 'enroll', activity: 'invite' })}
            >
              开启邀请有奖
            </Button>
          </div>
        )}
        <div class="row">
          <input
            ref={field}
            id="rewardsInviteLink"
            class="input"
            readOnly
            aria-label="专属邀请链接"
            value={link}
            placeholder={excluded ? EXCLUDED : placeholder}
          />
          <Button icon="copy" kind={link ? 'primary' : undefined} disabled={!link} onClick={() => void copy()}>
            复制链接
          </Button>
        </div>
        <p class="hint">好友通过此链接下载安装，注册时自动绑定邀请关系，无需复制或填写邀请码。</p>
        <p id="rewardsInvites">{inviteCount(rewards)}</p>
      </Section>
    </div>
  );
}
