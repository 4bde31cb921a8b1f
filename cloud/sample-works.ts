import { API_KEY_PREFIX } from '../app/rules/brand.ts';
import type { ApiKey } from './account/api-keys.ts';
import { Refusal } from './core/http.ts';
import type { Cloud } from './index.ts';
import type { CloudProject } from './library/library.ts';
import { addStarlight, referencesTo } from './starlight/works.ts';
import { addWork, HOUR, type Work } from './video/past-works.ts';
import { DAY } from './video/tasks.ts';

/** Unconnected scenes, for accounts that need only a list of videos. `shows` names the assets whose pictures were sent along. */
const WORKS: (Omit<Work, 'age'> & { shows?: string[] })[] = [
  { prompt: '雨夜长街，霓虹招牌映在积水里，撑伞的人停在街心回头。' },
  { prompt: '群峰之间一叶扁舟，船头灯火映在水面，雾气贴着江面流动。', shows: ['雾中江面'], ratio: '9:16' },
  { prompt: '千盏河灯顺流而下，远处楼阁亮着暖光，孔明灯缓缓升起。', shows: ['河灯节湖面', '星星灯'], resolution: '1080p' },
  {
    ...{
      prompt: '沈青梧在雪山脚下回望，风雪渐大，发簪上的红珠轻轻摇晃，远处传来驼铃声。',
      shows: ['沈青梧', '红珠发簪'],
      duration: 10,
    },
    failure: '参考图片与提示词的人物数量不一致，请调整后重试。',
  },
  { prompt: '清晨竹林，斗笠客缓步而行，阳光穿过叶隙落在石阶上。', shows: ['竹林小径', '斗笠客'], ratio: '3:4' },
  { prompt: '大漠落日，三名旅人沿沙脊前行，长影拖在身后。', shows: ['斗笠客'], duration: 10 },
  { prompt: '月夜雪山，半山腰一点灯火忽明忽暗。', shows: ['雪山小屋'], model: 'yunjing-2-lite' },
  { prompt: '晚霞里的三桅帆船驶过平静海面，镜头缓缓推近。' },
  { prompt: '雾中古镇客栈，檐下灯笼一盏盏亮起。', shows: ['临江客栈'] },
  { prompt: '雨巷深处，纸伞转过墙角，只留下一串水花。', shows: ['斗笠客'], ratio: '9:16' },
  {
    prompt: '冰封湖面裂开一道细纹，远处传来低沉的回响。',
    shows: ['雪山小屋'],
    failure: '生成服务繁忙，任务未完成，费用已退回。',
  },
  { prompt: '烟火在河面上空绽开，人群的剪影仰头张望。', shows: ['河灯节湖面'], model: 'yunjing-2-lite' },
];

function workOf(cloud: Cloud, number: number): Omit<Work, 'age'> {
  const { shows = [], ...work } = WORKS[number % WORKS.length]!;
  return { ...work, references: referencesTo(cloud, shows) };
}

/** The program lists videos by project, so each account with sample videos needs a project. */
function addProject({ clock, state }: Cloud, username: string, name: string): string {
  const id = `sample-${username}`;
  const times = { createdAt: clock.now() - 3 * DAY, updatedAt: clock.now() };
  state.table<CloudProject>('projects').set(id, { id, username, name, projectKind: 'studio', ...times, documents: {} });
  return id;
}

/** Adds earlier work of the sample accounts. Without it, many pages would be empty after signing in. */
export function addSampleWorks(cloud: Cloud) {
  const { accounts, clock, state } = cloud;
  const now = clock.now();
  state.together(() => {
    addStarlight(cloud);

    // As if these keys were created on another computer: nobody knows their values, so they can't be used.
    const keys = state.table<ApiKey>('api-keys');
    const key = { username: 'demo', hash: '', quotaRevision: 1 };
    keys.set('sample-server', {
      ...{ ...key, id: 'sample-server', name: '生产服务器', enabled: true, prefix: `${API_KEY_PREFIX}7kQ2mX…` },
      ...{ createdAt: now - 12 * DAY, lastUsedAt: now - 12 * HOUR, quotaLimit: 200, quotaUsed: 36.5 },
    });
    keys.set('sample-trial', {
      ...{ ...key, id: 'sample-trial', name: '联调测试', enabled: false, prefix: `${API_KEY_PREFIX}Ba91Ls…` },
      ...{ createdAt: now - 18 * DAY, quotaLimit: null, quotaUsed: 0 },
    });

    for (const [n, name] of ['studio01', 'studio02', 'studio'].entries()) {
      const project = addProject(cloud, name, '江南短片');
      addWork(cloud, accounts.accounts.get(name)!, { ...workOf(cloud, n), age: 2 + n, project }, 1, `web:sample:${name}`);
    }
  });
}

/** Gives the account `heavy` so many tasks that a slow list is noticed. */
export function addHeavyWorks(cloud: Cloud) {
  const heavy = cloud.accounts.accounts.get('heavy')!;
  if (cloud.tasks.of('heavy').length) return;
  const add = () => {
    const project = addProject(cloud, 'heavy', '两千个镜头');
    for (let n = 0; n < 2000; n++) {
      const failure = n % 9 ? undefined : '生成服务繁忙，任务未完成。';
      const work = { ...workOf(cloud, n), age: (2010 - n) / 100, failure, project };
      addWork(cloud, heavy, work, n + 1, `web:heavy:${n + 1}`);
    }
  };
  try {
    cloud.state.together(add);
  } catch (error) {
    // At today's prices the account may lack the credits for so many tasks. The user can still sign in, without these tasks.
    if (!(error instanceof Refusal)) throw error;
  }
}
