/*
 * Asks the user before a rewards action that needs a decision. Each question goes through one
 * shared function, which opens a dialog with a button that only closes it and one button per
 * choice. A choice closes the dialog and then calls `load` on the `Rewards` object, with or
 * without an action.
 */
import type { ComponentChildren } from 'preact';
import { Button } from '../kit/design/button.tsx';
import { openDialog } from '../kit/design/dialog.tsx';
import { operationId } from '../kit/one-time.ts';
import type { Rewards } from './rewards.ts';

interface Question {
  id: string;
  title: string;
  text: string;
  note?: string;
  leave: string;
  choices: [label: string, act: () => unknown][];
}

function ask({ id, title, text, note, leave, choices }: Question): void {
  // A second click doesn't open the same question twice. A dialog marked `inert` doesn't count, so
  // the question can be asked again while that element is still in the page.
  if (document.querySelector(`#${id}:not([inert])`)) return;
  // `dialog` is assigned further down. That works because it is read only on a click, after
  // `openDialog` has returned.
  const choose = (act: () => unknown) => () => {
    dialog.close();
    act();
  };
  // A lone choice is the primary button; among several, none stands out. Labels serve as keys, so
  // they must differ.
  const body: ComponentChildren = (
    <div class="account-section">
      <h2>{title}</h2>
      <p>{text}</p>
      {note && <p class="hint">{note}</p>}
      <div class="actions">
        <Button onClick={() => dialog.close()}>{leave}</Button>
        {choices.map(([label, act]) => (
          <Button key={label} kind={choices.length === 1 ? 'primary' : undefined} onClick={choose(act)}>
            {label}
          </Button>
        ))}
      </div>
    </div>
  );
  const dialog = openDialog({ id, label: title, class: 'rewards-question', unsaved: false, body });
}

export const askForRecharge = (rewards: Rewards) =>
  ask({
    id: 'rewardsRechargeDialog',
    title: '充值后，继续领取签到积分',
    text: rewards.blockedBy,
    note: '已到账奖励会保留，充值成功后请点击重新核对。',
    leave: '我知道了',
    choices: [['重新核对', () => rewards.load()]],
  });

/**
 * The days are read when the dialog opens, and the open dialog keeps that list.
 */
export const askForMakeup = (rewards: Rewards) =>
  ask({
    id: 'rewardsMakeupDialog',
    title: '补回这一天',
    text: '每轮一次，仅能补当前连续签到周期已过去的一天。',
    leave: '暂不补签',
    choices: rewards.missedDays.map(day => [day, () => rewards.load({ action: 'signin', day })]),
  });

export const askForReset = (rewards: Rewards) =>
  ask({
    id: 'rewardsResetDialog',
    title: '重置领奖设备？',
    text: '将当前客户端设为领奖设备，原设备将不能继续领奖。成功后须等待 7 天才能再次自行重置。',
    note: '历史签到、补签次数和已到账奖励保持不变。重置不会自动签到或领取奖励。',
    leave: '取消',
    choices: [['确认重置', () => rewards.load({ action: 'reset_device', requestId: operationId() })]],
  });
