// Simulates a transcription without a speech model. A clip that this cloud has made is recognised by its first notes, and its
// prompt says what is spoken in it. In other sounds, the audible parts get lines of a small story.
import { Refusal } from '../core/http.ts';
import { type Cue, hearMelody, melodyOf, spokenIn } from '../media/voice.ts';

const LINES = [
  '天快黑了，我们就在这里歇脚。',
  '你听，前面好像有人。',
  '这盏灯，是替你哥哥放的。',
  '过了这条江，就没有回头路了。',
  '信上只写了四个字。',
  '三年了，你还是一点没变。',
  '别出声，跟紧我。',
  '明日此时，城门口见。',
];
const STEP_SECONDS = 0.1;
/**
 * Compared with the root mean square of the samples, where full scale is 1.
 */
const AUDIBLE = 0.003;
const SHORTEST_LINE_SECONDS = 0.3;
const LONGEST_LINE_SECONDS = 2.6;
const PAUSE_SECONDS = 0.4;
const PCM = 1;

/**
 * Walks through the chunks of the file and returns the first `data` chunk that follows an accepted
 * format. Other chunks are skipped. A file without such a pair, or with a format other than 16-bit
 * mono PCM, ends in the refusal.
 */
function readWav(bytes: Buffer): { rate: number; data: Buffer } {
  let rate = 0;
  const isWav = bytes.toString('latin1', 0, 4) === 'RIFF' && bytes.toString('latin1', 8, 12) === 'WAVE';
  for (let at = 12; isWav && at + 8 <= bytes.length; ) {
    const name = bytes.toString('latin1', at, at + 4);
    const size = bytes.readUInt32LE(at + 4);
    const data = bytes.subarray(at + 8, at + 8 + size);
    // `rate` is still 0 until an accepted format has been read, so data before it, or data in
    // another format, isn't returned.
    if (name === 'data' && rate) return { rate, data };
    const isFormat = name === 'fmt ' && data.length >= 16;
    if (isFormat && data.readUInt16LE(0) === PCM && data.readUInt16LE(2) === 1 && data.readUInt16LE(14) === 16)
      rate = data.readUInt32LE(4);
    // RIFF chunks are padded to an even length. A chunk of 5 bytes moves the position by 8 + 5 + 1
    // = 14; without the padding, the next name would be read one byte too early.
    at += 8 + size + (size % 2);
  }
  throw new Refusal(400, '音频须为 16 位单声道 WAV', { code: 'invalid_audio' });
}

function isAudible(data: Buffer): boolean {
  let sum = 0;
  for (let at = 0; at + 1 < data.length; at += 2) sum += (data.readInt16LE(at) / 32768) ** 2;
  return Math.sqrt(sum / (data.length / 2)) > AUDIBLE;
}

const rounded = (seconds: number) => Math.round(seconds * 100) / 100;

/** `made` are the videos of the account that asks. */
export function transcribe(wav: Buffer, made: Iterable<{ prompt: string; duration: number }> = []): Cue[] {
  const { rate, data } = readWav(wav);
  // The melody is looked for in the first two seconds, or in the whole sound if it is shorter.
  const opening = Float32Array.from(
    { length: Math.min(data.length >> 1, 2 * rate) },
    (_, at) => data.readInt16LE(at * 2) / 32768,
  );
  const melody = hearMelody(opening, rate);
  // Without a recognised melody or a video with the same one, `clip` is empty and the search for
  // audible parts follows.
  const clip = melody && [...made].find(({ prompt }) => melodyOf(prompt) === melody);
  if (clip) return spokenIn(clip.prompt, clip.duration);
  const length = data.length / 2 / rate;
  // A whole number of samples, at two bytes each, so that no step begins in the middle of a
  // sample. At 16,000 samples a second a step has 1,600 samples and 3,200 bytes.
  const stepBytes = 2 * Math.ceil(rate * STEP_SECONDS);
  const stretches: { start: number; end: number }[] = [];
  for (let step = 0; step * stepBytes < data.length; step++) {
    if (!isAudible(data.subarray(step * stepBytes, (step + 1) * stepBytes))) continue;
    const last = stretches.at(-1);
    // Rounding makes neighbouring steps meet exactly. 3 * 0.1 isn't exactly 0.3 in floating point,
    // and the comparison with the last end below would then split one stretch in two.
    const start = rounded(step * STEP_SECONDS);
    // The last step may be shorter than the others, so its end is limited to the length of the
    // sound.
    const end = Math.min(length, rounded(start + STEP_SECONDS));
    if (last?.end === start) last.end = end;
    else stretches.push({ start, end });
  }
  // The sum of the bytes chooses the first line, so the same sound gets the same text each time.
  const firstLine = data.reduce((sum, byte) => sum + byte, 0);
  const cues: Cue[] = [];
  // Long stretches are cut into lines with pauses. One from 0 to 6 seconds gives 0 to 2.6 and 3 to
  // 5.6; at 6 nothing is left, so the loop ends. A rest under 0.3 seconds gets no line.
  for (const stretch of stretches)
    for (let start = stretch.start; stretch.end - start >= SHORTEST_LINE_SECONDS; start += LONGEST_LINE_SECONDS + PAUSE_SECONDS) {
      const end = Math.min(stretch.end, rounded(start + LONGEST_LINE_SECONDS));
      cues.push({ start: rounded(start), end, text: LINES[(firstLine + cues.length) % LINES.length]! });
    }
  return cues;
}
