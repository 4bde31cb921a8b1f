import { execFile } from 'node:child_process';
import { rm, writeFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import ffmpeg from '@ffmpeg-installer/ffmpeg';
import sharp from 'sharp';
import { chance } from './chance.ts';
import { markup, scenePicture, type Scene } from './scenes.ts';
import { soundOf } from './voice.ts';

const run = promisify(execFile);

export interface Clip {
  scene: Scene;
  width: number;
  height: number;
  seconds: number;
  seed: string;
  /** Text in the picture, by which a mix-up of clips can be noticed. Without it, the clip has no dust, snow or speech either. */
  caption?: { prompt: string; label: string };
}

/** Returns the width and height of a video. The resolution sets the shorter side. */
export function frameSize(resolution: string, ratio: string): [width: number, height: number] {
  const short = /^\d+k$/i.test(resolution) ? Number.parseInt(resolution, 10) * 540 : Number.parseInt(resolution, 10) || 720;
  const [across = 16, down = 9] = /^\d+:\d+$/.test(ratio) ? ratio.split(':').map(Number) : [];
  const even = (side: number) => Math.round(side / 2) * 2;
  return across >= down ? [even((short * across) / down), even(short)] : [even(short), even((short * down) / across)];
}

/** Makes an H.264 clip: a slow camera move over a scene, with a quiet tone. */
export async function encodeClip(path: string, clip: Clip): Promise<void> {
  const { width, height, seconds, seed } = clip;
  const at = chance(seed);
  const fine = Math.max(width, height) > 2000 ? 1 : 2;
  const still = `${path}.still.png`;
  const air = `${path}.air.png`;
  const caption = `${path}.caption.png`;
  try {
    await Promise.all([
      scenePicture(clip.scene, width * fine, height * fine, seed)
        .png({ compressionLevel: 1 })
        .toFile(still),
      clip.caption && writeFile(air, await drawAir(width, height, at)),
      clip.caption && writeFile(caption, await drawCaption(width, height, clip.caption)),
    ]);
    // The camera ends on nine tenths of the still. Most stills are larger than the clip: otherwise a slow move would tremble.
    const hold = 'loop=-1:1,settb=1/24,setpts=N';
    const go = `on/${Math.round(seconds * 24)}`;
    const [x, y] = [at(3), at(4)].map(part => part.toFixed(3));
    const camera = `zoompan=z='1+0.11*${go}':x='(iw-iw/zoom)*${x}':y='(ih-ih/zoom)*${y}':d=1:s=${width}x${height}:fps=24`;
    const fall = clip.scene.drift === 'falling' ? `mod(t*${height}/6\\,${height})-${height}` : `-mod(t*${height}/20\\,${height})`;
    const pitch = 196 * 2 ** (Math.round(at(5) * 12) / 12);
    const hum = `0.07*sin(2*PI*${pitch}*t)*(0.7+0.3*sin(PI*t))+0.04*sin(2*PI*${pitch * 1.5}*t)`;
    const tone = clip.caption ? `${hum}+${soundOf(clip.caption.prompt, seconds)}` : hum;
    const picture = clip.caption
      ? [
          `[0]format=yuv420p,${hold},${camera}[a]`,
          `[2]format=yuva420p,${hold}[air]`,
          `[a][air]overlay=x=0:y='${fall}'[b]`,
          `[b][3]overlay=x=0:y=0[c]`,
          // The line that shows the running time is at the top, because subtitles need the lower third.
          `color=white@0.75:s=${width}x${Math.max(2, Math.round(height / 180))}:r=24[line]`,
          `[c][line]overlay=x='-w+w*t/${seconds}':y=0,format=yuv420p[v]`,
        ].join(';')
      : `[0]format=yuv420p,${hold},${camera}[v]`;
    await run(ffmpeg.path, [
      ...['-y', '-v', 'error', '-nostdin'],
      ...['-i', still, '-f', 'lavfi', '-i', `aevalsrc='${tone}':s=44100`],
      ...(clip.caption ? ['-i', air, '-i', caption] : []),
      ...['-filter_complex', picture, '-map', '[v]', '-map', '1:a', '-t', String(seconds), '-r', '24'],
      ...['-c:v', 'libx264', '-preset', width * height > 2_200_000 ? 'ultrafast' : 'veryfast', '-crf', '25'],
      ...['-c:a', 'aac', '-b:a', '64k', '-ac', '2', '-map_metadata', '-1', '-movflags', '+faststart', '-f', 'mp4', path],
    ]);
  } finally {
    await Promise.all([still, air, caption].map(file => rm(file, { force: true })));
  }
}

/** Dust or snow, twice as high as the picture and the same in both halves, so that it can drift endlessly. */
async function drawAir(width: number, height: number, at: (n: number) => number): Promise<Buffer> {
  const specks = Array.from({ length: 26 }, (_, n) => {
    const [x, y] = [at(n) * width, at(n * 7 + 3) * height];
    const size = (0.0012 + at(n * 3 + 1) * 0.003) * Math.max(width, height);
    const light = 0.15 + at(n * 5 + 2) * 0.4;
    return [y, y + height].map(top => `<circle cx="${x}" cy="${top}" r="${size}" fill="#fff6e0" opacity="${light}"/>`).join('');
  });
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height * 2}">${specks.join('')}</svg>`;
  return sharp(Buffer.from(svg))
    .blur(Math.max(0.6, width / 900))
    .png({ compressionLevel: 1 })
    .toBuffer();
}

async function drawCaption(width: number, height: number, caption: { prompt: string; label: string }): Promise<Buffer> {
  const unit = Math.min(width, height) / 100;
  const room = Math.floor((width - unit * 12) / (unit * 3.1));
  const said = [...caption.prompt.replace(/\s+/g, ' ')];
  const line = said.length > room ? `${said.slice(0, room - 1).join('')}…` : said.join('');
  const text = 'font-family="Noto Sans CJK SC, PingFang SC, Microsoft YaHei, sans-serif" fill="#fff"';
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
    <defs><linearGradient id="head" x2="0" y2="1"><stop stop-opacity=".5"/><stop offset=".26" stop-opacity="0"/></linearGradient></defs>
    <rect width="100%" height="100%" fill="url(#head)"/>
    <text x="${unit * 5}" y="${unit * 7}" ${text} font-size="${unit * 3.1}" opacity=".92">${markup(line)}</text>
    <text x="${unit * 5}" y="${unit * 11}" ${text} font-size="${unit * 2.2}" opacity=".65">${markup(caption.label)}</text>
  </svg>`;
  return sharp(Buffer.from(svg)).png({ compressionLevel: 1 }).toBuffer();
}
