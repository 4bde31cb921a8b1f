// Makes clips with the clip's and the frame's number drawn into every frame, and reads these numbers from an exported episode.
// FFmpeg does both, so the checks don't rely on the program's own code.
import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import ffmpeg from '@ffmpeg-installer/ffmpeg';
import ffprobe from '@ffprobe-installer/ffprobe';
import type { Frame } from 'puppeteer-core';

/** Frames are drawn and read at this size. The counter is a row of black and white cells that no watermark or caption covers. */
const WIDTH = 160;
const HEIGHT = 90;
const COUNTER = { top: 24, bottom: 42, cells: 16 };
const FRAME_BITS = 12;
const FRAME_BYTES = WIDTH * HEIGHT * 3;
const SOUND_RATE = 8000;

type Colour = [red: number, green: number, blue: number];

export interface ClipOptions {
  /** 1 to 15: the clip's number in its counter. */
  id: number;
  seconds: number;
  /** Hertz; without a tone the clip has no sound track. */
  tone?: number;
  /** By how many hertz the tone rises each second, so that its pitch tells the time in the clip. */
  rise?: number;
  /** The colour around the counter. */
  colour?: Colour;
  size?: string;
  fps?: number;
  /** Options of FFmpeg for another kind of file. */
  form?: string;
  /** The file contains the picture turned by a quarter, and a player turns it upright. */
  turned?: true;
}

const run = (args: string[], input?: Uint8Array) =>
  execFileSync(ffmpeg.path, ['-v', 'error', '-y', ...args], { input, maxBuffer: 2 ** 31 });

function drawFrame(code: number, colour: Colour): Buffer {
  const frame = Buffer.alloc(FRAME_BYTES, Uint8Array.from(colour));
  const cell = (WIDTH / COUNTER.cells) * 3;
  for (let y = COUNTER.top; y < COUNTER.bottom; y++)
    for (let bit = 0; bit < COUNTER.cells; bit++) {
      const at = y * WIDTH * 3 + bit * cell;
      frame.fill((code >> bit) & 1 ? 255 : 0, at, at + cell);
    }
  return frame;
}

/** By default, makes an H.264 MP4 of 320 × 180 pixels with 24 frames a second. */
export function makeClip(
  path: string,
  { id, seconds, tone, rise = 0, colour = [70, 110, 170], size = '320x180', fps = 24, form = '', turned }: ClipOptions,
): string {
  const frames = Array.from({ length: Math.round(seconds * fps) }, (_, index) => drawFrame((id << FRAME_BITS) | index, colour));
  const picture = `-f rawvideo -pix_fmt rgb24 -s ${WIDTH}x${HEIGHT} -r ${fps} -i -`;
  const wave = `aevalsrc=sin(2*PI*(${tone}*t+${rise / 2}*t*t))/8:s=48000:d=${seconds}`;
  const sound = tone ? ` -f lavfi -i ${wave} -c:a aac` : '';
  const usual = `-s ${size} -sws_flags neighbor -c:v libx264 -preset ultrafast -g ${fps} -pix_fmt yuv420p -movflags +faststart`;
  run([...`${picture}${sound} ${usual} ${form}`.trim().split(' '), path], Buffer.concat(frames));
  if (turned) {
    const lying = `${path}.lying.mp4`;
    run(['-i', path, '-vf', 'transpose=2', '-c:a', 'copy', lying]);
    run(['-i', lying, '-c', 'copy', '-metadata:s:v:0', 'rotate=270', path]);
  }
  return path;
}

/** Music whose pitch tells its time: it begins at `from` hertz and rises by `rise` every second. */
export function makeMusic(path: string, seconds: number, { from = 1500, rise = 100 } = {}): string {
  run(['-f', 'lavfi', '-i', `aevalsrc=0.8*sin(2*PI*(${from}*t+${rise / 2}*t*t)):s=44100:d=${seconds}`, path]);
  return path;
}

interface SeenFrame {
  time: number;
  /** The clip's number, or 0 if the frame is black. */
  clip: number;
  /** The frame's number in its clip. */
  number: number;
  /** The mean brightness, 0 to 255, of a part of the picture; its edges are shares of width and height. */
  brightness(left: number, top: number, right: number, bottom: number): number;
}

/** Black frames, or frames of one clip. A jump backwards, or forwards by more than a second, begins a new stretch. */
interface Stretch {
  clip: number;
  start: number;
  end: number;
  first: number;
  last: number;
  /** How many different frames of the clip are shown, and how many seconds one of them stays at most. */
  distinct: number;
  longestStill: number;
}

export interface Stream {
  codec_name: string;
  profile?: string;
  pix_fmt?: string;
  color_space?: string;
  width?: number;
  height?: number;
  duration?: string;
}

function seeFrame(pixels: Buffer, time: number): SeenFrame {
  function brightness(left: number, top: number, right: number, bottom: number): number {
    let sum = 0;
    let count = 0;
    for (let y = Math.floor(top * HEIGHT); y < bottom * HEIGHT; y++)
      for (let x = Math.floor(left * WIDTH); x < right * WIDTH; x++, count++) sum += pixels[y * WIDTH + x]!;
    return sum / count;
  }
  // A square clip is shown between two black bars.
  const bar = pixels[0]! < 25 ? (WIDTH - HEIGHT) / 2 : 0;
  let code = 0;
  for (let bit = 0; bit < COUNTER.cells; bit++) {
    const x = Math.floor(bar + ((bit + 0.5) * (WIDTH - 2 * bar)) / COUNTER.cells);
    if (pixels[((COUNTER.top + COUNTER.bottom) / 2) * WIDTH + x]! > 128) code |= 1 << bit;
  }
  return { time, clip: code >> FRAME_BITS, number: code % 2 ** FRAME_BITS, brightness };
}

function stretchesOf(frames: SeenFrame[], fps: number): Stretch[] {
  const stretches: Stretch[] = [];
  let since = 0;
  for (const { clip, number, time } of frames) {
    let stretch = stretches.at(-1);
    if (stretch?.clip !== clip || number < stretch.last || number > stretch.last + fps) {
      stretch = { clip, start: time, end: time, first: number, last: -1, distinct: 0, longestStill: 0 };
      stretches.push(stretch);
    }
    if (number !== stretch.last) {
      stretch.distinct++;
      since = time;
    }
    stretch.last = number;
    stretch.end = time + 1 / fps;
    stretch.longestStill = Math.max(stretch.longestStill, stretch.end - since);
  }
  return stretches;
}

/** The amplitude of one frequency in the samples, 1 being full scale. */
function amplitude(samples: Float32Array, hertz: number): number {
  let real = 0;
  let imaginary = 0;
  for (const [index, sample] of samples.entries()) {
    real += sample * Math.cos((2 * Math.PI * hertz * index) / SOUND_RATE);
    imaginary += sample * Math.sin((2 * Math.PI * hertz * index) / SOUND_RATE);
  }
  return (2 * Math.hypot(real, imaginary)) / samples.length;
}

/**
 * Reads an episode's picture and sound as a player would play them. Counters can be read if the picture fills the frame, or is a
 * square between two black bars.
 */
export function inspectEpisode(path: string, fps = 24) {
  const probed = execFileSync(ffprobe.path, ['-v', 'error', '-show_streams', '-show_format', '-of', 'json', path], {
    encoding: 'utf8',
  });
  const { streams, format }: { streams: (Stream & { codec_type: string })[]; format: { format_name: string } } =
    JSON.parse(probed);
  const video: Stream | undefined = streams.find(stream => stream.codec_type === 'video');
  const audio: Stream | undefined = streams.find(stream => stream.codec_type === 'audio');
  const pixels = run(['-i', path, ...`-an -r ${fps} -vsync cfr -s ${WIDTH}x${HEIGHT} -pix_fmt gray -f rawvideo -`.split(' ')]);
  const size = WIDTH * HEIGHT;
  const frames = Array.from({ length: pixels.length / size }, (_, n) =>
    seeFrame(pixels.subarray(n * size, (n + 1) * size), n / fps),
  );
  // Keep every sample at its own time: gaps and a late start become silence.
  const timed = `-vn -af aresample=async=1:first_pts=0 -ac 1 -ar ${SOUND_RATE} -f f32le -`;
  const sound = audio ? run(['-i', path, ...timed.split(' ')]) : [];
  const samples = new Float32Array(Uint8Array.from(sound).buffer);
  const around = (time: number, width = 0.1) =>
    samples.subarray(Math.round(Math.max(0, time - width / 2) * SOUND_RATE), Math.round((time + width / 2) * SOUND_RATE));
  return {
    container: format.format_name,
    video,
    audio,
    frames,
    stretches: stretchesOf(frames, fps),
    pictureSeconds: frames.length / fps,
    soundSeconds: samples.length / SOUND_RATE,
    /** How loud a tone is in the tenth of a second around a time. A clip's own tone has 0.125. */
    toneAt: (time: number, hertz: number, width?: number) => amplitude(around(time, width), hertz),
    /** The loudest frequency between two limits, in steps of 5 Hz. The faster a tone rises, the smaller `width` must be. */
    pitchAt(time: number, lowest: number, highest: number, width?: number): number {
      const steps = Array.from({ length: (highest - lowest) / 5 }, (_, step) => lowest + step * 5);
      const levels = steps.map(hertz => amplitude(around(time, width), hertz));
      return steps[levels.indexOf(Math.max(...levels))]!;
    },
  };
}

/** The cues of a subtitle file as FFmpeg reads them. */
export function readSubtitles(path: string): { start: number; end: number; text: string }[] {
  const seconds = (time: string) => time.split(':').reduce((sum, part) => sum * 60 + Number(part), 0);
  const cues = String(run(['-i', path, '-f', 'webvtt', '-'])).matchAll(/^([\d:.]+) --> ([\d:.]+)\n((?:.+\n?)+)/gm);
  return Array.from(cues, ([, start, end, text]) => ({ start: seconds(start!), end: seconds(end!), text: text!.trim() }));
}

/** Without a screen there is no folder picker: the page gets a folder of the browser's own file system instead. */
export async function pickOwnFolder(page: Frame): Promise<void> {
  await page.evaluate(() => {
    const picked = async () => (await navigator.storage.getDirectory()).getDirectoryHandle('picked', { create: true });
    Object.assign(window, { showDirectoryPicker: picked });
  });
}

/** Copies everything from the folder of `pickOwnFolder` to the disk. Returns the paths, "folder/" and "folder/file", sorted. */
export async function copyPickedFolder(page: Frame, to: string): Promise<string[]> {
  const found = await page.evaluate(async () => {
    const entries: [string, string][] = [];
    async function walk(folder: FileSystemDirectoryHandle, path: string): Promise<void> {
      for await (const entry of folder.values()) {
        if (entry.kind === 'directory') {
          entries.push([`${path}${entry.name}/`, '']);
          await walk(entry, `${path}${entry.name}/`);
          continue;
        }
        const reader = new FileReader();
        reader.readAsDataURL(await entry.getFile());
        await new Promise(done => reader.addEventListener('loadend', done));
        entries.push([path + entry.name, String(reader.result).split(',')[1] ?? '']);
      }
    }
    await walk(await (await navigator.storage.getDirectory()).getDirectoryHandle('picked', { create: true }), '');
    return entries;
  });
  for (const [path, base64] of found.filter(([path]) => !path.endsWith('/'))) {
    mkdirSync(dirname(join(to, path)), { recursive: true });
    writeFileSync(join(to, path), base64, 'base64');
  }
  return found.map(([path]) => path).sort();
}
