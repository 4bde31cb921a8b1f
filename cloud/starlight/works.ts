// Adds a sample project to the demo account: videos with their references, pictures, the project's library and Skills.
import { createHash } from 'node:crypto';
import { money } from '../../app/rules/prices.ts';
import type { ImageJob } from '../image/images.ts';
import { pixelsOf } from '../image/settings.ts';
import type { Cloud } from '../index.ts';
import type { CloudAsset, CloudProject } from '../library/library.ts';
import { addWork, HOUR, SAMPLES_KEPT_MS, type Work } from '../video/past-works.ts';
import { DAY, type Reference } from '../video/tasks.ts';
import { ASSETS, DRAFT, EPISODES, episodeId, PROJECT, screenplayOf, story, TITLE } from './story.ts';

/**
 * The username and the wallet on the records added here. The account must already exist under this
 * name when `addStarlight` runs.
 */
export const OWNER = 'demo';

/** Makes an id like those of tasks and uploads. The same name always gives the same id, so that sample records can contain it. */
function idOf(name: string): string {
  // Hex digits 12 and 16 of the hash are skipped, and a fixed 4 and 8 take their places. The
  // groups of 8, 4, 4, 4 and 12 digits then have the form of a version 4 UUID.
  const hash = createHash('sha256').update(name).digest('hex');
  return `${hash.slice(0, 8)}-${hash.slice(8, 12)}-4${hash.slice(13, 16)}-8${hash.slice(17, 20)}-${hash.slice(20, 32)}`;
}

/**
 * Builds the same `task-` id that `addStarlight` gives the video, so the path is known without
 * looking the task up. The two must change together.
 */
export const videoOf = (name: string) => `/api/user/tasks/task-${idOf(name)}/content`;

/** Newest first. `shows` names the people, places and things whose pictures were sent as references. */
const VIDEOS: (Omit<Work, 'references'> & { name: string; shows: string[] })[] = [
  {
    ...{ name: 'lanterns', age: 0.4, resolution: '1080p', shows: ['河灯节湖面', '斗笠客', '星星灯'] },
    prompt: '千盏河灯同时升起，斗笠客松开手，星星灯飞进漫天灯火，镜头缓缓上升。',
  },
  {
    ...{ name: 'cloak', age: 1.1, duration: 10, shows: ['沈青梧', '星星灯'] },
    ...{ prompt: '风雪漫过石阶，沈青梧解下披风裹住灯，低声说：“它冷了。”' },
    failure: '参考图片与提示词的人物数量不一致，请调整后重试。',
  },
  {
    ...{ name: 'window', age: 1.9, shows: ['雪山小屋', '斗笠客'] },
    prompt: '圆月悬在夜空，半山腰的小屋亮着一扇窗，镜头从月亮缓缓落到窗前。',
  },
  {
    ...{ name: 'river', age: 3.2, ratio: '9:16', shows: ['雾中江面', '沈青梧', '斗笠客'] },
    prompt: '群峰从雾里浮出来，一叶扁舟划过江面，船头的光照出一圈安静的水。',
  },
  {
    ...{ name: 'inn', age: 5.5, shows: ['临江客栈', '沈青梧', '红珠发簪'] },
    prompt: '客栈门前，檐下暖光一盏盏亮起，沈青梧合上账本，抬头看向来客。',
  },
  {
    ...{ name: 'bamboo', age: 8, shows: ['竹林小径', '斗笠客', '星星灯'] },
    prompt: '竹林小径，竹影层层叠叠，斗笠客提着光缓步走来，光所到之处竹叶逐片亮起。',
  },
  {
    ...{ name: 'bamboo-draft', age: 8.6, model: 'yunjing-2-lite', shows: ['竹林小径', '斗笠客'] },
    prompt: '清晨竹林，斗笠客沿竹间小径走远，阳光穿过叶隙落在石阶上。',
  },
  {
    ...{ name: 'snow', age: 21, shows: ['雪山小屋'] },
    prompt: '覆雪的山脊连成一线，冰峰在晨光里由蓝转金，航拍掠过。',
  },
  {
    ...{ name: 'next-sea', age: 28, shows: [] },
    prompt: '下一季先导：晚霞里的三桅帆船驶过平静海面，桅杆顶上亮着一颗星。',
  },
  {
    ...{ name: 'next-dune', age: 30, duration: 10, shows: ['斗笠客'] },
    prompt: '下一季先导：大漠落日，三名旅人沿沙脊前行，长影拖在身后。',
  },
];

export interface Picture {
  /**
   * The job id and the charge id are both made from this, so it has to be unique within
   * `PICTURES`.
   */
  name: string;
  title: string;
  prompt: string;
  /**
   * Must be a key of `sizes` in the settings of the picture's resolution, because the job's size
   * is looked up by it.
   */
  ratio: string;
  /**
   * Hours before the moment the samples are added: 29.5 puts the job twenty-nine and a half hours
   * back.
   */
  age: number;
  count?: number;
  resolution?: string;
}

/** Oldest first, as the gallery keeps them. */
export const PICTURES: readonly Picture[] = [
  {
    name: 'hat',
    title: '斗笠客 定妆',
    ratio: '3:4',
    age: 30,
    prompt: '斗笠客定妆，男性角色，宽檐竹斗笠，深色长衣，冷色逆光，半身像',
  },
  {
    name: 'lady',
    title: '沈青梧 定妆',
    ratio: '3:4',
    age: 29.5,
    prompt: '沈青梧定妆，女性角色，黑发盘髻，红珠发簪，暖色夕照，侧脸半身像',
  },
  {
    name: 'lamp',
    title: '星星灯 设定',
    ratio: '3:4',
    age: 29,
    prompt: '道具设定图，星星灯，黄铜骨架玻璃提灯，灯中悬着一颗发光的星，红色灯穗',
  },
  { name: 'inn', title: '临江客栈', ratio: '16:9', age: 10, prompt: '客栈院门，两层木楼，檐下暖光，远山如屏，宽银幕构图' },
  { name: 'river', title: '雾中江面', ratio: '3:4', age: 9, prompt: '雾中江面，一叶扁舟，两岸青山倒映水中，水墨气息' },
  {
    name: 'window',
    title: '亮着的窗',
    ratio: '16:9',
    age: 8.5,
    prompt: '月夜，圆月下的山腰小屋亮着一扇窗，深蓝色调，宽银幕构图',
  },
  {
    name: 'poster',
    title: '竖版海报',
    ratio: '9:16',
    age: 4,
    resolution: '2k',
    prompt: '竖版海报，竹林小径，竹影深处一人提光而行，上方留白放片名',
  },
  {
    name: 'lanterns',
    title: '千灯归星',
    ratio: '16:9',
    age: 2,
    count: 2,
    prompt: '河灯节，千盏河灯与孔明灯同时升起，塔楼灯火倒映水中，宽银幕构图',
  },
  {
    name: 'chat',
    title: '方形封面',
    ratio: '1:1',
    age: 1.5,
    prompt: '方形封面，河灯节的夜晚，千盏灯火升起，中央留出片名位置，暖金与深蓝',
  },
];
/**
 * `addPictures` stores a job under this id and `picturesOf` finds it again by the same id.
 */
export const jobOf = (name: string) => `sample-starlight-${name}`;

const SKILLS = [
  {
    ...{ id: 'skill-starlight-shots', name: '星光旅行 · 分镜写法' },
    prompt:
      '每个镜头只写一个动作。\n顺序：景别 → 机位与运镜 → 地点与光 → 人物与动作 → 对白 → 声音。\n人物、场景和道具用资产库里的名字，不另起称呼。\n夜景只留一个光源：星星灯。',
  },
  {
    ...{ id: 'skill-starlight-tone', name: '星光旅行 · 画面基调' },
    prompt: '古风动画，剪影与柔光，低饱和底色上只留一处暖光。\n画面安静，留白多于细节；不出现现代物件，不出现文字。',
  },
  {
    ...{ id: 'template-starlight-character', name: '人物定妆图模板' },
    prompt: '〔姓名〕，〔性别〕角色，〔年龄〕，〔发型与头饰〕，〔衣着〕，〔神态〕，半身设定图，纯净背景，光线来自一侧',
  },
];

/**
 * Depends on nothing but the asset's id, so `addLibrary` and `referencesTo` arrive at the same
 * upload name independently.
 */
const uploadOf = (asset: { id: string }) => `${idOf(asset.id)}.png`;
const addressOf = ({ hosts }: Cloud, upload: string) => `${hosts.cloud}/api/uploaded-image/uploads/${upload}`;

/** The pictures of these people, places and things as references of a video. */
export const referencesTo = (cloud: Cloud, names: readonly string[]): Reference[] =>
  names.flatMap(name => {
    const asset = ASSETS.find(one => one.name === name);
    const upload = asset ? uploadOf(asset) : '';
    // A name without an asset, or whose picture isn't in the upload store, drops out silently
    // instead of giving an address that leads nowhere. For the videos to have references,
    // `addLibrary` must therefore have filled the store first.
    return cloud.uploads.uploads.has(upload) ? [{ type: 'reference_image', url: addressOf(cloud, upload), name }] : [];
  });

function addLibrary(cloud: Cloud, createdAt: number): void {
  const assets = cloud.state.table<CloudAsset>('assets');
  const own = { username: OWNER, version: 1, createdAt };
  for (const { id, kind, name, prompt } of ASSETS) {
    // Scenes get a wide picture, and the other kinds an upright one.
    const [width, height] = kind === 'scene' ? [1360, 768] : [768, 1024];
    const upload = uploadOf({ id });
    // The entry carries a seed, a prompt and a size in place of image bytes. As the seed is the
    // asset's id, it stays the same from run to run.
    cloud.uploads.uploads.set(upload, {
      ...{ username: OWNER, type: 'image/png', name: `${name}.png`, at: createdAt },
      picture: { seed: id, prompt, width, height, type: 'png' },
    });
    assets.set(id, { ...own, id, kind, name, prompt, projectId: PROJECT, upload: addressOf(cloud, upload) });
  }
  for (const skill of SKILLS) assets.set(skill.id, { ...own, ...skill, kind: 'prompt', projectId: '' });
  for (const [index, episode] of EPISODES.entries()) {
    // The heading is part of the text that is hashed below, so a changed title gives the episode a
    // new id, just as a changed screenplay does.
    const prompt = `# ${episode.title}\n\n${screenplayOf(episode)}`;
    // The script page would keep the same text under the same id.
    const id = `novel-${episodeId(index)}-${createHash('sha256').update(prompt).digest('hex').slice(0, 20)}`;
    const name = `${TITLE} · ${episode.title}`;
    assets.set(id, { ...own, id, kind: 'prompt', name, prompt, textPurpose: 'script', projectId: PROJECT });
  }
}

/** Adds the sample pictures and returns what they cost. */
function addPictures({ clock, images, accounts }: Cloud): number {
  let spent = 0;
  for (const { name, age, count = 1, resolution = '1k', prompt, ratio } of PICTURES) {
    // Ages may be fractions, so the product is rounded down to keep the time a whole number.
    const createdAt = Math.floor(clock.now() - age * HOUR);
    // Throws if a picture names a resolution that the image settings don't have; the `!` only
    // quiets the type checker.
    const { price, sizes } = images.settings().resolutionSettings[resolution]!;
    // The pictures of a job end four seconds apart, the first after nine: with a count of 2,
    // `endsAt` is `createdAt` + 9000 and `createdAt` + 13000.
    const job: ImageJob = {
      ...{ jobId: jobOf(name), username: OWNER, projectId: PROJECT, resolution, count, price, createdAt, size: sizes[ratio] },
      ...{ prompt, ratio, failures: [], refunded: 0, deleted: [] },
      endsAt: Array.from({ length: count }, (_, index) => createdAt + 9000 + index * 4000),
      keptUntil: createdAt + SAMPLES_KEPT_MS,
    };
    images.keep(job);
    const amount = money(price * count);
    accounts.charge({
      id: `charge:image:${OWNER}/${job.jobId}`,
      wallet: OWNER,
      kind: 'consume',
      amount,
      about: job.jobId,
      at: createdAt,
    });
    // Adds the rounded amount that was charged, not the raw price, so that the later recharge
    // matches the charges.
    spent += amount;
  }
  return spent;
}

/**
 * The order of the steps matters: the library comes before the videos, which refer to its
 * pictures, and the recharge comes last, when the whole cost is known.
 */
export function addStarlight(cloud: Cloud): void {
  const { accounts, clock, state } = cloud;
  const now = clock.now();
  const account = accounts.accounts.get(OWNER)!;
  const times = { createdAt: now - 20 * DAY, updatedAt: now - HOUR };
  state.table<CloudProject>('projects').set(PROJECT, {
    ...{ id: PROJECT, username: OWNER, name: TITLE, projectKind: 'studio', ...times },
    documents: {
      draft: { revision: 3, mutationId: 'sample-draft', value: { version: 1, id: DRAFT, text: story(), assets: [] } },
    },
  });
  addLibrary(cloud, times.createdAt);
  let spent = addPictures(cloud);
  // `reverse` works in place, so it gets a copy. The oldest video is added first and gets the
  // lowest number: of the ten, `next-dune` is number 1 and `lanterns` is number 10.
  for (const [index, { name, shows, ...work }] of [...VIDEOS].reverse().entries()) {
    const known = { id: `task-${idOf(name)}`, references: referencesTo(cloud, shows) };
    spent += addWork(cloud, account, { ...work, project: PROJECT, ...known }, index + 1, `web:sample:${index + 1}`);
  }
  // Pays in what the samples have cost, so that the account still has its whole opening balance.
  accounts.move({
    ...{ id: 'samples:demo', wallet: OWNER, kind: 'recharge', source: 'cash' },
    ...{ amount: money(spent), cash: money(spent), at: now - DAY },
  });
}

/** The sample pictures, each with its job and its size. */
export function picturesOf({ images }: Pick<Cloud, 'images'>) {
  return PICTURES.flatMap(picture => {
    const job = images.find(OWNER, jobOf(picture.name));
    // One deleted picture hides its whole job, even if the job has other pictures left.
    if (!job || job.deleted.length) return [];
    const [width, height] = pixelsOf(job.size!);
    // Gives one row for each picture of a job, not for each job: `lanterns` has a count of 2 and
    // gives two rows, with indexes 0 and 1.
    return job.endsAt.map((_, index) => ({ picture, job, index, width, height }));
  });
}
