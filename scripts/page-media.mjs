// Makes the pictures and clips that pages load by name, so that they needn't be in the repository: the mascot as a cut-out
// picture, the workbench for the download site, and the three scenes of the demonstration's sample story. The results are kept,
// so that later builds don't wait for the encoder.
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { cp, mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import ffmpeg from '@ffmpeg-installer/ffmpeg';
import sharp from 'sharp';
import { cachedFolder } from './cache.mjs';

const run = promisify(execFile);
const root = join(import.meta.dirname, '..');
const mascot = join(root, 'app/ui/static/playful-davedu.svg');
const workbench = join(root, 'docs/workbench.webp');

/** The scenes of the sample story, one for each paragraph. `tone` is the pitch of the sound, in hertz. */
const scenes = [
  { picture: 'bamboo', tone: 196 },
  { picture: 'night', tone: 220 },
  { picture: 'lantern', tone: 247 },
].map(scene => ({ ...scene, file: join(root, `cloud/media/${scene.picture}.jpg`) }));

const [width, height, seconds, rate] = [960, 540, 4, 24];

async function makeScene({ file, tone }, number, folder) {
  const still = join(folder, `scene-${number}.png`);
  await sharp(file).resize(width, height).png({ palette: true, quality: 85 }).toFile(still);
  // The camera moves over a picture of twice the size. Otherwise a slow movement would tremble.
  const wide = join(folder, `wide-${number}.png`);
  await sharp(file)
    .resize(width * 2, height * 2)
    .png({ compressionLevel: 1 })
    .toFile(wide);
  const zoom = `zoompan=z='1+0.12*on/${seconds * rate}':x='(iw-iw/zoom)/2':y='(ih-ih/zoom)*0.6':d=${seconds * rate}:s=${width}x${height}:fps=${rate}`;
  const sound = `aevalsrc='0.05*sin(2*PI*${tone}*t)+0.03*sin(3*PI*${tone}*t)':s=48000:d=${seconds}`;
  await run(ffmpeg.path, [
    ...['-y', '-v', 'error', '-nostdin', '-i', wide, '-f', 'lavfi', '-i', sound],
    ...['-vf', `${zoom},format=yuv420p`, '-t', String(seconds)],
    ...['-c:v', 'libvpx', '-b:v', '900k', '-deadline', 'good', '-cpu-used', '4'],
    ...['-c:a', 'libopus', '-b:a', '48k', '-map_metadata', '-1', join(folder, `scene-${number}.webm`)],
  ]);
  await rm(wide);
}

/** Puts the media into the page root. */
export async function pageMedia(target) {
  const hash = createHash('sha256');
  for (const file of [import.meta.filename, mascot, workbench, ...scenes.map(scene => scene.file)])
    hash.update(await readFile(file));
  const media = await cachedFolder(`page-media/${hash.digest('hex').slice(0, 16)}`, async folder => {
    const demo = join(folder, 'demo-media');
    await mkdir(demo, { recursive: true });
    await Promise.all([
      sharp(mascot, { density: 400 }).resize(640).png({ palette: true }).toFile(join(folder, 'davedu-cutout.png')),
      sharp(mascot, { density: 200 }).resize(256).png({ palette: true }).toFile(join(folder, 'davedu-reference.png')),
      sharp(workbench).webp({ quality: 85 }).toFile(join(folder, 'home-workbench.webp')),
      ...scenes.map((scene, index) => makeScene(scene, index + 1, demo)),
    ]);
  });
  await cp(media, target, { recursive: true });
}
