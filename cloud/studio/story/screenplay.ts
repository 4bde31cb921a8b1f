// Turns a chapter of a novel into a screenplay: a new scene where the place changes, narration as action, and quotations as the
// lines of their speakers.
import { ADAPTATION_LIMITS } from '../../../app/rules/script/adaptation-result.ts';
import { cut } from '../../../app/rules/text.ts';
import { type Piece, readDialogue, type Speech } from './dialogue.ts';
import { mentioned } from './people.ts';
import { daytimeOf, goesTo, isIndoors, placeIn, placesOf, type Setting, sceneHeading } from './places.ts';
import { chapterTitle, distinct, linesOf, narrationOf, sentencesOf } from './sentences.ts';

/** These words say that time has passed. They begin a new scene even at the same place. */
const LATER =
  /^(?:第[二三]天|[次翌]日|[当这那]天[晚夜]|当晚|[\p{Script=Han}\d]{1,3}(?:天|日|个?月|年|小时|个时辰)(?:之?后|过去))/u;

/**
 * Holds finished script lines: action beginning with △, or speech beginning with its speaker.
 */
interface Scene extends Setting {
  lines: string[];
}

/**
 * Turns the pieces of one paragraph, narration as strings and speeches as objects, into script
 * lines. `before` starts empty in each call, so speeches from two paragraphs are never joined.
 */
function paragraphLines(pieces: readonly Piece[], people: readonly string[]): string[] {
  const lines: string[] = [];
  let before: Speech | undefined;
  for (const piece of pieces) {
    if (typeof piece === 'string') {
      const action = piece.replace(/^[，,。\s]+|[，,：:\s]+$/g, '');
      // What is left of a tag like 船夫说 may be just a name or a single character. It is skipped
      // without clearing `before`, so the speech after it can still join the one in front.
      if (action.length < 2 || people.includes(action)) continue;
      lines.push(`△ ${action}${/[。！？!?…”]$/.test(action) ? '' : '。'}`);
      // Real action separates two speeches, so the next one gets its own label even if the speaker
      // is the same.
      before = undefined;
      continue;
    }
    const label = `${piece.speaker}${piece.manner && `（${piece.manner}）`}：`;
    // A speech that is interrupted only by words such as "he said" stays one line.
    if (before?.speaker === piece.speaker) lines.push(lines.pop() + piece.words);
    else lines.push(label + piece.words);
    before = piece;
  }
  // A speech that broke off for a tag may end in a comma. This runs after the joining, so commas
  // inside a joined speech stay.
  return lines.map(line => line.replace(/[，,]$/, '。'));
}

/**
 * Walks through the paragraphs in order, with the last scene as the open one. `pieces` is read by
 * paragraph index, so it must come from a `readDialogue` call with this same list.
 */
function scenesOf(paragraphs: readonly string[], { people, pieces }: ReturnType<typeof readDialogue>): Scene[] {
  const places = placesOf(paragraphs.map(narrationOf).join('\n'));
  const opening = daytimeOf(paragraphs.slice(0, 3).join(' ')) ?? '日';
  const scenes: Scene[] = [];
  for (const [index, paragraph] of paragraphs.entries()) {
    const heading = sceneHeading(paragraph);
    const narration = narrationOf(paragraph);
    const open = scenes.at(-1);
    const named = placeIn(narration, places);
    // With no scene open yet, a mere mention of a place is enough; later the passage must move
    // there.
    const moves = named && (!open || goesTo(narration, named));
    const place = (moves ? named : open?.place) ?? places[0] ?? '故事现场';
    // Only the first 30 characters can set a new time, so one mentioned later in the paragraph
    // doesn't count. A changed time alone begins no scene; it takes effect when a scene is added.
    const time = daytimeOf(narration.slice(0, 30)) ?? open?.time ?? opening;
    if (heading) scenes.push({ ...heading, lines: [] });
    // A place that is named right after a scene began is usually only seen or mentioned, so it begins no new scene.
    else if (!open || (open.lines.length > 1 && (place !== open.place || LATER.test(paragraph))))
      scenes.push({ place, time, indoors: isIndoors(place), lines: [] });
    // A heading paragraph becomes the scene itself and adds no line. For any other paragraph a
    // scene exists by now, because the branch above opens one when there is none.
    if (!heading) scenes.at(-1)?.lines.push(...paragraphLines(pieces[index] ?? [], people));
  }
  return scenes;
}

/**
 * Numbers the scenes by position and writes headings such as 第1场 渡口 夜 外. `sceneHeading` must be
 * able to read this form back, since the shot splitter works on the finished script.
 */
const written = (scenes: readonly Scene[], people: readonly string[]): string =>
  scenes
    .map(({ place, time, indoors, lines }, index) => {
      const present = mentioned(lines.join('\n'), people);
      const heading = `第${index + 1}场 ${place} ${time} ${indoors ? '内' : '外'}`;
      return [heading, ...(present.length ? [`人物：${present.join('、')}`] : []), ...lines].join('\n');
    })
    .join('\n\n');

/**
 * Shortens action only; speeches keep all their words.
 */
const firstSentenceOnly = (line: string): string => (line.startsWith('△') ? (sentencesOf(line)[0]?.text ?? line) : line);

export function adaptNovel(
  text: string,
  episodeNumber: number,
): { title: string; script: string; summary: string; notes: string } {
  const lines = linesOf(text).map(line => line.text);
  // A short first line without punctuation is a title too.
  const isTitle = (line: string, index: number) =>
    chapterTitle(line) !== null || (!index && /^[^，。！？：:△]{1,15}$/.test(line));
  const told = lines.filter((line, index) => !isTitle(line, index));
  // A text made up of nothing but titles is told as it stands, so that the script isn't empty.
  const paragraphs = told.length ? told : lines;
  const cast = readDialogue(text, paragraphs);
  const scenes = scenesOf(paragraphs, cast);
  const whole = written(scenes, cast.people);
  const tooLong = whole.length > ADAPTATION_LIMITS.script;
  // Works on copies: `scenes` keeps the full action, from which the summary's ending is taken
  // below.
  const shortened = scenes.map(scene => ({ ...scene, lines: scene.lines.map(firstSentenceOnly) }));
  const script = tooLong ? written(shortened, cast.people) : whole;
  const actions = scenes.flatMap(scene => scene.lines).filter(line => line.startsWith('△'));
  const ending = sentencesOf(actions.at(-1)?.slice(2) ?? '').at(-1)?.text;
  const route = distinct(scenes.map(scene => scene.place)).join('、');
  // `find(Boolean)` skips title lines without a name. For a bare 第一章 the name is empty, so the
  // second search returns the whole line 第一章 instead.
  const name = lines.map(chapterTitle).find(Boolean) ?? lines.find(isTitle) ?? scenes[0]?.place ?? '';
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
