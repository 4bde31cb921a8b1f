// Simulates the analysis of frames without a model: each frame is reduced to a few colours. A new place begins where they change
// a lot, a frame of one colour is a suspected defect, and the part with the most change is the highlight.
import { createHash } from 'node:crypto';
import sharp from 'sharp';
import { isJson, type Json, listOf, Refusal, text } from '../core/http.ts';

interface Frame {
  time: number;
  /** Red, green and blue of a small grid. */
  colours: Buffer;
}

/**
 * A grid of 6 by 6 cells with three channels gives 108 bytes for each frame, whatever the
 * picture's size.
 */
const GRID = 6;
const MAX_FRAMES = 14;
/** Two frames show different places if their colours differ by at least this much on average, of 255. */
const NEW_PLACE_DISTANCE = 26;
const BLANK_BELOW = 10;
/**
 * The order follows the colour circle from red in steps of 60 degrees. placeName() picks by
 * position, so the names can't be reordered freely.
 */
const HUES = ['暖红', '昏黄', '青绿', '青蓝', '深蓝', '紫红'];

const badFrames = () => new Refusal(400, '抽帧画面无效', { code: 'invalid_frames' });

async function coloursOf(address: unknown): Promise<Buffer> {
  // Accepts only base64 data URLs of the three picture types. A value that isn't a string becomes
  // empty text, which doesn't match and is refused.
  const data = /^data:image\/(?:jpeg|png|webp);base64,(.+)$/.exec(typeof address === 'string' ? address : '')?.[1];
  if (!data) throw badFrames();
  // `fill` stretches the picture to the grid instead of cropping it. Converting to sRGB without
  // alpha leaves three bytes a cell, which distance() and placeName() rely on.
  const grid = sharp(Buffer.from(data, 'base64')).resize(GRID, GRID, { fit: 'fill' }).toColourspace('srgb').removeAlpha();
  // Decoding happens here, so data that sharp can't read becomes the same refusal as a malformed
  // address.
  return grid
    .raw()
    .toBuffer()
    .catch(() => Promise.reject(badFrames()));
}

/**
 * The mean difference of two bytes at the same position. If each byte differs by 30, the result is
 * 30, which is above the limit for a new place. Both buffers must have the same length.
 */
const distance = (a: Buffer, b: Buffer) => a.reduce((sum, value, at) => sum + Math.abs(value - b[at]!), 0) / a.length;

function placeName(colours: Buffer): string {
  // The bytes are interleaved as red, green, blue, so the position modulo 3 gives the channel.
  // Each channel has 36 values.
  const mean = (channel: number) => colours.reduce((sum, value, at) => sum + (at % 3 === channel ? value : 0), 0) / GRID ** 2;
  const [red, green, blue] = [mean(0), mean(1), mean(2)];
  // The hue as a part of a full turn, from -0.5 to 0.5. Pure blue gives -1/3; adding 1 and
  // multiplying by 6 gives 4, the position of 深蓝. Adding 1 keeps the position from becoming
  // negative.
  const turn = Math.atan2(Math.sqrt(3) * (green - blue), 2 * red - green - blue) / (2 * Math.PI);
  // Channels that are this close have no reliable hue, so the place is called grey. A sum below
  // 240, a mean of 80 a channel, counts as night.
  const isGrey = Math.max(red, green, blue) - Math.min(red, green, blue) < 8;
  return `${isGrey ? '灰白' : HUES[Math.round((turn + 1) * 6) % 6]}色调的${red + green + blue < 240 ? '夜景' : '日景'}`;
}

/**
 * `from` is the key of the scene before, and an empty one means that no change is claimed: its
 * reasons stay empty and its confidence 0. `end` is provisional until scenesOf() sets it.
 */
function scene(start: number, { colours }: Frame, from: string) {
  const label = placeName(colours);
  const changes = from !== '';
  return {
    start,
    end: start,
    sceneKey: `place-${createHash('sha256').update(colours).digest('hex').slice(0, 8)}`,
    location: label,
    label,
    summary: `画面为${label}。`,
    sceneChange: changes,
    sceneChangeReason: changes ? '前后画面的环境与光线明显不同。' : '',
    sceneChangeConfidence: changes ? 0.93 : 0,
    sceneFromKey: from,
    storyBoundary: changes,
    boundaryReason: changes ? '故事转到新的地点。' : '',
    boundaryConfidence: changes ? 0.8 : 0,
  };
}

/**
 * Needs at least one frame, sorted by time. The scenes it returns follow each other without gaps
 * and end at `duration`.
 */
function scenesOf(frames: Frame[], duration: number, before: { key: string; colours?: Buffer }) {
  const first = frames[0]!;
  const goesOn = before.key && before.colours && distance(before.colours, first.colours) < NEW_PLACE_DISTANCE;
  // Three cases: a similar previous frame continues the earlier scene under its key, a different
  // one starts a scene that names the earlier key, and without a previous frame a scene starts
  // without claiming a change.
  const scenes = [goesOn ? { ...scene(0, first, ''), sceneKey: before.key } : scene(0, first, before.colours ? before.key : '')];
  for (const [at, frame] of frames.entries()) {
    const previous = frames[at - 1];
    // Each frame is compared with the one just before it, not with the start of the scene, so a
    // slow drift of colours doesn't begin a new place.
    if (!previous || distance(previous.colours, frame.colours) < NEW_PLACE_DISTANCE) continue;
    const ending = scenes.at(-1)!;
    // The cut lies somewhere between two frames, so the middle is taken: frames at 2 and 4 seconds
    // give 3.
    ending.end = (previous.time + frame.time) / 2;
    scenes.push(scene(ending.end, frame, ending.sceneKey));
  }
  scenes.at(-1)!.end = duration;
  return scenes;
}

export async function analyse(request: Json): Promise<Json> {
  const duration = Number(request.duration);
  const sent = listOf(request.frames).filter(isJson);
  // Written as a negation so that NaN, from a missing or unreadable duration, is refused as well.
  if (!(duration > 0) || !sent.length || sent.length > MAX_FRAMES) throw badFrames();
  const frames = await Promise.all(
    sent.map(async ({ time, dataUrl }) => ({ time: Number(time), colours: await coloursOf(dataUrl) })),
  );
  // A time that isn't a number fails both comparisons and is refused too.
  if (!frames.every(({ time }) => time >= 0 && time <= duration)) throw badFrames();
  // The scenes and the motion compare neighbouring frames, so the order in which the frames were
  // sent must not matter.
  frames.sort((a, b) => a.time - b.time);

  // A stretch around a moment, cut at both ends of the video. Five seconds around second 1 of a
  // 12-second video give 0 to 6.
  const around = (time: number, seconds: number) => ({
    start: Math.max(0, time - seconds),
    end: Math.min(duration, time + seconds),
  });
  const issues = frames
    .filter(({ colours }) => Math.max(...colours) - Math.min(...colours) < BLANK_BELOW)
    .map(({ time }) => ({ ...around(time, 1), reason: '画面几乎没有内容，疑似生成失败。', confidence: 0.8 }));
  // A search for defects needs only the frames themselves, so it ends before the previous frame is
  // decoded.
  if (request.scope === 'defects') return { scenes: [], issues, characters: [], highlights: [] };

  const before = {
    key: isJson(request.previousScene) ? text(request.previousScene.sceneKey, 200) : '',
    colours: request.previousFrame ? await coloursOf(request.previousFrame) : undefined,
  };
  // The first frame is compared with itself and gets 0. This keeps the positions in `motion` equal
  // to those in `frames`.
  const motion = frames.map((frame, at) => distance(frame.colours, (frames[at - 1] ?? frame).colours));
  const most = Math.max(...motion);
  // Without any change, the first frame is chosen with a score of 60. A change of 40 or more
  // reaches the limit of 100.
  const highlight = {
    ...around(frames[motion.indexOf(most)]!.time, 5),
    score: Math.min(100, Math.round(60 + most)),
    reason: '这一段的画面变化最丰富。',
  };
  return { scenes: scenesOf(frames, duration, before), issues, characters: [], highlights: [highlight] };
}
