// A chapter of a novel as a screenplay: a new scene wherever the place changes, narration as action, quotations as the lines
// of whoever is named beside them.
import { ADAPTATION_LIMITS } from '../../../app/rules/script/adaptation-result.ts';
import { cut } from '../../../app/rules/text.ts';
import { genderOf, mentioned, peopleOf } from './people.ts';
import { daytimeOf, isIndoors, placeIn, placesOf, type Setting, sceneHeading } from './places.ts';
import { chapterTitle, distinct, linesOf, narrationOf, QUOTATION, sentencesOf, spokenLine } from './sentences.ts';

const MANNER = /低声|轻声|沉声|冷冷|大声|急忙|笑|叹|喊/;
const MANNERS: Record<string, string> = { 笑: '笑', 叹: '叹气', 喊: '大喊', 急忙: '急切' };
/** What is left of "她低声说道：" once the line has its speaker and manner. */
const SPEECH_TAG = /(?:[低轻沉大]声|冷冷地?|笑着)?(?:说道?|问道?|[回]?答道?|喊道?|[笑叹]道|(?<![知街味山通])道|开口)[，,。：:]?$/;

interface Scene extends Setting {
  lines: string[];
}

/** Follows who was named and who spoke last, for pronouns and for turns of a dialogue that name nobody. */
function createCast(text: string) {
  const people = peopleOf(text);
  const genders = new Map(people.map(name => [name, genderOf(name, text, people)]));
  let recent: string[] = [];
  let lastSpeaker = '';
  const bringForward = (name: string) => {
    recent = distinct([name, ...recent]);
  };
  const subjectOf = (narration: string): string | undefined => {
    const pronoun = /^[，。]?([他她])(?!们)/.exec(narration)?.[1];
    if (!pronoun) return mentioned(narration, people)[0];
    const gender = pronoun === '她' ? 'female' : 'male';
    return recent.find(name => genders.get(name) === gender) ?? recent.find(name => !genders.get(name));
  };
  return {
    people,
    notice(narration: string) {
      const subject = subjectOf(narration);
      for (const name of mentioned(narration, people)) bringForward(name);
      if (subject) bringForward(subject);
    },
    speaker(before: string, after: string, sameParagraph: boolean): string {
      const lastSentence = sentencesOf(before).at(-1)?.text ?? '';
      const beside = /[：:，,]$/.test(before) ? [lastSentence, before] : [sentencesOf(after)[0]?.text ?? '', lastSentence];
      const inTurn = sameParagraph ? lastSpeaker : recent.find(name => name !== lastSpeaker);
      lastSpeaker = beside.map(subjectOf).find(Boolean) ?? inTurn ?? '画外音';
      if (people.includes(lastSpeaker)) bringForward(lastSpeaker);
      return lastSpeaker;
    },
  };
}

function actionLine(narration: string, people: readonly string[]): string[] {
  const action = narration.replace(SPEECH_TAG, '').replace(/^[，,。\s]+|[，,：:\s]+$/g, '');
  if (action.length < 2 || people.includes(action)) return [];
  return [`△ ${action}${/[。！？!?…”]$/.test(action) ? '' : '。'}`];
}

function paragraphLines(paragraph: string, cast: ReturnType<typeof createCast>): string[] {
  if (spokenLine(paragraph)) return [paragraph];
  // A quotation without a mark at its end is a name or an inscription, not speech.
  const speeches = Array.from(paragraph.matchAll(QUOTATION)).filter(quote => /[。！？!?…，,—]/.test(quote[0].slice(-2, -1)));
  const lines: string[] = [];
  let from = 0;
  for (const [index, speech] of speeches.entries()) {
    const before = paragraph.slice(from, speech.index).trim();
    from = speech.index + speech[0].length;
    const after = paragraph.slice(from, speeches[index + 1]?.index).trim();
    lines.push(...actionLine(before, cast.people));
    const speaker = cast.speaker(before, after, index > 0);
    const tag = [before, after].find(narration => SPEECH_TAG.test(narration)) ?? '';
    const manner = MANNER.exec(tag.slice(-8))?.[0];
    const words = speech[0].slice(1, -1).replace(/[，,]$/, '。');
    const label = `${speaker}${manner ? `（${MANNERS[manner] ?? manner}）` : ''}：`;
    // One speech that only its tag interrupted is one line.
    const begun = index > 0 && lines.at(-1)?.startsWith(speaker) ? lines.pop()?.replace(/^[^：]*：/, '') : '';
    lines.push(label + begun + words);
  }
  const rest = paragraph.slice(from).trim();
  if (!speeches.length) cast.notice(rest);
  return [...lines, ...actionLine(rest, cast.people)];
}

function scenesOf(paragraphs: readonly string[], cast: ReturnType<typeof createCast>): Scene[] {
  const places = placesOf(paragraphs.map(narrationOf).join('\n'));
  const scenes: Scene[] = [];
  for (const paragraph of paragraphs) {
    const heading = sceneHeading(paragraph);
    const narration = narrationOf(paragraph);
    const open = scenes.at(-1);
    const place = placeIn(narration, places) ?? open?.place ?? places[0] ?? '故事现场';
    const time = daytimeOf(narration.slice(0, 30)) ?? open?.time ?? daytimeOf(paragraphs.join(' ')) ?? '日';
    if (heading) scenes.push({ ...heading, lines: [] });
    // A place that is named right after a scene began is only looked at.
    else if (!open || (open.lines.length > 1 && place !== open.place))
      scenes.push({ place, time, indoors: isIndoors(place), lines: [] });
    if (!heading) scenes.at(-1)?.lines.push(...paragraphLines(paragraph, cast));
  }
  return scenes;
}

const written = (scenes: readonly Scene[], people: readonly string[]): string =>
  scenes
    .map(({ place, time, indoors, lines }, index) => {
      const present = mentioned(lines.join('\n'), people);
      const heading = `第${index + 1}场 ${place} ${time} ${indoors ? '内' : '外'}`;
      return [heading, ...(present.length ? [`人物：${present.join('、')}`] : []), ...lines].join('\n');
    })
    .join('\n\n');

const firstSentenceOnly = (line: string): string => (line.startsWith('△') ? (sentencesOf(line)[0]?.text ?? line) : line);

export function adaptNovel(
  text: string,
  episodeNumber: number,
): { title: string; script: string; summary: string; notes: string } {
  const lines = linesOf(text).map(line => line.text);
  const story = lines.filter(line => chapterTitle(line) === null);
  const cast = createCast(text);
  const scenes = scenesOf(story.length ? story : lines, cast);
  const whole = written(scenes, cast.people);
  const tooLong = whole.length > ADAPTATION_LIMITS.script;
  const shortened = scenes.map(scene => ({ ...scene, lines: scene.lines.map(firstSentenceOnly) }));
  const script = tooLong ? written(shortened, cast.people) : whole;
  const actions = scenes.flatMap(scene => scene.lines).filter(line => line.startsWith('△'));
  const ending = sentencesOf(actions.at(-1)?.slice(2) ?? '').at(-1)?.text;
  const route = distinct(scenes.map(scene => scene.place)).join('、');
  const name = lines.map(chapterTitle).find(Boolean) ?? scenes[0]?.place ?? '';
  return {
    title: cut(name || `第 ${episodeNumber} 集`, ADAPTATION_LIMITS.title),
    script: cut(script, ADAPTATION_LIMITS.script),
    summary: cut(
      `${cast.people.slice(0, 4).join('、') || '本集'}的故事发生在${route}。${ending ? `结尾：${ending}` : ''}`,
      ADAPTATION_LIMITS.summary,
    ),
    notes: [
      `共 ${scenes.length} 场，叙述已改为动作描写。`,
      tooLong ? '原文较长，动作描写有压缩。' : '',
      script.length > ADAPTATION_LIMITS.script ? '结尾超出单集长度，未能收入，请细分本集。' : '',
    ].join(''),
  };
}
