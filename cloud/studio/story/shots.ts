// Splits a script into shots, usually one for each turn of the dialogue and one for each sentence or two of action. A shot's
// text is copied from the script unchanged, and there is only white space between two shots.
import { cut } from '../../../app/rules/text.ts';
import { mentioned, peopleOf } from './people.ts';
import { daytimeOf, isIndoors, placeIn, type Setting, sceneHeading, thingsOf } from './places.ts';
import {
  chapterTitle,
  clausesOf,
  isSpeech,
  linesOf,
  narrationOf,
  QUOTATION,
  type Span,
  sentencesOfLine,
  spokenLine,
} from './sentences.ts';

const SHOT_LIMIT = 100;
const PROMPT_LIMIT = 12000;
/**
 * Sentences of one line are gathered into a shot until they reach this length.
 */
const MIN_ACTION_CHARACTERS = 22;
/**
 * The order is a ranking, because `design` uses just the first two matches: action with 雨, 江 and 门
 * gets 雨声 and 水声.
 */
const SOUNDS = [
  [/雨/, '雨声'],
  [/风|雪/, '风声'],
  [/江|河|海|船|渡/, '水声'],
  [/门/, '门轴声'],
  [/走|跑|脚步/, '脚步声'],
  [/剑|刀/, '金属轻响'],
] as const;

export interface ShotOrder {
  text: string;
  /** Neighbouring text or scene headings, which tell the place and time of the first shot. */
  context: string;
  knownPeople: readonly string[];
  style: string;
}

export interface Shot {
  title: string;
  text: string;
  prompt: string;
}

/** Titles, headings and cast lists are no shots of their own. */
const isLabel = (line: string): boolean =>
  Boolean(sceneHeading(line)) || chapterTitle(line) !== null || /^(?:出场)?人物[：:]/.test(line);

/** The offsets at which shots begin. */
function shotStarts(text: string): number[] {
  // `wantsMore` says that the current shot is still open. It carries over to the next line,
  // whereas `length` starts again at zero, so a heading doesn't count towards the action's length.
  const starts: number[] = [];
  let wantsMore = false;
  for (const line of linesOf(text)) {
    // Labels and spoken lines stay whole, so a speaker is never parted from the words.
    const units: Span[] = isLabel(line.text) || spokenLine(line.text) ? [line] : sentencesOfLine(line);
    let length = 0;
    for (const [index, unit] of units.entries()) {
      if (!wantsMore) {
        starts.push(unit.start);
        length = 0;
      }
      length += unit.text.length;
      // After a label the shot goes on, which puts heading, cast list and first action together.
      // Otherwise it ends with its line or once it is long enough: of sentences with 10, 15 and 30
      // characters, the first two (25) make one shot and the third begins another.
      wantsMore = isLabel(line.text) || (index < units.length - 1 && length < MIN_ACTION_CHARACTERS);
    }
  }
  // Thins the starts evenly instead of dropping the end: 250 starts give a step of 3 and 84 shots.
  // A removed start loses no text, since the shot before it runs on to the next one kept.
  const step = Math.ceil(starts.length / SHOT_LIMIT);
  return starts.filter((_, index) => index % step === 0);
}

/**
 * Works out the setting that holds once `text` has been told, given the one before it. It stays
 * undefined until some place is known.
 */
function settingAfter(text: string, before: Setting | undefined, headed: boolean): Setting | undefined {
  const lines = linesOf(text).map(line => line.text);
  const heading = lines.map(sceneHeading).findLast(Boolean);
  // In a text with headings only they move the story, and the last one wins; places named in the
  // narration are ignored.
  if (heading || headed) return heading ?? before;
  const narration = lines.map(narrationOf).join('\n');
  // Passing the previous place lets a short form keep the full name: after 悦来客栈, a plain 客栈 is
  // still 悦来客栈.
  const place = placeIn(narration, before ? [before.place] : []) ?? before?.place;
  return place ? { place, time: daytimeOf(narration) ?? before?.time ?? '日', indoors: isIndoors(place) } : undefined;
}

/**
 * The first matching case wins, so a shot that opens a scene is wide even if someone speaks in it.
 * For speeches the parity of `index` alternates between two angles.
 */
function cameraFor(o: { opensScene: boolean; speaker?: string; people: string[]; thing?: string; index: number }): string {
  if (o.opensScene) return '全景，镜头缓慢推近';
  if (o.speaker) return o.index % 2 ? `近景，固定机位，对准${o.speaker}的面部` : `中近景，侧面机位，${o.speaker}位于画面一侧`;
  if (o.thing) return `特写，焦点落在${o.thing}上`;
  if (o.people.length > 1) return '中景，双人同框，镜头轻微横移';
  return o.people.length ? `中景，镜头跟随${o.people[0]}` : '远景，镜头缓慢横摇';
}

/** The first clause that says something. */
const gist = (text: string): string | undefined => clausesOf(text).find(clause => clause.length > 3) ?? clausesOf(text)[0];

/**
 * Builds title and prompt for one slice. Labels are left out of the picture and dialogue, because
 * their content arrives through `o.setting`; `text` itself is returned unchanged.
 */
function design(
  text: string,
  o: { setting?: Setting; opensScene: boolean; people: readonly string[]; style: string; index: number },
): Shot {
  const lines = linesOf(text)
    .map(line => line.text)
    .filter(line => !isLabel(line));
  const spoken = lines.flatMap(line => spokenLine(line) ?? []);
  const told = lines.filter(line => !spokenLine(line)).join('');
  // Takes speeches out of the picture description but leaves quoted names and inscriptions, which
  // `isSpeech` tells apart by their missing end punctuation.
  const action = told
    .replace(QUOTATION, quotation => (isSpeech(quotation) ? '' : quotation))
    .replace(/△\s*/g, '')
    .replace(/[：:，,]$/, '。');
  const quoted = told.match(QUOTATION)?.filter(isSpeech) ?? [];
  const present = mentioned(action, o.people);
  // A quotation inside narration has no label, so the first person mentioned in the action counts
  // as its speaker.
  const speaker = spoken[0]?.speaker ?? (quoted.length ? present[0] : undefined);
  const dialogue = [...spoken.map(line => `${line.speaker}${line.manner && `（${line.manner}）`}：“${line.words}”`), ...quoted];
  const sounds = SOUNDS.filter(([sign]) => sign.test(action)).map(([, sound]) => sound);
  const { setting } = o;
  const shown = [...new Set([...present, ...spoken.map(line => line.speaker)])];
  // The time has a line of its own: the video page expects a reference picture for each name in the place and people lines.
  const prompt = [
    setting && `场景：${setting.place}`,
    shown.length > 0 && `出场人物：${shown.join('、')}`,
    setting && `时间：${setting.time}，${setting.indoors ? '内景' : '外景'}。`,
    `镜头：${cameraFor({ ...o, speaker, people: present, thing: thingsOf(action)[0] })}。`,
    `画面：${action || (speaker ? `${speaker}开口说话，神情随语气变化。` : '交代环境与氛围。')}`,
    dialogue.length > 0 && `对白：${dialogue.join(' ')}`,
    `声音：${sounds.slice(0, 2).join('、') || '轻微的环境声'}。`,
    o.style && `画风：${o.style}`,
  ];
  // A slice with neither action nor labelled speech, such as a lone heading, takes its title from
  // its own text.
  const subject = gist(action) ?? (spoken[0] ? `${speaker}：${gist(spoken[0].words) ?? ''}` : gist(text));
  return { title: cut(subject ?? `分镜 ${o.index + 1}`, 18), text, prompt: cut(prompt.filter(Boolean).join('\n'), PROMPT_LIMIT) };
}

function designShots(texts: readonly string[], { text, context, knownPeople, style }: ShotOrder): Shot[] {
  // Whatever follows the marker 后文（ comes later in the story, so it helps to find people but must
  // not set the place of the first shot.
  const [earlier = ''] = context.split('后文（');
  const people = peopleOf(`${context}\n${text}`, knownPeople);
  const headed = linesOf(`${earlier}\n${text}`).some(line => sceneHeading(line.text));
  let setting = settingAfter(earlier, undefined, headed);
  // `setting` passes from one slice to the next, so the slices must be handled in story order.
  return texts.map((slice, index) => {
    const before = setting;
    setting = settingAfter(slice, before, headed);
    // The second test catches a new scene at an unchanged place, for instance the same inn on the
    // next morning.
    const opensScene = setting?.place !== before?.place || Boolean(sceneHeading(linesOf(slice)[0]?.text ?? ''));
    return design(slice, { setting, opensScene, people, style, index });
  });
}

export function splitIntoShots(order: ShotOrder): Shot[] {
  const starts = shotStarts(order.text);
  return designShots(
    starts.map((start, index) => order.text.slice(start, starts[index + 1]).trim()),
    order,
  );
}

/** The video description of one shot. */
export const describeShot = (order: ShotOrder): string => designShots([order.text], order)[0]!.prompt;
