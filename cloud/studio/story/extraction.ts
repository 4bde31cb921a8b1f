// The characters, scenes and props of a text, each with the sentences that show it.
import type { AssetKind } from '../../../app/rules/asset-kinds.ts';
import { cut } from '../../../app/rules/text.ts';
import { countOf, genderOf, mentioned, peopleOf } from './people.ts';
import { daytimeOf, isIndoors, placesOf, sceneHeading, thingsOf } from './places.ts';
import { clausesOf, distinct, linesOf, narrationOf, sentencesOf, spokenLine } from './sentences.ts';

interface ExtractionOrder {
  text: string;
  kinds: readonly AssetKind[];
  /** True to leave out what occurs only once, unless everything does. */
  keyOnly: boolean;
  /**
   * Assets to look for besides those that the text itself suggests. One whose name doesn't occur
   * in the text yields no result.
   */
  known: readonly { kind: AssetKind; name: string }[];
  /** The words of the style, when a visual design is wanted. */
  designStyle?: string;
}

const LOOKS = /眉|眼睛|眼角|眼眸|双眼|目光|脸上|面容|脸色|头发|[白黑长短]发|[胡须]须|胡子|须发|身[材形]|高大|瘦|疤|皱纹/;
const CLOTHING = /衣|袍|裙|衫|斗篷|披风|斗笠|帽|靴|盔甲|西装|外套|制服|围巾|眼镜/;
/**
 * The first matching row wins, so the order matters: 老人 stops at 老年, while 老张 falls through to the
 * bare ^老 of 中年.
 */
const AGES = [
  ['老年', /^老(?:[人者妇]|师傅)|[奶婆]$|白发|[花皆]白|皱纹|^老[仆头太]/],
  ['儿童', /[男女]孩|孩子/],
  ['少年', /少[年女]/],
  ['中年', /[爷伯]$|掌柜|老板|船夫|总$|[父母]亲|将军|管家|[叔婶]|中年|^老/],
] as const;
/** Ages that a text gives in years. */
const YEARS = [
  ['老年', /[六七八九]十.{0,2}岁/],
  ['中年', /[四五]十.{0,2}岁/],
  ['青年', /[二三]十.{0,2}岁/],
  ['少年', /十[一二三四五六七八九]?岁/],
  ['儿童', /[三四五六七八九]岁/],
] as const;
/**
 * scene() puts the looked-up words straight into its description, so each time of day that
 * daytimeOf can return needs an entry.
 */
const LIGHTS: Record<string, string> = {
  夜: '夜色中以灯火与月光照明',
  黄昏: '黄昏的暖色侧光',
  清晨: '清晨的薄雾与柔光',
  日: '白天的自然光',
};

interface Finding {
  name: string;
  sentences: string[];
  /**
   * Occurrences in the whole text, so this can exceed the number of sentences.
   */
  mentions: number;
}

const visualOf = (appearance: string[], clothing: string[], details: string[]) => ({ appearance, clothing, details });
/**
 * Long clauses go first, so that they don't use up one of the four places.
 */
const few = (clauses: readonly string[]): string[] => distinct(clauses.filter(clause => clause.length <= 60)).slice(0, 4);
/**
 * Scene headings and cast lists contain names but describe nobody, so they are dropped before the
 * split into clauses.
 */
const toldClauses = (sentences: readonly string[]): string[] =>
  sentences
    .filter(sentence => !sceneHeading(sentence) && !/^人物[：:]/.test(sentence))
    .flatMap(sentence => clausesOf(narrationOf(sentence)));

function character({ name, sentences, mentions }: Finding, text: string, people: readonly string[], most: number) {
  // A sentence describes the person that it names first.
  const own = toldClauses(sentences.filter(sentence => mentioned(narrationOf(sentence), people)[0] === name));
  const visual = visualOf(few(own.filter(clause => LOOKS.test(clause))), few(own.filter(clause => CLOTHING.test(clause))), []);
  const gender = genderOf(name, text, people);
  // Takes up to four Han characters directly before each occurrence of the name, even across an
  // opening bracket: 白发老人（沈秋） gives 白发老人, which then counts as a sign of age.
  const introductions = text
    .split(name)
    .slice(0, -1)
    .flatMap(before => /\p{Script=Han}{1,4}(?=（?$)/u.exec(before)?.[0] ?? []);
  // Rows with tens are tried before single digits: 三十五岁 matches 青年 first, though its 五岁 would also
  // fit 儿童.
  const inYears = YEARS.find(([, years]) => own.some(clause => years.test(clause)))?.[0];
  const age =
    inYears ??
    AGES.find(([, signs]) => [name, ...introductions, ...visual.appearance].some(words => signs.test(words)))?.[0] ??
    '青年';
  const speaks = sentences.some(sentence => spokenLine(sentence)?.speaker === name || /[“「]/.test(sentence));
  // With `most` at 10, a person with 7 mentions is a lead and one with 6 is supporting. A single
  // mention never makes a lead, even where nobody has more.
  const role = mentions > 1 && mentions >= most * 0.7 ? 'lead' : mentions > 1 || speaks ? 'supporting' : 'extra';
  const person = age + { male: '男性', female: '女性', unknown: '人物' }[gender ?? 'unknown'];
  // A clause such as 白发老人披着斗篷 fits both LOOKS and CLOTHING, and must not appear twice in the
  // description.
  const facts = distinct([...visual.appearance, ...visual.clothing]);
  return {
    description: `${person}。${(facts.length ? facts : few(own.filter(clause => clause.includes(name))).slice(0, 2)).join('，') || '在本段中以对白出场'}。`,
    visual,
    role,
    roleReason: `本段出现 ${mentions} 次${speaks ? '，有对白' : ''}`,
    ...(gender && { gender }),
    age,
    design: [`${name}，${person}`, ...facts, '五官清晰，身姿自然，服装与故事的时代相符', '全身人物设定图，简洁背景'],
    supplement: '五官、发型与服装细节',
  };
}

function scene({ name, sentences }: Finding, people: readonly string[]) {
  // Clauses about people would spoil a scene's design, which asks for a picture without anybody in
  // it.
  const scenery = (clause: string) => clause.length > 3 && !mentioned(clause, people).length && !/[他她人]/.test(clause);
  const details = few(toldClauses(sentences).filter(scenery));
  const light = LIGHTS[daytimeOf(sentences.join(' ')) ?? '日'];
  const side = isIndoors(name) ? '室内' : '室外';
  return {
    description: `${side}场景，${light}。${details.map(clause => `${clause}。`).join('')}`,
    visual: visualOf([], [], details),
    design: [`${name}，${side}环境`, ...details, light, '前景、中景与远景层次分明，画面中没有人'],
    supplement: '空间布局、陈设与材质',
  };
}

function prop({ name, sentences }: Finding) {
  // A clause in which thingsOf finds nothing passes too, because `every` is true for an empty
  // list. So a remark like 上面刻着花纹 still counts for the prop named elsewhere in its sentence.
  const aboutIt = (clause: string) => thingsOf(clause).every(thing => name.endsWith(thing));
  const clauses = toldClauses(sentences).filter(clause => clause.includes(name) || aboutIt(clause));
  const details = few(
    clauses.filter(clause => /[刻绣镶纹锈裂缺旧]|泛黄|[青红黑白金银]色/.test(clause) && !/[他她]/.test(clause)),
  );
  return {
    description: `${(details.length ? details : few(clauses.filter(clause => clause.includes(name))).slice(0, 2)).join('，') || `对白中提到的${name}`}。`,
    visual: visualOf([], [], details),
    design: [`${name}，单独陈列`, ...details, '外形完整，材质与使用痕迹清晰', '道具设定图，简洁背景'],
    supplement: '比例、材质与纹样',
  };
}

export function extractAssets({ text, kinds, keyOnly, known, designStyle }: ExtractionOrder): object[] {
  // Blank names must go, since an empty string would be found in every sentence.
  const knownOf = (kind: AssetKind) => known.filter(asset => asset.kind === kind && asset.name.trim()).map(asset => asset.name);
  const lines = linesOf(text).map(line => line.text);
  const sentences = sentencesOf(text).map(sentence => sentence.text);
  const people = peopleOf(text, knownOf('character'));
  const headed = lines.flatMap(line => sceneHeading(line)?.place || []);
  // A single heading with a place is enough to switch off the guessing of places from narration.
  const names: Record<AssetKind, string[]> = {
    character: people,
    scene: headed.length ? headed : placesOf(lines.map(narrationOf).join('\n')),
    prop: thingsOf(text),
  };
  // The 0 keeps the result finite when the text has no people.
  const most = Math.max(0, ...people.map(name => countOf(text, name)));

  const assetsOf = (kind: AssetKind) => {
    const found = distinct([...names[kind], ...knownOf(kind)])
      .map(name => ({ name, sentences: sentences.filter(sentence => sentence.includes(name)), mentions: countOf(text, name) }))
      .filter(finding => finding.sentences.length);
    const key = found.filter(finding => finding.mentions > 1);
    // The limit of 100 applies to each kind separately, in the order of `names` followed by known
    // assets.
    return (keyOnly && key.length ? key : found).slice(0, 100).map(finding => {
      // `design` and `supplement` are only raw material for the prompt and its notes, so they are
      // kept out of the facts that are returned.
      const { design, supplement, ...facts } =
        kind === 'character' ? character(finding, text, people, most) : kind === 'scene' ? scene(finding, people) : prop(finding);
      const prompt = cut(`${[designStyle, design.join('，')].filter(Boolean).join('。')}。`, 1800);
      return {
        kind,
        name: finding.name,
        aliases: [],
        ...facts,
        evidence: distinct(finding.sentences.map(sentence => cut(sentence, 200))).slice(0, 3),
        importance: finding.mentions > 1 ? 'key' : 'background',
        ...(designStyle !== undefined && {
          design: { prompt, notes: `原文没有交代的${supplement}为设计补充，不作为剧情事实。` },
        }),
      };
    });
  };
  return kinds.flatMap(assetsOf);
}
