// Finds out who says what in a novel: the person who acts or is named beside a speech, else the one who acted before it, else the
// two speakers in turn.
import { genderOf, isRole, mentioned, peopleOf } from './people.ts';
import { clausesOf, isSpeech, linesOf, narrationOf, QUOTATION, sentencesOf, spokenLine } from './sentences.ts';

/** Stands for a first-person narrator ("我") whose name isn't known. */
const NARRATOR = '主人公';
const UNKNOWN = '画外音';
const FIRST_PERSON = /我(?!们)/g;

const BEFORE_SUBJECT =
  /^(?:[这那]时候?|此时|忽然|突然|忽听|只见|于是|接着|然后|最后|终于|原来|但是?|可是?|却|而|这才|第二天[^我他她，]{0,2}|次日[^我他她，]{0,2})+/;
const MAN = /^(?:他(?!们)|(?:[一那][个名位])?男[人子](?!们))/;
const WOMAN = /^(?:她(?!们)|(?:[一那][个名位])?女[人子](?!们))/;
const SOMEBODY = /^(?:有人|[来那]人|对方)/;

const SPEECH_VERB = /(?:回答|问[我他她]|告诉[我他她]|[说问答喊叫嚷骂吼劝]道|[说问答喊嚷骂吼]|开口|(?<![知街味山通赤铁轨河])道)$/;
const ADVERBS = /^(?:却|便|又|也|才|就|忙|连忙|赶忙|急忙|终于|忽然|突然|这才|随即|接着|继续|再次|只好|只是|只|还|都)+/;
/** A story's words for how someone speaks, with the screenplay's words for them. */
const MANNERS: Record<string, string> = { 叹: '叹气', 大: '大喊', 怒: '愤怒', 惊: '吃惊' };

/** A man or woman without a name. 一个男人 means a new person; 那个男人 and 男人 mean one of those who are already there. */
const STRANGER =
  /(?<![两几三些])(?:(?:一|(?<=[是有]))[个名位](?:[^，。！？；]{2,12}的)?|(?<=^|[，。！？；])(?:那个?)?)([男女])[人子](?!们)/g;
/** After these actions, such as handing something over, nodding or keeping silent, the other person speaks. */
const OTHER_SPEAKS_NEXT =
  /(?:(?:递|推|扔|塞|抛|交)(?:给|了?过[去来]|到)|[点摇][了点摇]{0,2}头|沉默|没有?(?:回答|说话|作声|吭声))[^。！？]*[。！？]?$/;
const INTRODUCED = /(?:人称|名叫|叫做|唤作|名唤)(\p{Script=Han}{2,3})/u;
const SAYS_OWN_NAME = /(?:我叫|我是|在下|老奴|老朽|老夫|贫僧|贫道|小女子|小人|末将)(\p{Script=Han}{2,3})/u;

export interface Speech {
  words: string;
  speaker: string;
  manner: string;
}

/** A part of a paragraph: narration, or a speech. */
export type Piece = string | Speech;

/** Cuts a paragraph into narration and speeches in turn. Narration comes first and last, though it may be empty there. */
function cutAtSpeeches(paragraph: string): { told: string[]; said: string[] } {
  const told: string[] = [];
  const said: string[] = [];
  let from = 0;
  for (const { 0: quotation, index } of paragraph.matchAll(QUOTATION)) {
    if (!isSpeech(quotation)) continue;
    told.push(paragraph.slice(from, index).trim());
    said.push(quotation.slice(1, -1));
    from = index + quotation.length;
  }
  return { told: [...told, paragraph.slice(from).trim()], said };
}

const withMarks = (text: string): string[] =>
  text.match(/[^，,。！？!?；;：:]*[，,。！？!?；;：:]+|[^，,。！？!?；;：:]+$/g) ?? [];
const isTag = (clause = ''): boolean => SPEECH_VERB.test(clause.replace(/[，,。：:！!\s]+$/, ''));

function mannerOf(tag: string, people: readonly string[]): string {
  const clause = tag.replace(/[，,。：:！!\s]+$/, '');
  const name = people.find(name => clause.includes(name)) ?? '';
  const how = clause
    .replace(SPEECH_VERB, '')
    .replace(BEFORE_SUBJECT, '')
    .replace(name || /^(?:[他她我]|有人|[来那男女][人子])/, '')
    .replace(ADVERBS, '')
    .replace(/[地着的]$/, '');
  const shouted = /[喊嚷吼]道?$/.test(clause) && !how.endsWith('声') ? '大喊' : '';
  return shouted || (/[我他她]/.test(how) || how.length > 5 ? '' : (MANNERS[how] ?? how));
}

/** Keeps track of who is there and who acted last. */
function createCast(text: string) {
  const narration = linesOf(text)
    .map(line => narrationOf(line.text))
    .join('\n');
  const people = peopleOf(text);
  const genders = new Map(people.map(name => [name, genderOf(name, text, people)]));
  const toldByMe = clausesOf(narration).filter(clause => /^我(?!们)/.test(clause)).length > 1;
  if (toldByMe) people.push(NARRATOR);
  for (const [nobody, gender] of [
    ['男人', 'male'],
    ['女人', 'female'],
  ] as const)
    if (narration.split(nobody).length > 2 && ![...genders.values()].some(one => !one || one === gender)) people.push(nobody);
  let recent: string[] = [];

  const markRecent = (name: string) => {
    recent = [name, ...recent.filter(other => other !== name)];
  };
  const fits = (name: string, gender?: string) =>
    name !== NARRATOR && (!gender || !genders.get(name) || genders.get(name) === gender);
  /** A person who hasn't appeared yet. The story may speak of someone before it says the name. */
  const newcomer = (gender?: string) => people.find(name => !recent.includes(name) && fits(name, gender));
  const latest = (gender: string) =>
    recent.find(name => genders.get(name) === gender) ?? recent.find(name => fits(name, gender)) ?? newcomer(gender);

  function actorOf(clause: string): string | undefined {
    const start = clause.replace(BEFORE_SUBJECT, '');
    const named = people.filter(name => start.startsWith(name)).sort((a, b) => b.length - a.length)[0];
    if (named) return named;
    if (toldByMe && /^我(?!们)/.test(start)) return NARRATOR;
    if (MAN.test(start)) return latest('male');
    if (WOMAN.test(start)) return latest('female');
    return SOMEBODY.test(start) ? (newcomer() ?? recent[0]) : undefined;
  }

  return {
    people,
    actorOf,
    markRecent,
    /** Takes note of who appears and acts in a passage, and returns who acts last. */
    follow(passage: string): string | undefined {
      let actor: string | undefined;
      for (const clause of clausesOf(passage)) {
        const subject = actorOf(clause);
        for (const name of mentioned(clause, people)) markRecent(name);
        if (subject) {
          actor = subject;
          markRecent(subject);
        }
      }
      return actor;
    },
    /** Adds the likely names of nameless men and women to a passage. */
    nameStrangers: (passage: string): string =>
      passage.replace(STRANGER, (found: string, sex: string) => {
        const gender = sex === '男' ? 'male' : 'female';
        const isNew = /^一?[个名位]/.test(found);
        const name = (isNew && newcomer(gender)) || latest(gender);
        if (!name) return found;
        markRecent(name);
        genders.set(name, gender);
        return isNew ? `${found}（${name}）` : name;
      }),
    partnerOf: (name: string): string | undefined => [...recent, ...people].find(other => other !== name),
  };
}

const ELDER = /^老(?:[人者头]|师傅)$/;

const addresses = (words: string, name: string): boolean => new RegExp(`(?:^|[，。！？])${name}[，！？…]`).test(words);

/** A chapter may begin with speeches before anybody acts. Their speakers take turns, counted back from the first known one. */
function fillFirstSpeakers(speeches: readonly Speech[]): void {
  const known = speeches.findIndex(speech => speech.speaker);
  const next = speeches[known]?.speaker;
  const other = speeches.find(speech => speech.speaker && speech.speaker !== next)?.speaker;
  for (const [at, speech] of speeches.slice(0, Math.max(0, known)).entries())
    speech.speaker = ((known - at) % 2 ? other : next) ?? '';
}

/** Maps nameless people, such as an old man, to the names that the story gives later. The screenplay uses them from the start. */
function laterNames(people: readonly string[], speeches: readonly Speech[], paragraphs: readonly string[]): Map<string, string> {
  const names = new Map<string, string>();
  const add = (nameless: string | undefined, said = '') => {
    const name = people.find(one => said.startsWith(one));
    if (nameless && name && name !== nameless) names.set(nameless, name);
  };
  for (const { speaker, words } of speeches)
    if (speaker === NARRATOR || isRole(speaker)) add(speaker, SAYS_OWN_NAME.exec(words)?.[1]);
  for (const { text } of sentencesOf(paragraphs.map(narrationOf).join('\n')))
    add(mentioned(text, people).find(isRole), INTRODUCED.exec(text)?.[1]);
  // 母亲沈秋 is one person.
  for (const role of people.filter(isRole))
    add(
      role,
      people.find(name => !isRole(name) && paragraphs.some(told => told.includes(role + name))),
    );
  // A story seldom has two old people without a name.
  const elder = people.find(one => ELDER.test(one) && names.has(one));
  if (elder) for (const other of people.filter(one => ELDER.test(one))) add(other, names.get(elder));
  return names;
}

/** The pieces of each paragraph, without the words that only say who speaks. */
export function readDialogue(text: string, paragraphs: readonly string[]): { people: string[]; pieces: Piece[][] } {
  const cast = createCast(text);
  const speeches: Speech[] = [];
  let actor: string | undefined;
  let otherSpeaksNext = false;

  function inTurn(words: string): string | undefined {
    const previous = speeches.at(-1)?.speaker;
    const likely = actor && !otherSpeaksNext ? actor : cast.partnerOf(actor ?? previous ?? '');
    if (!actor && !previous) return undefined;
    return likely && addresses(words, likely) ? cast.partnerOf(likely) : likely;
  }

  function pieceTogether(paragraph: string): Piece[] {
    const line = spokenLine(paragraph);
    if (line) return [line];
    const { told, said } = cutAtSpeeches(paragraph);
    const pieces: Piece[] = [];
    let speaker: string | undefined;
    for (const [at, original] of told.entries()) {
      const passage = cast.nameStrangers(original);
      const clauses = withMarks(passage);
      const opening = at > 0 && isTag(clauses[0]) ? clauses.shift() : undefined;
      const closing = at < said.length && isTag(clauses.at(-1)) ? clauses.pop() : undefined;
      const before = speeches.at(-1);
      if (opening && before) before.manner ||= mannerOf(opening, cast.people);
      const acted = cast.follow(passage);
      // If the person who has just spoken does something, that doesn't tell who speaks next.
      if (acted && acted !== speaker && clauses.length) [actor, otherSpeaksNext] = [acted, OTHER_SPEAKS_NEXT.test(passage)];
      pieces.push(clauses.join('').replace(/^[说言](?:罢|完|着|毕)，?/, speaker ?? ''));

      const words = said[at];
      if (words === undefined) break;
      const introduced = closing || /[：:，,]$/.test(passage) ? acted : undefined;
      const named = cast.actorOf(clausesOf(told[at + 1] ?? '')[0] ?? '');
      const goesOn = at > 0 && passage ? speaker : undefined;
      speaker = introduced ?? named ?? goesOn ?? acted ?? inTurn(words);
      const speech = { words, speaker: speaker ?? '', manner: closing ? mannerOf(closing, cast.people) : '' };
      if (speaker) cast.markRecent(speaker);
      speeches.push(speech);
      pieces.push(speech);
      actor = undefined;
    }
    return pieces;
  }

  const pieces = paragraphs.map(pieceTogether);
  fillFirstSpeakers(speeches);
  const names = laterNames(cast.people, speeches, paragraphs);
  const nameOf = (name: string) => names.get(name) ?? name;
  const rename = (passage: string) =>
    [...names].reduce(
      (told, [earlierName, name]) =>
        told.includes(name)
          ? told
          : told.replace(new RegExp(`(的)?${earlierName}`, 'g'), (found, described) =>
              described ? `${found}（${name}）` : name,
            ),
      cast.people.includes(NARRATOR) ? passage.replace(FIRST_PERSON, nameOf(NARRATOR)) : passage,
    );
  for (const speech of speeches) speech.speaker = nameOf(speech.speaker) || UNKNOWN;
  return {
    people: cast.people.filter(name => !names.has(name)),
    pieces: pieces.map(row => row.map(piece => (typeof piece === 'string' ? rename(piece) : piece))),
  };
}
