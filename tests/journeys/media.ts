// Media that the browser can't play is made playable on the user's machine, by the real conversion library in a real worker.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import ffmpeg from '@ffmpeg-installer/ffmpeg';
import ffprobe from '@ffprobe-installer/ffprobe';
import type { Journey } from '../journey.ts';
import { showPage } from '../shown-page.ts';

/**
 * Splits the arguments at each single space, so no argument may contain a space, and two spaces in
 * a row would pass an empty one. The call blocks until ffmpeg ends and throws if ffmpeg reports
 * failure, so a bad recipe stops the journey here and not at a later assertion.
 */
const make = async (folder: string, name: string, args: string): Promise<Uint8Array> => {
  execFileSync(ffmpeg.path, [...args.split(' '), '-y', join(folder, name)], { stdio: 'ignore' });
  return readFile(join(folder, name));
};
/** The properties of the file's first stream, as another program reads them. */
const facts = async (folder: string, name: string, base64: string): Promise<Record<string, string>> => {
  // The file stays in the folder under this name after the call. The journey relies on that when
  // it decodes exported.mp4 a second time.
  await writeFile(join(folder, name), Buffer.from(base64, 'base64'));
  const args = ['-v', 'error', '-show_streams', '-select_streams', '0', '-of', 'json', join(folder, name)];
  return JSON.parse(execFileSync(ffprobe.path, args, { encoding: 'utf8' })).streams[0];
};

/** What the page offers this test, from the program's own modules. */
const CODE = `
  import { RozudovuMedia } from './app/ui/kit/media/media-compat.ts';
  import { convert } from './app/ui/kit/media/convert.ts';
  import { normalizeReferenceAudio } from './app/ui/video/uploads/reference-audio.ts';
  const text = blob => new Promise(resolve => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result.slice(reader.result.indexOf(',') + 1));
    reader.readAsDataURL(blob);
  });
  const load = async path => (await fetch(path)).arrayBuffer();
  const plays = async blob => {
    const video = Object.assign(document.createElement('video'), { src: URL.createObjectURL(blob), muted: true });
    await video.play();
    return [video.videoWidth, video.videoHeight];
  };
  window.test = {
    clear: RozudovuMedia.clear,
    async prepare(path) {
      const status = [];
      const blob = await RozudovuMedia.prepare(path, { onStatus: line => status.push(line) });
      return { status, size: await plays(blob), file: await text(blob) };
    },
    async poster(path) {
      const blob = await RozudovuMedia.poster(path);
      const { width, height } = await createImageBitmap(blob);
      return [blob.type, width, height];
    },
    begin(path) {
      return new Promise(started => {
        const run = RozudovuMedia.prepare(path, { onStatus: line => line.includes('请稍候') && started() });
        window.test.ending = run.then(() => 'finished', error => error.message);
      });
    },
    async original(path) {
      const status = [];
      const job = { id: 1, kind: 'video', quality: 'editing-original', frameRate: 30, seconds: 4, bytes: await load(path) };
      const blob = await convert(job, { ms: 60000, onStatus: line => status.push(line) });
      return { status, file: await text(blob) };
    },
    async sound(path) {
      return text(await normalizeReferenceAudio(new File([await load(path)], 'voice.wav')));
    },
    async broken(path, kind) {
      return convert({ id: 2, kind, bytes: await load(path) }, { ms: 60000 }).then(() => 'converted', error => error.message);
    },
  };`;

/**
 * Describes window.test for the calls from Node. Keep it in step with the string above by hand,
 * because nothing compares the two.
 */
interface Offered {
  clear(): void;
  prepare(path: string): Promise<{ status: string[]; size: number[]; file: string }>;
  poster(path: string): Promise<[type: string, width: number, height: number]>;
  /**
   * Resolves at the first status line that contains 请稍候, while the conversion is still running.
   * Without such a line it stays pending.
   */
  begin(path: string): Promise<void>;
  /**
   * Exists only after begin() has been called. A failure is turned into its message, so the
   * promise resolves either way and causes no unhandled rejection when the run is cancelled.
   */
  ending: Promise<string>;
  original(path: string): Promise<{ status: string[]; file: string }>;
  sound(path: string): Promise<string>;
  broken(path: string, kind: string): Promise<string>;
}

export default {
  title: 'A clip that the browser can not play becomes a playable one on this machine',
  async run() {
    const folder = await mkdtemp(join(tmpdir(), 'davedu-media-'));
    // Declared outside the try block so that the cleanup can reach it. It is still undefined if
    // making a clip or opening the page fails.
    let shown: Awaited<ReturnType<typeof showPage>> | undefined;
    try {
      const hevc = '-c:v libx265 -preset ultrafast -pix_fmt yuv420p -tag:v hvc1';
      const recorded = '-c:v libvpx -deadline realtime -color_range pc -colorspace bt709 -f webm -live 1';
      // The keys are the paths that the calls below hand to the page. The clips are tiny to keep
      // encoding short: 0.6 seconds at 10 frames per second is 6 frames.
      const files = {
        '/hevc.mp4': await make(folder, 'hevc.mp4', `-f lavfi -i testsrc2=s=1920x1080:r=10:d=0.6 ${hevc}`),
        '/small.mp4': await make(folder, 'small.mp4', `-f lavfi -i testsrc2=s=320x180:r=10:d=0.5 ${hevc}`),
        // Recordings have the full colour range, and no length in their header.
        '/recorded.webm': await make(
          folder,
          'recorded.webm',
          `-f lavfi -i color=white:s=640x360:r=30:d=4 -vf format=yuv420p,geq=255:128:128 ${recorded}`,
        ),
        '/grain.webm': await make(
          folder,
          'grain.webm',
          '-f lavfi -i color=gray:s=320x180:r=30:d=1 -vf noise=alls=20:allf=t,format=yuv420p -c:v libvpx -deadline realtime -b:v 4M',
        ),
        '/mono.wav': await make(folder, 'mono.wav', '-f lavfi -i sine=440:r=48000:d=1 -ac 1'),
      };
      shown = await showPage({ code: CODE, files });
      const { page } = shown;
      const { test } = {
        // The function is turned into text and run in the browser, so it can't use variables from
        // this scope, and paths must be literals inside it. Its parameter, often named page, is
        // window.test there and not the Puppeteer page.
        test: <T>(call: (offered: Offered) => T | Promise<T>) => page.evaluate(`(${call})(window.test)`) as Promise<T>,
      };

      const playable = await test(page => page.prepare('/hevc.mp4'));
      assert.deepEqual(playable.size, [1920, 1080]);
      assert(
        playable.status.some(line => /^正在兼容处理 \d+%…$/.test(line)),
        'the progress is shown',
      );
      const video = await facts(folder, 'video.mp4', playable.file);
      assert.equal(`${video['codec_name']} ${video['pix_fmt']}`, 'h264 yuv420p');

      await test(page => page.clear());
      // The poster is a quarter of the clip in each direction: 1920 / 4 = 480 and 1080 / 4 = 270.
      assert.deepEqual(await test(page => page.poster('/hevc.mp4')), ['image/jpeg', 480, 270]);

      // begin() returns in the middle of the conversion, so there is a busy worker to count and
      // then to cancel.
      await test(page => page.begin('/hevc.mp4?again'));
      assert.equal(page.workers().length, 1);
      await test(page => page.clear());
      // The cancelled run must reject with this message. If it had ended normally, the value would
      // be "finished".
      assert.equal(await test(page => page.ending), '登录状态已改变');
      // The browser removes a busy worker only after the worker has finished its step.
      for (let wait = 0; page.workers().length && wait < 1000; wait++) await new Promise(resolve => setTimeout(resolve, 100));
      // The loop gives up after 1000 waits of 100 ms, about 100 seconds, and then this assertion
      // fails.
      assert.equal(page.workers().length, 0);

      // Some phones and players refuse the lossless profile, or show wrong colours if a video has the full colour range.
      const original = await test(page => page.original('/recorded.webm'));
      const exported = await facts(folder, 'exported.mp4', original.file);
      const { pix_fmt, color_range, color_space, r_frame_rate } = exported;
      // ffprobe calls the narrow colour range "tv" and writes the frame rate as a fraction, so the
      // 30 of the job reads "30/1".
      assert.deepEqual([pix_fmt, color_range, color_space, r_frame_rate], ['yuv420p', 'tv', 'bt709', '30/1']);
      // The lossless H.264 profile is called High 4:4:4 Predictive, and the pattern looks for that
      // part of the name.
      assert.doesNotMatch(String(exported['profile']), /4:4:4/);
      const decode = ['-v', 'error', '-i', join(folder, 'exported.mp4'), '-frames:v', '1', '-f', 'rawvideo', '-'];
      // In yuv420p the brightness plane comes first, so byte 0 is the brightness of the top left
      // pixel. Full-range white, 255, becomes 16 + 219 = 235 in the narrow range. A result of 255
      // would mean that the range was relabelled without converting the samples.
      assert.equal(execFileSync(ffmpeg.path, decode)[0], 235, 'white is the white of the narrow range');
      assert(
        original.status.some(line => /^正在兼容处理 \d+%…$/.test(line)),
        'the progress of a recording is shown',
      );

      const film = await test(page => page.original('/grain.webm'));
      // Byte length is computed from the base64 text without decoding it. Noise compresses badly,
      // which makes this clip a hard case: a recording of 400 kB must stay below 1000 kB.
      const growth = Buffer.byteLength(film.file, 'base64') / files['/grain.webm'].length;
      assert(growth < 2.5, `a film with grain takes ${growth.toFixed(1)} times the room of its recording`);

      const sound = await facts(folder, 'sound.mp3', await test(page => page.sound('/mono.wav')));
      // The source is mono at 48000 Hz, so both the rate and the channel count must have been
      // changed. ffprobe writes rates as strings but channels as a number, hence the bare 2.
      const { codec_name, sample_rate, channels, bit_rate } = sound;
      assert.deepEqual([codec_name, sample_rate, channels, bit_rate], ['mp3', '44100', 2, '192000']);

      // The clip was made from a picture source alone, so it has no audio stream. If the
      // conversion wrongly succeeded, the value would be "converted".
      const silent = await test(page => page.broken('/small.mp4', 'audio'));
      assert.equal(silent, '所选文件没有可读取的音轨，请选择包含声音的音乐文件。');
      assert.equal(await test(page => page.broken('/mono.wav', 'video')), '视频兼容处理失败，请重试或联系管理员。');
    } finally {
      // The page is closed before its folder is deleted, and both happen after a failed assertion
      // too.
      await shown?.close();
      await rm(folder, { recursive: true, force: true });
    }
  },
} satisfies Journey;
