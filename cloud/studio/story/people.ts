// Finds the people in a story and guesses who is male or female. Names come from cast lists, or are recognised by family names,
// roles and titles such as 掌柜 or 母亲, and verbs of speaking.
import { withoutPlaces } from './places.ts';
import { clausesOf, distinct, linesOf, narrationOf, spokenLine } from './sentences.ts';

/** Family names that seldom begin an ordinary word. FAMILY_NAMES also contains those that often do. */
const CLEAR_FAMILY_NAMES =
  '欧阳|慕容|上官|司马|诸葛|南宫|令狐|独孤|[李王张刘陈杨赵吴徐孙郭罗梁宋郑谢韩唐冯董萧曹袁邓傅沈彭吕苏卢蒋蔡贾魏薛阎潘杜汪姜姚谭廖邹陆郝崔邱秦侯邵孟尹乔龚裴霍祁俞虞]';
const FAMILY_NAMES = `${CLEAR_FAMILY_NAMES}|[黄周胡朱高林何马程许曾丁叶余戴夏钟田范方石孔白康江史顾龙段雷钱汤黎贺温柳楚洛云宁纪季齐凌莫燕]`;
const ROLES =
  '老板娘|掌柜|店小二|伙计|船夫|艄公|将军|皇帝|皇后|太后|太子|公主|王爷|丞相|师父|师兄|师姐|师妹|长老|管家|丫鬟|侍卫|捕头|黑衣人|蒙面人|老师傅|师傅|书生|和尚|道士|老人|老者|老头|老妇|老太太|少年|少女|女孩|男孩|父亲|母亲|爷爷|奶奶|外公|外婆|姥姥|阿姨|叔叔|舅舅|哥哥|姐姐|弟弟|妹妹|房东|保安|店员|医生|护士|警察|老师|司机|老板|经理|队长|船长|机器人|旅人';
const TITLES = `${ROLES}|先生|小姐|姑娘|公子|夫人|大人|大夫|警官|教授|婆婆|大娘|[大二三四五]?[爷叔伯婶嫂哥姐妈]|总`;

/** Characters that begin a verb or join a name to the next word. They are never taken for a part of a given name. */
const AFTER_NAME =
  '的了着是在和与跟把被将对向从往给也都就才却又还已正便只没不说道问答喊叫笑哭叹看望盯瞥听想走跑站坐躺跪蹲转回抬低点摇皱伸握拿接递推拉放提抱背撑收掏取拔举端捧打翻挥冲追停等愣怔猛忽突连这那一们上下里中来去到出进起过有会要能让用身脸眼手心脚头';
const ADVERBS = '沉[默声吟思]|轻[声轻]|缓缓|慢慢|冷[冷笑声]|淡淡|微微|默默|悄悄|偷偷|静静|立[刻即在]|终于|依然|再次';
const GIVEN = `(?![${AFTER_NAME}]|${ADVERBS})\\p{Script=Han}`;
const SUBJECT_PLACE = '(?<=^|只见|看见|看着|望着|递给|交给|名叫|叫做|[和与跟对向是叫])';
const NAME_WITH_TITLE = new RegExp(`${SUBJECT_PLACE}(?:${FAMILY_NAMES})(?:${TITLES})`, 'gu');
const NAMED = new RegExp(`${SUBJECT_PLACE}((?:${FAMILY_NAMES}|[阿小老])${GIVEN})(${GIVEN})?`, 'gu');
const SPEAKING = new RegExp(`^((?:${GIVEN}){2,3})(?:[低轻沉冷]声|笑着)?(?:说道?|问道?|答道?|喊道?|[笑叹]?道)$`, 'u');
const ACTS = new RegExp(`^(?:[${AFTER_NAME.replace(/[的上下里中]/g, '')}]|${ADVERBS})`);
const CLEAR_NAME = new RegExp(`^(?:${CLEAR_FAMILY_NAMES})`);
const NAME_START = new RegExp(`^(?:${FAMILY_NAMES}|[阿小老])`);
const NO_NAME =
  /[他她它我你谁]|[城镇府家院店巷楼国朝]$|^(?:张[开望口嘴贴]|陆[续地]|谢[谢绝]|苏醒|陈[旧设年列]|徐徐|杨柳|罗盘|王[宫位子]|郑重|孙[子女]|小声|大声)/;
const SCENERY = /[色面边风水声光间口外前后衣门路桥阶船屋树]$/;
/** Things such as 马灯 and 白衬衫 begin like names. */
const THING = /[灯衫袍裙裤帽鞋靴伞剑刀枪箭箱袋瓶壶杯碗盘桌椅床窗票纸酒茶饭菜]$/;

const FEMALE = /[娘姐妹婆婶嫂妈妇女母后]|姑娘|公主|丫鬟|夫人|奶奶|护士|[雪月婉嫣芳娟婷玉瑶柔梅兰霜薇莲蓉琳晴禾]/;
const MALE = /[外相]公|[父爷叔伯兄哥男忠强刚军勇磊豪雄]|先生|将军|皇帝|太子|和尚|书生|少年|船夫|掌柜|老[人者]/;

const words = new Intl.Segmenter('zh', { granularity: 'word' });
const isCommonWord = (text: string): boolean => words.segment(text).containing(0)?.segment === text;

export const countOf = (text: string, word: string): number => text.split(word).length - 1;

const CAST_LIST = /^(?:出场)?(?:人物|角色)[：:](.{1,80})$/;

/** Returns true for a role such as 掌柜 or 老人. The same person may also have a real name. */
export const isRole = (name: string): boolean => new RegExp(`^小?(?:${ROLES})$`).test(name);

/** Names that people say themselves, as in 我叫苗苗. They need no family name. */
const ownNames = (text: string): string[] =>
  Array.from(text.matchAll(/我(?:的名字)?叫(\p{Script=Han}{2,3})(?=[，。！”」])/gu), found => found[1] ?? '');

/** The names of a screenplay's speakers and cast lists. */
const listedNames = (lines: readonly string[]): string[] =>
  lines.flatMap(line => {
    const cast = CAST_LIST.exec(line)?.[1];
    const names = cast?.replace(/[（(][^）)]*[）)]/g, '').split(/[、，,。\s]+/) ?? [spokenLine(line)?.speaker ?? ''];
    return names.filter(name => name.length > 1 && name.length <= 6 && !/^(?:旁白|画外音|众人)$/.test(name));
  });

function toldNames(clauses: readonly string[]): string[] {
  const told = clauses.join('，');

  function nameAt(clause: string, { 1: short = '', 2: third = '', index }: RegExpExecArray): string[] {
    // The third character belongs to the name only if the name never occurs without it, and if it isn't a verb.
    const isVerb = /[着了过]/.test(clause.charAt(index + short.length + 1));
    const name = !isVerb && countOf(told, short + third) === countOf(told, short) ? short + third : short;
    const repeated = countOf(told, name) > 1;
    const acts = index === 0 && ACTS.test(clause.slice(name.length));
    if (NO_NAME.test(name) || (!CLEAR_NAME.test(name) && THING.test(name))) return [];
    if (CLEAR_NAME.test(name)) return repeated || acts ? [name] : [];
    const unusual = !isCommonWord(short) && !isCommonWord(name) && !SCENERY.test(name);
    return (unusual && (repeated || (acts && !isCommonWord(name.slice(1))))) || (name !== short && repeated && acts)
      ? [name]
      : [];
  }

  return clauses.flatMap(clause => {
    const names = clause.match(NAME_WITH_TITLE) ?? Array.from(clause.matchAll(NAMED)).flatMap(found => nameAt(clause, found));
    const speaker = SPEAKING.exec(clause)?.[1];
    if (!speaker || NO_NAME.test(speaker)) return names;
    return NAME_START.test(speaker) || !isCommonWord(speaker) || countOf(told, speaker) > 2 ? [...names, speaker] : names;
  });
}

/** Returns the names in the order of their first appearance. `known` are names that the project already has. */
export function peopleOf(text: string, known: readonly string[] = []): string[] {
  const lines = linesOf(text).map(line => line.text);
  const clauses = lines.flatMap(line => clausesOf(withoutPlaces(narrationOf(line))));
  const certain = [...known.filter(name => name && text.includes(name)), ...listedNames(lines)];
  // A screenplay lists its cast, so nothing has to be guessed.
  if (lines.some(line => CAST_LIST.test(line))) return distinct(certain).sort((a, b) => text.indexOf(a) - text.indexOf(b));
  const guessed = [...toldNames(clauses), ...ownNames(text), ...(clauses.join().match(new RegExp(ROLES, 'g')) ?? [])];
  const names = distinct([...certain, ...guessed.filter(name => !certain.some(sure => name.includes(sure)))]);
  // 掌柜 is no person of its own where it only occurs as 王掌柜.
  const isPart = (name: string, longer: string) => longer !== name && longer.includes(name) && !isNameAndVerb(longer, name);
  const isNameAndVerb = (longer: string, name: string) => longer.startsWith(name) && countOf(text, name) > countOf(text, longer);
  return names
    .filter(name => certain.includes(name) || !names.some(other => isPart(name, other) || isNameAndVerb(name, other)))
    .sort((a, b) => text.indexOf(a) - text.indexOf(b));
}

/** Returns the people named in `passage`, in the order of their first appearance. */
export const mentioned = (passage: string, people: readonly string[]): string[] =>
  people.filter(name => passage.includes(name)).sort((a, b) => passage.indexOf(a) - passage.indexOf(b));

/**
 * A name that ends in a title decides alone: 沈小姐 is female, and 沈医生 gives undefined. For other names, the way in which the
 * text refers to the person decides, or else characters that are usual in male or female names.
 */
export function genderOf(name: string, text: string, people: readonly string[]): 'male' | 'female' | undefined {
  if (new RegExp(`(?:${TITLES})$`).test(name)) return FEMALE.test(name) ? 'female' : MALE.test(name) ? 'male' : undefined;
  const told = linesOf(text)
    .map(({ text: line }) => (spokenLine(line) ? `${spokenLine(line)?.speaker}：` : narrationOf(line)))
    .join('\n');
  const sequels = told
    .split(name)
    .slice(1)
    .map(after => /^(?:([^\n：他她]{0,40}?)[，。]|：\n△ ?)([他她])(?!们)/.exec(after))
    .filter(found => found && !mentioned(found[1] ?? '', people).length);
  const introduced = new RegExp(`([男女])[人子孩]（${name}）`).exec(text)?.[1];
  if (introduced) return introduced === '女' ? 'female' : 'male';
  const lean = sequels.reduce((sum, found) => sum + (found?.[2] === '她' ? 1 : -1), 0);
  if (lean) return lean > 0 ? 'female' : 'male';
  const given = name.slice(1);
  return FEMALE.test(given) ? 'female' : MALE.test(given) ? 'male' : undefined;
}
