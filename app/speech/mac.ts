/*
 * Speaks a text with the macOS `say` tool and returns it as a base64 WAV file. `systemSpeechMac`
 * runs the tool once to list the installed voices, and for a synthesis a second time to write a
 * file in a temporary folder. `applyVolume` then scales the samples in memory before they are
 * encoded. The tool is passed in as `run`, so a caller can replace the real process.
 */
import { spawn } from 'node:child_process';
import { mkdtemp, readFile, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Failure } from '../rules/failure.ts';
import type { SpeechRequest } from './index.ts';

const LARGEST_LIST = 1024 * 1024;
const LARGEST_FILE = 24 * 1024 * 1024;

export interface Voice {
  id: string;
  name: string;
  language: string;
}

/** Runs the speech tool. `text` goes to its standard input. */
type RunSay = (args: string[], text: string) => Promise<string>;

const say: RunSay = (args, text) =>
  new Promise((resolve, reject) => {
    const child = spawn('/usr/bin/say', args, { stdio: ['pipe', 'pipe', 'ignore'] });
    const stop = (message: string) => {
      reject(new Failure(message));
      child.kill('SIGKILL');
    };
    // The constant is declared at the end of the module. That works because this line runs when
    // `say` is called, after the module has been evaluated.
    const timer = setTimeout(() => stop('配音超时，原对白版本保留'), SPEECH_TIMEOUT_MS);
    let output = '';
    child.stdout.setEncoding('utf8').on('data', (part: string) => {
      output += part;
      if (output.length > LARGEST_LIST) stop('系统音色列表过大');
    });
    child.stdin.on('error', () => {});
    child.once('error', error => {
      clearTimeout(timer);
      reject(error);
    });
    child.once('close', code => {
      clearTimeout(timer);
      if (code === 0) resolve(output);
      else reject(new Failure('Mac 系统配音失败，请检查系统已安装的音色'));
    });
    child.stdin.end(text);
  });

export function parseVoices(output: string): Voice[] {
  return output.split(/\r?\n/).flatMap(line => {
    // The name may contain spaces, so the language code before `#` marks its end: `Bad News  en-US
    // # The light` gives `Bad News` and `en-US`. Lines without such a code are dropped.
    const match = /^(.*\S)\s+([a-z]{2,3}[_-][A-Za-z_]+)\s+#/.exec(line);
    const name = match?.[1]?.trim();
    return name ? [{ id: name, name, language: (match?.[2] ?? '').replaceAll('_', '-') }] : [];
  });
}

/** Changes the volume of a WAV file in place, because the speech tool has no volume setting. */
export function applyVolume(wav: Buffer, volume: number): void {
  if (wav.length < 12 || wav.toString('latin1', 0, 4) !== 'RIFF' || wav.toString('latin1', 8, 12) !== 'WAVE') {
    throw new Failure('系统配音返回了无效音频');
  }
  let usable = false;
  let found = false;
  for (let at = 12; at + 8 <= wav.length; ) {
    const name = wav.toString('latin1', at, at + 4);
    const size = wav.readUInt32LE(at + 4);
    const data = at + 8;
    if (data + size > wav.length) throw new Failure('系统配音音频不完整');
    // The samples must be uncompressed PCM (format 1) with 16 bits, because the loop below reads
    // and writes them as signed 16-bit numbers.
    if (name === 'fmt ') usable = size >= 16 && wav.readUInt16LE(data) === 1 && wav.readUInt16LE(data + 14) === 16;
    if (name === 'data') {
      // `usable` is still false if `data` comes before `fmt `, so that order is refused too.
      if (!usable || size % 2) throw new Failure('系统配音音频格式不受支持');
      for (let sample = data; sample < data + size; sample += 2) {
        // At volume 50, -101 becomes -50.5 and is rounded to -50. With a volume of at most 100 the
        // result stays within 16 bits.
        wav.writeInt16LE(Math.round((wav.readInt16LE(sample) * volume) / 100), sample);
      }
      found ||= size >= 2;
    }
    // Chunks start at even offsets: after a chunk of 3 bytes, one padding byte is skipped.
    at = data + size + (size % 2);
  }
  if (!found) throw new Failure('系统配音未返回音频');
}

export async function systemSpeechMac(request: SpeechRequest, run: RunSay = say): Promise<unknown> {
  const voices = parseVoices(await run(['-v', '?'], ''));
  if (request.action === 'voices') return { voices };
  const { text, voice, rate, volume } = request;
  if (!voices.some(({ id }) => id === voice)) throw new Failure('该音色未安装，请在 Mac 系统设置中添加音色');
  const folder = await mkdtemp(join(tmpdir(), 'davedu-speech-'));
  try {
    const file = join(folder, 'speech.wav');
    // Ten steps double or halve the speed: rate -10 gives 90 words per minute, 0 gives 180 and 10
    // gives 360.
    const wordsPerMinute = Math.round(180 * 2 ** (rate / 10));
    await run(['-v', voice, '-r', String(wordsPerMinute), '-o', file, '--file-format=WAVE', '--data-format=LEI16@22050'], text);
    // Check the size on disk first, so that a huge file is never loaded into memory.
    if ((await stat(file)).size > LARGEST_FILE) throw new Failure('配音音频过大，请缩短单句');
    const wav = await readFile(file);
    applyVolume(wav, volume);
    return { audio: wav.toString('base64'), mimeType: 'audio/wav' };
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/**
 * The limit for one run of the tool. A synthesis on macOS has two runs, and each gets its own
 * timer.
 */
export const SPEECH_TIMEOUT_MS = 90_000;
