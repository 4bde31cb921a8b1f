// Finds lines, sentences, speeches and chapter titles in a story. A `Span` is a verbatim piece of the story, so it can be quoted
// as evidence.

export interface Span {
  start: number;
  text: string;
}

const CLOSERS: Record<string, string> = { '“': '”', '「': '」', '『': '』', '"': '"' };
export const QUOTATION = /“[^“”\n]*”|「[^「」\n]*」|『[^『』\n]*』|"[^"\n]*"/g;
/** A quotation without punctuation at its end is a name or an inscription, not speech. */
export const isSpeech = (quotation: string): boolean => /[。！？!?…，,—]/.test(quotation.slice(-2, -1));

/** A line that says who speaks: 林雪（低声）：快走。 */
const SPOKEN_LINE = /^([\p{Script=Han}A-Za-z·]{1,6})(?:[（(]([^）)]{1,20})[）)])?[：:]\s*(\S.*)$/u;
/** Words before a colon that name no speaker. */
const NO_SPEAKER =
  /^(?:人物|角色|出场|场景|场次|地点|时间|时长|道具|画面|镜头|分镜|景别|运镜|动作|对白|台词|声音|音效|字幕|原文|备注|风格|画风|第.+[集章场幕镜])|[说道问喊答叫想我你他她]$|[的了着是]|[低抬点摇回下]头$|[苦冷微大]笑$/;

const CHAPTER_TITLE =
  /^[#*\s【[]*(?:第\s*[\d０-９零〇一二两三四五六七八九十百千万]+\s*[集章回节卷]|楔子|序章|尾声)[\s：:、.】\]]*(.{0,40})$/;

/** The lines that hold words, trimmed. */
export const linesOf = (text: string): Span[] =>
  Array.from(text.matchAll(/\S[^\r\n]*/g), line => ({ start: line.index, text: line[0].trimEnd() }));

/** The sentences of one line. A quotation is never cut. */
export function sentencesOfLine({ start, text }: Span): Span[] {
  const sentences: Span[] = [];
  let from = 0;
  let closer = '';
  for (let at = 0; at < text.length; at++) {
    const character = text.charAt(at);
    let ends = false;
    if (character === closer) {
      closer = '';
      ends = /[。！？!?…]/.test(text.charAt(at - 1));
    } else if (!closer) {
      closer = CLOSERS[character] ?? '';
      ends = /[。！？!?]/.test(character);
    }
    if (at < text.length - 1 && (!ends || /[。！？!?…，,）)]/.test(text.charAt(at + 1)))) continue;
    const sentence = text.slice(from, at + 1).trimStart();
    if (sentence) sentences.push({ start: start + at + 1 - sentence.length, text: sentence });
    from = at + 1;
  }
  return sentences;
}

export const sentencesOf = (text: string): Span[] => linesOf(text).flatMap(sentencesOfLine);

export function spokenLine(line: string): { speaker: string; manner: string; words: string } | null {
  const [, speaker, manner = '', words = ''] = SPOKEN_LINE.exec(line) ?? [];
  return speaker && !NO_SPEAKER.test(speaker) ? { speaker, manner, words } : null;
}

/** The name in a chapter's or an episode's title line (it may be empty), or null for any other line. */
export const chapterTitle = (line: string): string | null => CHAPTER_TITLE.exec(line)?.[1]?.replace(/[*】\]]+$/, '') ?? null;

/** The narration in a line, without the speeches. */
export const narrationOf = (line: string): string => (spokenLine(line) ? '' : line.replace(QUOTATION, '，'));

export const clausesOf = (text: string): string[] => text.split(/[，,。！？!?；;：:\s△]+/).filter(Boolean);

export const distinct = <T>(values: readonly T[]): T[] => [...new Set(values)];
