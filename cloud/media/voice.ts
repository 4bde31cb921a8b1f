// The speech in a clip, and the eight short notes at its beginning that tell which clip it is.
import { createHash } from 'node:crypto';

export interface Cue {
  start: number;
  end: number;
  text: string;
}

const NOTES = [1046.5, 1174.7, 1318.5, 1568, 1760, 2093, 2349.3, 2637];
const MELODY_LENGTH = 8;
const NOTE_SECONDS = 0.12;
/** Decoded sound may begin a little earlier or later, so the notes are looked for at each of these offsets, in seconds. */
const SHIFTS = [0, 0.02, -0.02, 0.04, -0.04, 0.06, 0.08];
const LOUDEST_TO_NEXT = 2;

/** Speech is a murmur at this pitch. */
export const VOICE_HERTZ = 165;
const CHARACTERS_PER_SECOND = 5.5;
const SECONDS_BEFORE_SPEECH = 0.6;
const PAUSE_SECONDS = 0.35;

/** "无。" or "无台词，只有雨声" says that nobody speaks. "无论看见什么，都别回头。" is spoken. */
const SILENCE = /^无(?:$|\P{L}|对白|对话|台词|旁白|人声)/u;

/** The dialogue in a prompt: the lines after 对白, or else every quotation that ends like a sentence. */
function linesOf(prompt: string): string[] {
  const field = prompt.split('\n').find(line => /^对白[：:]/.test(line));
  const quoted = Array.from((field ?? prompt).matchAll(/[“「]([^”」\n]*[。！？!?…，][”」])/g), ([, words = '']) =>
    words.slice(0, -1),
  );
  const plain = field && !quoted.length ? field.replace(/^对白[：:]\s*(?:[^：:]{1,12}[：:])?/, '') : '';
  return [...quoted, plain].map(line => line.trim()).filter(line => line && !SILENCE.test(line));
}

/** What someone says in a clip of this length, and when. */
export function spokenIn(prompt: string, seconds: number): Cue[] {
  const lines = linesOf(prompt);
  const lengths = lines.map(line => Math.max(0.8, line.replace(/\P{L}/gu, '').length / CHARACTERS_PER_SECOND));
  const wanted = lengths.reduce((sum, length) => sum + length + PAUSE_SECONDS, SECONDS_BEFORE_SPEECH);
  const pace = Math.min(1, (seconds - 0.1) / wanted);
  let at = SECONDS_BEFORE_SPEECH * pace;
  return lines.map((text, index) => {
    const start = at;
    const end = start + lengths[index]! * pace;
    at = end + PAUSE_SECONDS * pace;
    return { start: Math.round(start * 100) / 100, end: Math.round(end * 100) / 100, text };
  });
}

export const melodyOf = (prompt: string): string =>
  Array.from(createHash('sha256').update(prompt).digest().subarray(0, MELODY_LENGTH), byte => byte % NOTES.length).join('');

/** Returns the sound as an ffmpeg formula: the notes, and a murmur for each line of dialogue. */
export function soundOf(prompt: string, seconds: number): string {
  const notes = Array.from(melodyOf(prompt), (note, at) => {
    const start = at * NOTE_SECONDS;
    const swell = `sin(PI*(t-${start.toFixed(2)})/${NOTE_SECONDS})`;
    return `between(t,${start.toFixed(2)},${(start + NOTE_SECONDS).toFixed(2)})*0.04*${swell}*sin(2*PI*${NOTES[Number(note)]}*t)`;
  });
  const voices = spokenIn(prompt, seconds).map(
    ({ start, end }) =>
      `between(t,${start},${end})*0.09*sin(2*PI*${VOICE_HERTZ}*t)*(0.55+0.45*sin(2*PI*${CHARACTERS_PER_SECOND}*t))`,
  );
  return [...notes, ...voices].join('+');
}

function loudnessOf(samples: Float32Array, from: number, to: number, perSample: number): number {
  let [sine, cosine] = [0, 0];
  for (let at = from; at < to; at++) {
    sine += samples[at]! * Math.sin(perSample * at);
    cosine += samples[at]! * Math.cos(perSample * at);
  }
  return Math.hypot(sine, cosine);
}

/** The melody at the beginning of a sound, or none. */
export function hearMelody(samples: Float32Array, rate: number): string | undefined {
  for (const shift of SHIFTS) {
    let melody = '';
    for (let at = 0; at < MELODY_LENGTH; at++) {
      const from = Math.max(0, Math.round((at * NOTE_SECONDS + shift + 0.02) * rate));
      const to = Math.min(samples.length, Math.round(from + (NOTE_SECONDS - 0.04) * rate));
      const loudness = NOTES.map(note => loudnessOf(samples, from, to, (2 * Math.PI * note) / rate));
      const [loudest = 0, next = 0] = loudness.toSorted((a, b) => b - a);
      if (loudest < LOUDEST_TO_NEXT * next || !loudest) break;
      melody += loudness.indexOf(loudest);
    }
    if (melody.length === MELODY_LENGTH) return melody;
  }
  return undefined;
}
