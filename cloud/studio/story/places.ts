// Finds places, times of day and things in a story, by the nouns that Chinese stories use for them.
import { distinct } from './sentences.ts';

const INDOORS =
  '客栈|酒楼|酒馆|茶馆|茶楼|大堂|大殿|大厅|正厅|书房|卧房|厢房|柴房|祠堂|破庙|寺庙|山洞|密室|地牢|牢房|船舱|药铺|当铺|钟表铺|杂货铺|裁缝铺|藏书阁|客厅|卧室|厨房|办公室|会议室|实验室|教室|病房|医院|咖啡馆|餐厅|便利店|书店|图书馆|仓库|车厢|电梯|走廊|公寓|驾驶舱|灯塔|小屋';
const OUTDOORS =
  '渡口|码头|江边|河边|湖边|海边|海滩|江面|湖面|峡口|山脊|灯市|甲板|石桥|竹林|树林|森林|山道|山路|山顶|山谷|悬崖|雪山|雪原|沙漠|草原|城门|城楼|长街|街道|街头|小巷|集市|广场|庭院|院子|后院|花园|村口|小镇|古镇|天台|屋顶|操场|公园|车站|站台|机场|停车场|战场|军营';
/** A proper name may stand between a word such as 进 and the noun: 走进悦来客栈. */
const PLACE = new RegExp(
  `(?:(?<=[在到进回出往入]了?)((?![了的一这那个座家间条片在到进回出往])\\p{Script=Han}){2,3}?)?(?:${INDOORS}|${OUTDOORS})`,
  'gu',
);
const PLACE_NOUN = new RegExp(`${INDOORS}|${OUTDOORS}`, 'g');
const INDOOR = new RegExp(`(?:${INDOORS}|[室房厅殿馆店内])$`);

const THINGS =
  '长剑|短剑|宝剑|断剑|匕首|长刀|短刀|弯刀|长枪|弓箭|玉佩|玉簪|发簪|手镯|戒指|项链|令牌|腰牌|印章|密信|书信|信封|地图|账本|卷轴|画卷|古籍|日记|照片|灯笼|油灯|烛台|火把|油纸伞|雨伞|斗笠|面具|酒壶|酒杯|茶杯|药瓶|木匣|锦盒|木箱|包袱|铜镜|铜钱|铜铃|鱼符|虎符|河灯|钥匙|罗盘|古琴|竹笛|折扇|手帕|怀表|手表|手机|电脑|相机|行李箱|背包|车票|合同|手枪|望远镜';
const THING = new RegExp(`(?:青铜|黄铜|白玉|[青红黑白金银蓝]色|[旧铜银铁木])?(?:${THINGS})`, 'g');

const SCENE_HEADING =
  /^[#*【[\s]*(?:第\s*[\d一二三四五六七八九十百]+\s*场|(?:场景|场次|地点)\s*[\d一二三四五六七八九十]*(?=[：:、\s】\]])|\d+[-－]\d+(?=\s)|内景|外景)/;
const DAYTIMES = [
  ['夜', /凌晨|(?<!昨)夜|月光|月色|星光|三更|(?<!昨天)晚上|(?<![昨傍])晚(?=[，。])|灯火|亮着灯/],
  ['黄昏', /黄昏|傍晚|夕阳|日落|暮色/],
  ['清晨', /清早|大早|一早|早[晨上]|黎明|天亮|拂晓|晨/],
  ['日', /第[二三]天|[次翌]日|正午|午后|上午|下午|白天|阳光|(?:^|\s)日(?:\s|$)/],
] as const;

export interface Setting {
  place: string;
  time: string;
  indoors: boolean;
}

export const isIndoors = (place: string): boolean => INDOOR.test(place);

export const daytimeOf = (text: string): string | undefined => DAYTIMES.find(([, signs]) => signs.test(text))?.[0];

/** Drops a short name if exactly one longer name ends with it, because both then mean the same. */
function fullNames(names: readonly string[]): string[] {
  const all = distinct(names);
  return all.filter(name => all.filter(other => other !== name && other.endsWith(name)).length !== 1);
}

export const placesOf = (narration: string): string[] => fullNames(narration.match(PLACE) ?? []);

/** Removes places, so that no part of one is taken for a person's name, such as 江城码 in 江城码头. */
export const withoutPlaces = (text: string): string => text.replace(PLACE_NOUN, '·');

/** Whether a passage moves the story to a place, and doesn't only look at it. */
export const goesTo = (passage: string, place: string): boolean =>
  passage
    .replace(/^[^，。]{1,6}，/, when => (daytimeOf(when) ? '' : when))
    .slice(0, place.length + 3)
    .includes(place) || new RegExp(`(?<!传)[进到回出往入在][^，。！？]{0,8}${place}`).test(passage);

export const thingsOf = (text: string): string[] => fullNames(text.match(THING) ?? []);

/** The place that a passage names, under its full name if `places` has one. */
export function placeIn(passage: string, places: readonly string[]): string | undefined {
  // In 江边的渡口 the place is the second noun.
  const found = Array.from(passage.matchAll(PLACE));
  const named = (found.find(({ 0: name, index }) => passage[index + name.length] !== '的') ?? found[0])?.[0];
  return named && (places.find(place => place.endsWith(named)) ?? named);
}

/** What a screenplay's scene heading says; null for any other line. */
export function sceneHeading(line: string): Setting | null {
  const mark = line.length <= 60 && SCENE_HEADING.exec(line);
  if (!mark) return null;
  const parts = line.slice(mark[0].length).split(/[\s：:、，,·/／*【】[\]-]+/);
  const place = parts.find(part => part && !/^(?:[日夜晨晚内外]{1,2}|清晨|黄昏|傍晚|深夜|白天|[内外]景)$/.test(part)) ?? '';
  const side = /(?:^|[\s日夜·/／-])([内外])景?(?:$|[\s·/／】-])/.exec(line)?.[1];
  return { place, time: daytimeOf(line) ?? '日', indoors: side ? side === '内' : isIndoors(place) };
}
