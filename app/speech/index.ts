/*
 * Turns a speech request from a page into audio, with the voices of the operating system.
 * `registerSpeech` lets one request through at a time and hands it to `systemSpeech`, which
 * validates it and then chooses by platform: macOS goes to `systemSpeechMac`, Windows to a child
 * process that runs a script, and other systems are refused. The child gets the request as JSON,
 * and its output is collected until it closes. `answerOf` then decides whether that output is a
 * result or a failure.
 */
import { spawn } from 'node:child_process';
import { join, sep } from 'node:path';
import { Failure } from '../rules/failure.ts';
import type { Channels } from '../shell/types.ts';
import { systemSpeechMac, SPEECH_TIMEOUT_MS } from './mac.ts';

export type SpeechRequest =
  { action: 'voices' } | { action: 'synthesize'; text: string; voice: string; rate: number; volume: number };

/**
 * Compared with the length of a decoded string, so the unit is UTF-16 code units, not bytes.
 */
const LARGEST_ANSWER = 32 * 1024 * 1024;

const whole = (value: unknown, least: number, most: number): value is number =>
  Number.isInteger(value) && Number(value) >= least && Number(value) <= most;

/**
 * Builds a new object from the checked fields, so extra fields don't travel on to the speech tool.
 * Null and undefined are read as an empty object and end in the same Failure as a wrong value.
 */
export function validateSpeech(value: unknown): SpeechRequest {
  const { action, text, voice, rate, volume } = (value ?? {}) as Record<string, unknown>;
  if (action === 'voices') return { action };
  const fits =
    action === 'synthesize' &&
    typeof text === 'string' &&
    text.trim() !== '' &&
    text.length <= 2000 &&
    typeof voice === 'string' &&
    voice !== '' &&
    voice.length <= 200 &&
    whole(rate, -10, 10) &&
    whole(volume, 1, 100);
  if (!fits) throw new Failure('配音参数无效：单句最多 2000 字，语速 -10 至 10，音量 1 至 100');
  return { action, text, voice, rate, volume };
}

/**
 * PowerShell needs the script as a real file. If the program's files were packed as `app.asar`, the script would be in the folder
 * `app.asar.unpacked` beside it. Releases aren't packed in this way.
 */
export const speechScriptPath = (root: string): string =>
  join(
    root.replace(`${sep}app.asar${sep}`, `${sep}app.asar.unpacked${sep}`).replace(/app\.asar$/, 'app.asar.unpacked'),
    'speech.ps1',
  );

interface SpeechOptions {
  platform?: NodeJS.Platform;
  script: string;
  /** The program that runs the script; tests put their own here. */
  shell?: { command: string; args: string[] };
  timeoutMs?: number;
}

const windowsShell = (script: string) => ({
  command: `${process.env['SystemRoot'] || 'C:\\Windows'}\\System32\\WindowsPowerShell\\v1.0\\powershell.exe`,
  args: ['-NoLogo', '-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-File', script],
});

export async function systemSpeech(input: unknown, options: SpeechOptions): Promise<unknown> {
  const request = validateSpeech(input);
  const { platform = process.platform, script, shell = windowsShell(script), timeoutMs = SPEECH_TIMEOUT_MS } = options;
  if (platform === 'darwin') return systemSpeechMac(request);
  if (platform !== 'win32') throw new Failure('当前系统不支持本地配音，请导入对白音频');

  return new Promise((resolve, reject) => {
    const child = spawn(shell.command, shell.args, { windowsHide: true, stdio: ['pipe', 'pipe', 'pipe'] });
    // The first rejection wins. The `close` event that follows the kill also settles the promise,
    // but by then that has no effect, so the user sees this message.
    const stop = (message: string) => {
      reject(new Failure(message));
      child.kill();
    };
    const timer = setTimeout(() => stop('配音超时，原对白版本保留'), timeoutMs);
    let output = '';
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text;
      if (output.length > LARGEST_ANSWER) stop('配音音频过大，请缩短单句');
    });
    // Nobody reads the error stream, but it must be drained: a full pipe would block the child.
    child.stderr.resume();
    // A child that exits before it reads its input causes a write error. Without a listener that
    // error would be thrown in this process; `close` reports the failure instead.
    child.stdin.on('error', () => {});
    child.once('error', () => {
      clearTimeout(timer);
      reject(new Failure('系统配音组件无法启动'));
    });
    // `close` comes after the output streams have ended, so `output` is complete. `exit` can come
    // earlier.
    child.once('close', code => {
      clearTimeout(timer);
      try {
        resolve(answerOf(output, code));
      } catch (error) {
        reject(error);
      }
    });
    // Send the text through standard input, because other programs can read a command line.
    child.stdin.end(JSON.stringify(request));
  });
}

/** Only texts that begin with "系统" were written for users. */
function answerOf(output: string, code: number | null): unknown {
  let message = '';
  try {
    const answer = JSON.parse(output.trim()) as { error?: unknown };
    // Both conditions must hold: `{}` with exit code 3 is a failure with the general message.
    if (code === 0 && answer.error === undefined) return answer;
    message = String(answer.error || '系统配音失败');
  } catch {
    // The output isn't an answer.
  }
  throw new Failure(message.startsWith('系统') ? message : '系统配音未返回有效音频');
}

export function registerSpeech({
  channels,
  root,
  speak = systemSpeech,
}: {
  channels: Channels;
  root: string;
  speak?: typeof systemSpeech;
}): void {
  let speaking = false;
  channels.handle('desktop:speech', '不允许的调用', async (input: unknown) => {
    if (speaking) throw new Failure('上一句仍在生成，请稍后重试');
    // Set before the first await, so a second call that arrives meanwhile already sees it.
    speaking = true;
    try {
      return await speak(input, { script: speechScriptPath(root) });
    } finally {
      speaking = false;
    }
  });
}

export { applyVolume, parseVoices, systemSpeechMac } from './mac.ts';
