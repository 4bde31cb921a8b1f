// The lower part of the rewards page: the rules, where the account's credits came from, and the gifts so far.
import type { ComponentChildren, VNode } from 'preact';
import { ledgerText } from '../../rules/prices.ts';
import { Section, SOURCE_LABELS } from '../kit/account/account-page.tsx';
import { Icon } from '../kit/design/icon.tsx';
import { localTime } from '../kit/times.ts';
import type { Rewards } from './rewards.ts';

/**
 * Fixes the rows of the balance list and their order. A source without gifts still gets its row,
 * while a source in the state that has no label here is not shown.
 */
const SOURCES = Object.entries({ ...SOURCE_LABELS, legacy: '历史待核对' });

const VIEWS = {
  signin: {
    rule: '连续签到 7 天为一轮：前六天每天赠送 ¥2，第七天赠送 ¥10。每轮可免费补签一次；漏签超过可补次数或到期未签满，从第 1 天重新开始。',
    records: '签到记录',
    none: '还没有签到记录，来开启第一天吧。',
  },
  invite: {
    rule: '好友通过专属邀请链接注册，每次实际充值即时赠送实付金额的 5%。仅注册时可绑定；退款会撤回对应奖励，异常奖励由管理员审核。',
    records: '邀请奖励记录',
    none: '还没有邀请奖励，邀请好友一起创作吧。',
  },
};

/**
 * These sentences are built here and not read from the cloud, so they show before the state is
 * loaded and when loading fails. The activity's own rule goes in second place. Each sentence is
 * also its paragraph's key, so no two may be equal.
 */
const declaration = (rule: string) => [
  '签到或补签需在最近 72 小时内成功充值，且可用充值余额大于零；参与邀请需可用充值余额大于零。',
  rule,
  '赠送余额 ¥1 可抵 ¥1 站内消费，不可提现、不可转赠，与实际充值分开记账。',
  '禁止自我邀请、邀请自己的小号、多账号套利、批量签到或恶意退款。奖励按设备限领，仅 IP 地址相同不视为违规。',
  '确认违规的，将冻结账号与余额、撤回赠送并停止服务；实际充值的退款请联系管理员办理。',
  '冻结不会没收实际充值，也不影响申请退款和申诉的权利。',
];

const Fold = ({ title, hint, children }: { title: string; hint?: string; children: ComponentChildren }): VNode => (
  <details class="fold">
    <summary>
      <Icon name="chevron-right" />
      {title}
      <span class="hint">{hint}</span>
    </summary>
    <div class="rewards-fold">{children}</div>
  </details>
);

export function Terms({ rewards: { state, view, busy } }: { rewards: Rewards }): VNode {
  const texts = VIEWS[view];
  // Splitting drops the full stops and the markup adds them again. "A。B。" gives "A", "B" and an
  // empty piece, which the filter removes. Missing terms leave this undefined, and that is what
  // brings up the fallback text.
  const sentences = state?.terms?.split('。').filter(sentence => sentence.trim());
  // Matching the source with the view works because gift records use the same names as the
  // activities, so each page lists its own gifts.
  const records = state?.records?.filter(record => record.source === view) ?? [];
  // Adds up every entry of one source: entries of 2 and 10 give 12, and a source without entries
  // gives 0. Number() makes amounts that arrive as text add up instead of being joined.
  const sumOf = (source: string) =>
    state?.sources?.reduce((sum, one) => sum + (one.source === source ? Number(one.amount) : 0), 0);
  // Shown only while there is no state. A loaded state without records gets the view's own text,
  // so "nothing yet" and "not read yet" stay apart.
  const unread = busy ? '读取中…' : '暂未读取到赠送记录。';
  return (
    <div class="rewards-terms">
      <Section title="活动规则与声明">
        <div class="rewards-rules hint">
          {declaration(texts.rule).map(text => (
            <p key={text}>{text}</p>
          ))}
        </div>
      </Section>
      <div>
        <Fold title={texts.records} hint="查看记录">
          {records.map((record, index) => (
            <p key={index} class="row">
              {SOURCE_LABELS[view]}
              <span class="hint">{`${localTime(record.created_at)}${record.revoked ? ` · 已撤回 ¥${ledgerText(record.revoked)}` : ''}`}</span>
              <b class="end number">+¥{ledgerText(record.amount)}</b>
            </p>
          ))}
          {!records.length && <p class="hint">{state ? texts.none : unread}</p>}
        </Fold>
        <Fold title={state?.developmentPreview ? '活动测试余额来源' : '我的余额来源'} hint="查看明细">
          {SOURCES.map(([source, label]) => (
            <p key={source} class="row">
              {label}
              <b class="end number">{state ? `¥${ledgerText(sumOf(source))}` : '—'}</b>
            </p>
          ))}
          <p class="hint">赠送优先消费，不参与现金退款；历史余额需管理员核对。</p>
        </Fold>
        <Fold title="完整活动条款">
          {sentences?.map((sentence, index) => (
            <p key={index} class="hint">
              {sentence}。
            </p>
          )) ?? <p class="hint">活动开通后可查看完整条款；以上规则与声明始终可见。</p>}
        </Fold>
      </div>
    </div>
  );
}
