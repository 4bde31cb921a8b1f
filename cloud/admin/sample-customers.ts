// Sample data for the administration's pages, for example a recharge booked by hand, an invitation reward and a stuck task.
import { type Account, SAMPLE_PASSWORD } from '../account/accounts.ts';
import { ordersOf } from '../account/payments.ts';
import { beijingDay } from '../core/operations.ts';
import type { Cloud } from '../index.ts';
import { addSampleActivity } from './services/samples.ts';
import { addWork } from '../video/past-works.ts';
import { DAY } from '../video/tasks.ts';
import { costsOf } from './finance.ts';
import { optionalUpscales } from './tasks.ts';

/**
 * Creates two invented customers, one invited by the other, with enough money, tasks and activity
 * to fill the administration's pages. `addSampleCustomers` makes both accounts first, because the
 * later steps book on their wallets and link them to each other. Times are counted back from the
 * cloud's clock, so the samples look recent whenever they are added. All of it runs inside one
 * `together` call.
 */
const HOUR = 3_600_000;
const INVITER = 'linxi';
const INVITED = '沙海旅人剧组';

function addMoney(cloud: Cloud, inviter: Account, invited: Account): void {
  const { accounts, clock, rewards } = cloud;
  const ago = (hours: number) => clock.now() - hours * HOUR;
  const recharge = { kind: 'recharge', source: 'cash' } as const;
  // The recharge booked by hand: its id starts with `manual:` and no payment order is stored for
  // it.
  accounts.move({
    ...{ ...recharge, id: 'manual:sample', about: 'M20260001', wallet: INVITER, amount: 300, cash: 300 },
    ...{ actor: 'operator', note: '对公转账', at: ago(60) },
  });
  // `P` followed by 32 hexadecimal characters, the four given ones repeated eight times.
  const id = `P${'5a17'.repeat(8)}`;
  ordersOf(cloud).set(id, {
    ...{ id, username: INVITED, provider: 'wechat', amount: 200, credits: 200, wallet: 'personal', status: 'paid' },
    ...{ createdAt: ago(30), expires: ago(29), tradeId: 'T4200002318' },
  });
  // The paid order above and this entry belong together: `about` holds the order's id, and amount
  // and time are the same in both.
  accounts.move({ ...recharge, id: `order:${id}`, about: id, wallet: INVITED, amount: 200, cash: 200, at: ago(30) });
  rewards.rewards.set(inviter.username, { ...rewards.of(inviter.username), enrolled: true });
  // Set before the share is booked, because the call below passes only the invited account and
  // names no inviter.
  rewards.rewards.set(invited.username, { ...rewards.of(invited.username), invitedBy: inviter.username });
  rewards.shareRecharge(invited, id, 200);
  // Dated two and five days back, as Beijing calendar days.
  const costs = [
    { id: 'sample-models', cost_date: beijingDay(ago(48)), amount: 186.4, note: '视频模型上游账单', actor: 'owner' },
    { id: 'sample-storage', cost_date: beijingDay(ago(120)), amount: 42, note: '对象存储与流量', actor: 'operator' },
  ];
  for (const cost of costs) costsOf(cloud).set(cost.id, cost);
}

function addTasks(cloud: Cloud, inviter: Account, invited: Account): void {
  const { tasks, images, clock } = cloud;
  const now = clock.now();
  addWork(
    cloud,
    invited,
    { prompt: '三名旅人沿沙脊前行，风吹起细沙，镜头缓慢拉远，露出整片沙海。', age: 0.8 },
    1,
    'web:sample:1',
  );
  addWork(cloud, invited, { prompt: '海上落日，三桅帆船缓缓驶过金色的水面。', age: 4 }, 2, 'canvas:sample:2');
  addWork(cloud, inviter, { prompt: '雨后的临江客栈，斗笠客收伞进门，檐下灯火在积水里晃动。', age: 1.4 }, 1, 'web:sample:stuck');
  // Moves the end of the inviter's tasks 30 days ahead, so that they stay unfinished. It applies
  // to every task the account has at this point; a sample that should finish has to be added after
  // the loop.
  for (const stuck of tasks.of(INVITER))
    tasks.change(stuck, { desktop: true, preparedAt: now + 30 * DAY, endsAt: now + 30 * DAY });

  const createdAt = now - 2 * HOUR;
  // The three end times, 9, 14 and 21 seconds after the start, match `count`. One failure is
  // included, so the pages also have an error to show.
  const job = {
    ...{ jobId: 'sample-lanterns', username: INVITER, projectId: '', prompt: '千盏河灯顺流而下，远处楼阁亮着暖光。' },
    ...{ ratio: '16:9', resolution: '1k', count: 3, price: 0.1, createdAt, refunded: 0, deleted: [] },
    endsAt: [9000, 14_000, 21_000].map(ms => createdAt + ms),
    failures: [{ index: 2, error: '图片未通过内容审核，请调整提示词后重试' }],
  };
  images.charge(job);
  images.keep(job);

  const taskId = 'up-7c41e09a52';
  const upscale = { taskId, username: INVITED, sourceTaskId: 'vt_8f2ba8fe02', sourceName: '沙海旅人 · 片头', resolution: '4K' };
  // Ten billed seconds at 0.2 make the amount of 2 that is charged below. Change these numbers
  // together, and keep both times at 29 hours ago, or the record and its charge will disagree.
  optionalUpscales(cloud).set(taskId, { ...upscale, billedSeconds: 10, unitPrice: 0.2, createdAt: now - DAY - 5 * HOUR });
  const charge = { id: `charge:upscale:${taskId}`, wallet: INVITED, kind: 'consume', amount: 2, about: taskId };
  cloud.accounts.charge({ ...charge, at: now - DAY - 5 * HOUR });
}

export function addSampleCustomers(cloud: Cloud): void {
  const { accounts, clock } = cloud;
  // The password is hashed once, and both accounts share the result.
  const common = { role: 'user', password: accounts.hashPassword(SAMPLE_PASSWORD), apiAccess: false } as const;
  // `days` is the age of the account. The invited one is 2 days old, so its recharge 30 hours ago
  // falls after its registration.
  const add = (username: string, email: string, days: number) =>
    accounts.accounts.set(username, { ...common, username, loginName: username, email, createdAt: clock.now() - days * DAY });
  cloud.state.together(() => {
    const inviter = add(INVITER, 'linxi@davedu.example', 21);
    const invited = add(INVITED, 'shahai@davedu.example', 2);
    addMoney(cloud, inviter, invited);
    addTasks(cloud, inviter, invited);
    addSampleActivity(cloud, inviter.username);
  });
}
