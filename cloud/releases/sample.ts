/*
 * Supplies the sample prompts release and plans it for a new cloud. Planning only stores the
 * release with its time. The first read of the feed after that publishes it, unless prompts have
 * been published by then.
 */
import type { PromptsRelease } from '../../app/rules/releases.ts';
import type { Cloud } from '../index.ts';

/**
 * 15 minutes, which is 900,000 milliseconds on the cloud's clock. A test that moves this clock
 * needn't wait.
 */
const SAMPLE_RELEASE_DELAY_MS = 15 * 60_000;

/**
 * Planning doesn't check this content. It goes through validateRelease when it is published, so a
 * mistake here would show up as an error while the feed is read.
 */
const PROMPTS: PromptsRelease = {
  version: '1.1.0',
  notes: `九种画风重新打磨，换一次就能看出不同：
· 写实电影更像真实镜头，肤色和夜景噪点更自然
· 水墨与国风留白更从容，不再铺满整个画面
· 赛博朋克收住霓虹，人物不再被灯光淹没

用途模板也更细：角色设定图固定三视图，场景图不再混入路人，视频模板会写清镜头怎样运动。`,
  minClientVersion: '1.2.0',
  styles: [
    {
      id: 'film',
      prompt: '写实电影画面，真实材质与自然肤色，单一主光源，暗部保留细节，克制的电影色彩，浅景深，细微胶片颗粒。',
    },
    { id: 'anime', prompt: '二次元动画，干净均匀的线稿，两级赛璐璐明暗，五官比例稳定，背景比人物低一级饱和度。' },
    { id: '3d', prompt: '3D渲染，可信的体积与重量，基于物理的材质，柔和全局光照与清楚的接触阴影，表面带细小磨损。' },
    { id: 'ink', prompt: '中国水墨，宣纸肌理，浓淡干湿分出远近，大面积留白，轮廓以飞白收笔，只点一处朱砂。' },
    { id: 'chinese', prompt: '国风插画，东方造型与传统纹样，石青、赭石与米白，线条有顿挫，画面留出呼吸的空间。' },
    { id: 'cyberpunk', prompt: '赛博朋克，雨后的未来街区，青与品红两种霓虹，人物有独立的正面光，远处没入薄雾。' },
    { id: 'oil', prompt: '油画，厚涂笔触顺着形体走，暗部透明、亮部堆叠，色彩冷暖交替，边缘有虚有实。' },
    { id: 'pixel', prompt: '像素艺术，统一像素网格，轮廓清晰，十六色以内的色板，不使用渐变与抗锯齿。' },
    { id: 'line', prompt: '漫画线描，黑白分明，线条粗细表现前后，阴影用排线与网点，重要处留白。' },
  ],
  templates: {
    character: '全身角色设定图，正面、侧面、背面三视图并排，比例与服装一致，自然站姿，纯色背景，不加文字。',
    scene: '环境概念图，广角展示完整空间、入口与光源方向，不出现人物，前中后景层次清楚。',
    prop: '道具参考图，主体居中，附一处材质细节，结构完整可辨，纯色背景，柔和投影。',
    storyboard: '保持人物、服装与场景连续，写清景别、机位和人物站位，一格只讲一个动作。',
    video: '保持人物、服装与空间连续，先写主体动作，再写镜头运动，动作起止清楚，速度自然。',
  },
};

/** Publishes new prompt templates a while after the first start, so that their notice doesn't disturb a new user. */
export const addSampleRelease = ({ releases, clock }: Cloud): void =>
  releases.plan('prompts', PROMPTS, clock.now() + SAMPLE_RELEASE_DELAY_MS);
