// The sample production: a short series of three episodes, from the novel's text to screenplay, people, places and shots.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

export const PROJECT = 'demo-starlight';
export const TITLE = '星光旅行';
/** The script's id, both in the browser's store and in the project's folder. */
export const DRAFT = 'starlight-draft';

/** The novel is one of the page files, because the demonstration offers it for download. A built program has it elsewhere. */
export const story = () => {
  const places = ['ui/demo-media', '../app/ui/static/demo-media', '../../app/ui/static/demo-media'];
  const files = places.map(path => join(import.meta.dirname, path, '星光旅行.txt'));
  return readFileSync(files.find(path => existsSync(path)) ?? files[0]!, 'utf8').trim();
};

export interface Asset {
  id: string;
  kind: 'character' | 'scene' | 'prop';
  name: string;
  description: string;
  /** What its picture was made from. */
  prompt: string;
  gender?: 'male' | 'female';
  /** The word for it in the screenplay, if that isn't its name. */
  spoken?: string;
}

export const ASSETS: readonly Asset[] = [
  {
    ...{ id: 'starlight-hat', kind: 'character', name: '斗笠客', gender: 'male' },
    description: '赶夜路的旅人，话少，守信。答应送一颗落下来的星星回家。',
    prompt: '斗笠客，男性角色，三十岁上下，宽檐竹斗笠压低眉眼，深色长衣，背后斜挂短刀，正面半身设定图',
  },
  {
    ...{ id: 'starlight-lady', kind: 'character', name: '沈青梧', gender: 'female' },
    description: '临江客栈的主人，利落、心软，会撑船。发簪上的红珠是母亲留下的。',
    prompt: '沈青梧，女性角色，二十多岁，黑发盘髻，红珠发簪，暗红色衣衫，侧脸半身设定图',
  },
  {
    ...{ id: 'starlight-bamboo', kind: 'scene', name: '竹林小径' },
    description: '故事开始的地方。竹影层层叠叠，只有灯走过的地方是亮的。',
    prompt: '竹林小径，层层竹影，薄雾，青绿色调，空镜',
  },
  {
    ...{ id: 'starlight-inn', kind: 'scene', name: '临江客栈' },
    description: '两层木楼，檐下挂灯，门外就是渡口。',
    prompt: '客栈，两层木楼，院门外远山如屏，檐下暖光，空镜',
  },
  {
    ...{ id: 'starlight-river', kind: 'scene', name: '雾中江面' },
    description: '群峰夹江，晨雾贴着水面，一叶扁舟。',
    prompt: '江面，晨雾，一叶扁舟，两岸青山，空镜',
  },
  {
    ...{ id: 'starlight-snow', kind: 'scene', name: '雪山小屋' },
    description: '覆雪山脊，圆月，半山腰亮着一扇窗。',
    prompt: '月夜，圆月悬空，山腰小屋亮着一扇窗，深蓝色调，空镜',
  },
  {
    ...{ id: 'starlight-lake', kind: 'scene', name: '河灯节湖面' },
    description: '千盏河灯同时升起，塔楼倒映在水里。',
    prompt: '河灯节，千盏河灯与孔明灯，塔楼灯火倒映水中，空镜',
  },
  {
    ...{ id: 'starlight-lamp', kind: 'prop', name: '星星灯' },
    description: '黄铜提灯，里面没有烛火，养着一颗星。灯底系红穗。',
    prompt: '道具设定图，星星灯，黄铜骨架玻璃提灯，灯中悬着一颗发光的星，红色灯穗',
  },
  {
    ...{ id: 'starlight-pin', kind: 'prop', name: '红珠发簪', spoken: '发簪' },
    description: '金簪，红珠下垂三颗珍珠。第三集里，红珠系上了灯穗。',
    prompt: '道具设定图，红珠发簪，金色簪身，红珠与三颗珍珠，暖色背景',
  },
];

export interface Shot {
  title: string;
  /** The shot's lines of the screenplay. The texts of all shots together are the whole screenplay. */
  text: string;
  prompt: string;
}

interface Episode {
  title: string;
  summary: string;
  /** Its part of the novel begins with these words. */
  begins: string;
  shots: readonly Shot[];
  /** False for the last episode, which has a screenplay but no storyboard yet. */
  storyboard: boolean;
}

const SOUND = { bamboo: '竹叶轻响，远处水声', river: '桨声，水滴声', snow: '风雪声，渐弱', lake: '人声渐远，弦乐渐入' };

export const EPISODES: readonly Episode[] = [
  {
    title: '竹林里的灯',
    summary: '斗笠客提着星星灯来到临江客栈，沈青梧决定替他撑船过江。',
    begins: '夜色落进竹林',
    storyboard: true,
    shots: [
      {
        title: '灯入竹林',
        text: '1-1 夜 外 竹林小径\n△ 夜色落进竹林。斗笠客提着星星灯，从竹影深处缓缓走来。',
        prompt: `全景，镜头低位缓慢推近。竹林小径层层竹影，斗笠客提着星星灯由远及近，灯光所到之处竹叶逐片亮起。${SOUND.bamboo}。`,
      },
      {
        title: '灯里的星',
        text: '△ 灯里没有烛火，只养着一颗落下来的星。\n斗笠客：再走一程，就到江边了。',
        prompt: '特写，焦点落在星星灯上，灯中的星随步伐轻轻起伏，光在斗笠客的指节上流动。他低声说：“再走一程，就到江边了。”',
      },
      {
        title: '檐下来客',
        text: '1-2 夜 外 临江客栈\n△ 客栈檐下亮着灯。沈青梧正在理账，发簪上的红珠轻轻一晃。\n沈青梧：这么晚了，还要过江？',
        prompt:
          '中景，侧面机位。临江客栈檐下暖光，沈青梧合着账本抬头，红珠发簪轻晃。她问：“这么晚了，还要过江？”远处渡口的水声。',
      },
      {
        title: '看得见银河的窗',
        text: '△ 斗笠客把灯放在桌上，星光漫过墙面。\n斗笠客：星星只认夜路。',
        prompt: '近景转全景，斗笠客把星星灯放上木桌，星光铺满墙面，像忽然开了一扇看得见银河的窗。他说：“星星只认夜路。”',
      },
      {
        title: '撑船的人',
        text: '△ 沈青梧看了很久，合上账本。\n沈青梧：江上雾大，我替你撑船。',
        prompt: '近景，固定机位，沈青梧的侧脸被星光照亮。她合上账本，说：“江上雾大，我替你撑船。”停半拍，画面渐暗。',
      },
    ],
  },
  {
    title: '雪山的窗',
    summary: '两人渡江、上雪山，星星的光越来越弱，半山腰的小屋给他们指了路。',
    begins: '天没亮',
    storyboard: true,
    shots: [
      {
        title: '雾里行舟',
        text: '2-1 晨 外 雾中江面\n△ 一叶扁舟离岸。群峰从雾里浮出来，又一座座退回雾里。',
        prompt: `远景，镜头缓慢横移。雾中江面，沈青梧撑船，斗笠客坐在船头，星星灯照出一圈安静的水面。${SOUND.river}。`,
      },
      {
        title: '风雪石阶',
        text: '2-2 夜 外 雪山小屋\n△ 风雪漫过石阶，灯光越来越暗。沈青梧解下披风裹住灯。\n沈青梧：它冷了。',
        prompt: `中景，手持跟拍。风雪里沈青梧解下披风，把星星灯裹进怀里。她说：“它冷了。”${SOUND.snow}。`,
      },
      {
        title: '它是想家',
        text: '△ 斗笠客望向山脊，圆月悬在头顶。\n斗笠客：它是想家。',
        prompt: '近景，仰拍。斗笠客抬起斗笠，圆月在他身后升起。他说：“它是想家。”',
      },
      {
        title: '亮着的窗',
        text: '△ 半山腰的小屋还亮着窗。屋里没有人，炉火却是热的。\n△ 桌上留着一张字条：往有灯的地方走。',
        prompt: '全景推至特写，雪山小屋的窗在夜里亮着。镜头穿过窗格，停在桌上的字条，星星灯的光重新亮起来。',
      },
    ],
  },
  {
    title: '千灯归星',
    summary: '河灯节的夜晚，星星灯飞进漫天灯火，两人决定跟着它继续走。',
    begins: '河灯节的夜晚',
    storyboard: false,
    shots: [
      {
        title: '千灯升起',
        text: '3-1 夜 外 河灯节湖面\n△ 湖面上千盏河灯同时升起，塔楼的倒影随水纹晃动。',
        prompt: `全景，镜头缓慢升起。${SOUND.lake}。`,
      },
      {
        title: '红珠',
        text: '△ 沈青梧取下发簪上的红珠，系在星星灯的灯穗上。\n沈青梧：让它认得回来的路。',
        prompt: '特写，红珠系上灯穗。',
      },
      {
        title: '归星',
        text: '△ 斗笠客松开手，星星灯飞进漫天灯火，成为其中一颗星。\n沈青梧：你呢，接下来往哪儿去？\n斗笠客：跟着它走。它亮的地方，都算同路。',
        prompt: '仰拍，星星灯升空。',
      },
    ],
  },
];

export const episodeId = (index: number) => `starlight-episode-${index + 1}`;
export const screenplayOf = ({ shots }: Episode): string => shots.map(({ text }) => text).join('\n');

/** The novel's text of each episode. */
export function chapters(): string[] {
  const text = story();
  const starts = EPISODES.map(({ begins }) => text.indexOf(begins));
  return starts.map((start, index) => text.slice(start, starts[index + 1]).trim());
}
