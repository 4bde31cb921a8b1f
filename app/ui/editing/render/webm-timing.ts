// Reads the time of each frame from a WebM recording. Also corrects the times of the subtitles and the delay of the sound.
import { Failure } from '../../../rules/failure.ts';
import { check, guarded, type MediaJob } from '../../kit/media/clips/job.ts';
import type { Cue } from '../plan/types.ts';

const WINDOW_BYTES = 1024 * 1024;
const NANOSECONDS = 1e9;
const VIDEO_TRACK = 1;
const AUDIO_TRACK = 2;
/** The recorder marks sound this many seconds later than the picture that belongs to it. */
const SOUND_DELAY_SECONDS = 0.05;

const TRACKS = 0x1654ae6b;
const TRACK_ENTRY = 0xae;
const CLUSTER = 0x1f43b675;
/** Segment, Info, Tracks, TrackEntry, Cluster and BlockGroup: their children are read in file order. */
const PARENT_ELEMENTS = new Set([0x18538067, 0x1549a966, TRACKS, TRACK_ENTRY, CLUSTER, 0xa0]);
/** SimpleBlock and Block. */
const BLOCKS = new Set([0xa3, 0xa1]);
const VOID = 0xec;
const CODEC_DELAY = [0x56, 0xaa];
const VALUES = new Map<number, keyof Values>([
  [0x2ad7b1, 'scale'],
  [0xe7, 'clusterTime'],
  [0xd7, 'trackNumber'],
  [0x83, 'trackType'],
  [0x23e383, 'defaultDuration'],
]);

/** The values that have been read so far. */
interface Values {
  scale: number;
  clusterTime: number;
  trackNumber?: number;
  trackType?: number;
  defaultDuration?: number;
}

/** The error code for a file that can be read but holds no picture. */
export const NO_FRAMES = 'recording_without_frames';

/** The bytes at which an element's size and its data begin, and at which the element ends. */
interface Place {
  size: number;
  data: number;
  end: number;
}

export interface WebmTiming {
  /** In file order. `offset` is the byte at which the frame's element begins. */
  frames: { offset: number; time: number }[];
  frameDuration: number;
  duration: number;
  /** The places that `compensateSoundDelay` changes. `early` are the packets that would then begin before the picture. */
  sound?: { tracks: Place; track: Place; early: number[] };
}

/** One stretch between a start and a pause of the recorder. */
export interface RecordingPhase {
  kind: 'video' | 'black';
  clipId?: string;
  startByte: number;
  endByte: number;
  clockStart: number;
  /** The times of the cues count from the start of the phase. */
  cues: Cue[];
}

const unsigned = (bytes: Uint8Array, first = 0) => bytes.reduce((value, byte) => value * 256 + byte, first);

/** A variable-length integer. Element ids keep their length marker; sizes and track numbers don't. */
export function ebmlVint(bytes: Uint8Array, offset: number, keepMarker = false) {
  const first = bytes[offset];
  if (!first) return null;
  const width = Math.clz32(first) - 23;
  if (width > (keepMarker ? 4 : 8) || offset + width > bytes.length) return null;
  const mask = 0xff >> width;
  const rest = bytes.subarray(offset + 1, offset + width);
  const openEnded = !keepMarker && (first & mask) === mask && rest.every(byte => byte === 0xff);
  return { width, value: unsigned(rest, keepMarker ? first : first & mask), openEnded };
}

/** Reads the recording piece by piece, so that it is never loaded as a whole. */
function bufferedReader(blob: Blob, job: MediaJob) {
  let start = 0;
  let bytes = new Uint8Array();
  return async (offset: number, length: number): Promise<Uint8Array> => {
    check(job);
    const end = Math.min(blob.size, offset + length);
    if (offset < start || end > start + bytes.length) {
      const reading = blob.slice(offset, offset + WINDOW_BYTES).arrayBuffer();
      bytes = new Uint8Array(await guarded(reading, job, 30_000, '读取成片时间戳超时。'));
      start = offset;
    }
    return bytes.subarray(offset - start, end - start);
  };
}

/** The median gap of the last frames; pauses and bursts don't count. */
function usualGap(frames: WebmTiming['frames']): number {
  const times = frames.slice(-61).map(frame => frame.time);
  const gaps = times
    .slice(1)
    .map((time, index) => time - times[index]!)
    .filter(gap => gap > 0.005 && gap < 0.2)
    .sort((a, b) => a - b);
  return gaps[Math.floor(gaps.length / 2)] ?? 1 / 30;
}

export async function readWebmTiming(blob: Blob, job: MediaJob): Promise<WebmTiming> {
  const read = bufferedReader(blob, job);
  const frames: WebmTiming['frames'] = [];
  const videoTracks = new Set<number>();
  const early: number[] = [];
  let tracks: Place | undefined;
  let track: Place | undefined;
  let audioTrack: Place | undefined;
  let values: Values = { scale: 1_000_000, clusterTime: 0 };
  let declared = 0;

  function takeValue(name: keyof Values, value: number): void {
    values[name] = value;
    if (values.trackType === AUDIO_TRACK) audioTrack ??= track;
    if (values.trackType !== VIDEO_TRACK || values.trackNumber === undefined) return;
    videoTracks.add(values.trackNumber);
    if (values.defaultDuration) declared = values.defaultDuration / NANOSECONDS;
  }

  function takeBlock(offset: number, head: Uint8Array): void {
    const number = ebmlVint(head, 0);
    if (!number || head.length < number.width + 3) return;
    const ticks = values.clusterTime + new DataView(head.buffer, head.byteOffset).getInt16(number.width);
    const time = (ticks * values.scale) / NANOSECONDS;
    if (videoTracks.has(number.value)) frames.push({ offset, time: Math.max(0, time) });
    else if (time < SOUND_DELAY_SECONDS) early.push(offset);
  }

  for (let position = 0; position < blob.size; ) {
    const head = await read(position, 16);
    const id = ebmlVint(head, 0, true);
    const size = id && ebmlVint(head, id.width);
    if (!id || !size) throw new Failure('无法解析录制结果的 WebM 时间戳。');
    const data = position + id.width + size.width;
    if (!size.openEnded && data + size.value > blob.size) throw new Failure('录制结果的 WebM 数据不完整。');
    if (PARENT_ELEMENTS.has(id.value)) {
      const place = { size: position + id.width, data, end: data + size.value };
      if (id.value === TRACKS) tracks = place;
      if (id.value === TRACK_ENTRY) {
        track = place;
        values = { scale: values.scale, clusterTime: values.clusterTime };
      }
      if (id.value === CLUSTER) values.clusterTime = 0;
      position = data;
      continue;
    }
    if (size.openEnded) throw new Failure('录制时间戳包含不支持的未知长度元素。');
    const name = VALUES.get(id.value);
    if (name && size.value > 8) throw new Failure('录制时间戳字段无效。');
    if (name) takeValue(name, unsigned(await read(data, size.value)));
    if (BLOCKS.has(id.value)) takeBlock(position, await read(data, Math.min(16, size.value)));
    position = data + size.value;
  }

  if (!frames.length) throw new Failure('录制结果没有可读取的视频时间戳。', { code: NO_FRAMES });
  const frameDuration = declared || usualGap(frames);
  return {
    frames,
    frameDuration,
    duration: frames.reduce((latest, { time }) => Math.max(latest, time), 0) + frameDuration,
    ...(tracks && audioTrack && { sound: { tracks, track: audioTrack, early } }),
  };
}

/** A size that is written in eight bytes. */
const sizeField = (size: number) => Uint8Array.of(1, 0, 0, ...[32, 24, 16, 8, 0].map(bits => Math.floor(size / 2 ** bits) % 256));

/**
 * Declares in the sound's track how late the sound is, so that players play it earlier. They would shift the whole file if its
 * sound began before 0, so the first packets, which hold silence, are marked as void.
 */
export function compensateSoundDelay(recording: Blob, { sound }: WebmTiming): Blob {
  if (!sound) return recording;
  const { tracks, track, early } = sound;
  const nanoseconds = new DataView(new ArrayBuffer(4));
  nanoseconds.setUint32(0, SOUND_DELAY_SECONDS * NANOSECONDS);
  const delay = new Blob([Uint8Array.of(...CODEC_DELAY, 0x84), nanoseconds]);
  const longer = delay.size + 8 - (track.data - track.size);
  const parts = [
    recording.slice(0, tracks.size),
    sizeField(tracks.end - tracks.data + longer),
    recording.slice(tracks.data, track.size),
    sizeField(track.end - track.data + delay.size),
    recording.slice(track.data, track.end),
    delay,
  ];
  let from = track.end;
  for (const offset of early) {
    parts.push(recording.slice(from, offset), Uint8Array.of(VOID));
    from = offset + 1;
  }
  return new Blob([...parts, recording.slice(from)], { type: recording.type });
}

/**
 * Returns the cues and phases with their times in the recording. A phase begins with the frame nearest to its time on the capture
 * clock. Earlier frames among its bytes can belong to the previous phase, if the encoder still held them. A phase without frames
 * begins at the clock's time.
 */
export function alignRecordedCues(phases: readonly RecordingPhase[], timing: WebmTiming | null, fallbackDuration: number) {
  const frames = timing?.frames ?? [];
  let next = 0;
  const aligned = phases.map(({ kind, clipId, startByte, endByte, clockStart }) => {
    while (next < frames.length && frames[next]!.offset < startByte) next++;
    const away = (index: number) => Math.abs((frames[index]?.time ?? Number.POSITIVE_INFINITY) - clockStart);
    while (away(next + 1) < away(next)) next++;
    const frame = frames[next];
    return { kind, start: frame && frame.offset < endByte ? frame.time : clockStart, clipId: clipId ?? null };
  });
  const cues = aligned.flatMap(({ kind, start }, index): Cue[] => {
    const end = aligned[index + 1]?.start ?? timing?.duration ?? fallbackDuration;
    return (kind === 'video' ? phases[index]!.cues : [])
      .map(cue => ({ start: start + cue.start, end: Math.min(end, start + cue.end), text: cue.text }))
      .filter(cue => cue.end > cue.start);
  });
  return { cues, phases: aligned };
}
