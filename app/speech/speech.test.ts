/*
 * Tests the validation, the WAV volume change, the macOS and Windows paths, and the lock that lets
 * one line through at a time. No test needs a real speech tool: the macOS path gets a fake `run`
 * that writes a small WAV file, and the Windows path gets Node itself as the shell. The helpers
 * `wav`, `format` and `samples` build the audio that goes in and the bytes that are expected back.
 */
import { writeFile } from 'node:fs/promises';
import { expect, it } from 'vitest';
import { applyVolume, parseVoices, registerSpeech, systemSpeech, systemSpeechMac, validateSpeech } from './index.ts';

const LINE = { action: 'synthesize', text: '你好', voice: 'Tingting', rate: 0, volume: 50 } as const;

it('refuses a speech request with invalid values', () => {
  expect(validateSpeech({ action: 'voices', text: 7 })).toEqual({ action: 'voices' });
  expect(validateSpeech({ ...LINE, more: 1 })).toEqual(LINE);
  const wrong = [
    { text: ' ' },
    { text: 'a'.repeat(2001) },
    { voice: '' },
    { rate: 1.5 },
    { rate: 11 },
    { volume: 0 },
    { action: 'sing' },
  ];
  // Each entry changes a valid request in one field, so the refusal can come only from that field.
  for (const change of wrong) expect(() => validateSpeech({ ...LINE, ...change })).toThrow('配音参数无效');
});

/** A WAV file of the given chunks; samples are 16 bits. */
function wav(...chunks: [name: string, data: Buffer][]): Buffer {
  const parts = chunks.flatMap(([name, data]) => {
    const size = Buffer.alloc(4);
    size.writeUInt32LE(data.length);
    return [Buffer.from(name), size, data, Buffer.alloc(data.length % 2)];
  });
  // The size in the header stays zero, because `applyVolume` checks the two names around it and
  // not the number.
  return Buffer.concat([Buffer.from('RIFF\0\0\0\0WAVE'), ...parts]);
}
/**
 * Only the format number at offset 0 and the sample width at offset 14 are set, as `applyVolume`
 * reads no other field of this chunk.
 */
const format = Buffer.alloc(16);
format.writeUInt16LE(1, 0);
format.writeUInt16LE(16, 14);
const samples = (...values: number[]) => Buffer.from(Int16Array.from(values).buffer);

it('changes the volume of a WAV file, and refuses a broken file', () => {
  // The first chunk has 3 bytes, so the reader must skip an unknown chunk and its padding byte to
  // find the other two.
  const file = wav(['LIST', Buffer.from('odd')], ['fmt ', format], ['data', samples(100, -101, 3, 32767)]);
  applyVolume(file, 50);
  // Half of -101, 3 and 32767 falls between two integers. `Math.round` goes upwards, which gives
  // -50, 2 and 16384.
  expect(file.subarray(-8)).toEqual(samples(50, -50, 2, 16384));
  const broken: [Buffer, string][] = [
    [Buffer.from('RIFF'), '系统配音返回了无效音频'],
    [wav(['fmt ', format], ['data', samples(1)]).subarray(0, -1), '系统配音音频不完整'],
    [wav(['data', samples(1)], ['fmt ', format]), '系统配音音频格式不受支持'],
    [wav(['fmt ', format]), '系统配音未返回音频'],
  ];
  for (const [bytes, message] of broken) expect(() => applyVolume(Buffer.from(bytes), 50)).toThrow(message);
});

it('uses only installed voices on macOS, and sends the text through standard input', async () => {
  const list = 'Tingting            zh_CN    # 你好\nBad News  en-US # The light\nnot a voice\n';
  expect(parseVoices(list).map(({ name, language }) => [name, language])).toEqual([
    ['Tingting', 'zh-CN'],
    ['Bad News', 'en-US'],
  ]);
  const calls: [string[], string][] = [];
  const run = async (args: string[], text: string) => {
    calls.push([args, text]);
    // The first run asks for the list with `-v ?`. The later run must leave a file at the path
    // after `-o`, because `systemSpeechMac` reads it from there.
    if (args[1] === '?') return list;
    await writeFile(args[args.indexOf('-o') + 1] ?? '', wav(['fmt ', format], ['data', samples(8)]));
    return '';
  };
  const reply = (await systemSpeechMac({ ...LINE, rate: -10 }, run)) as { audio: string };
  // The fake file holds the sample 8, and volume 50 turns it into 4.
  expect(Buffer.from(reply.audio, 'base64').subarray(-2)).toEqual(samples(4));
  expect(calls[1]?.[0].slice(0, 4)).toEqual(['-v', 'Tingting', '-r', '90']);
  expect(calls[1]?.[1]).toBe('你好');
  await expect(systemSpeechMac({ ...LINE, voice: 'Nobody' }, run)).rejects.toThrow('该音色未安装');
});

it.each([
  ['process.stdin.pipe(process.stdout)', LINE],
  ['', '系统配音未返回有效音频'],
  ["console.log(JSON.stringify({error:'系统没有声音'}))", '系统没有声音'],
  ["console.log(JSON.stringify({error:'at line 7'}))", '系统配音未返回有效音频'],
  ["console.log('{}'); process.exit(3)", '系统配音失败'],
  ['setInterval(() => {}, 1000)', '配音超时，原对白版本保留'],
])('reads the output of the Windows script %s', async (script, outcome) => {
  const shell = { command: process.execPath, args: ['-e', script] };
  const speaking = systemSpeech(LINE, { platform: 'win32', script: '', shell, timeoutMs: 3000 });
  if (typeof outcome === 'string') await expect(speaking).rejects.toThrow(outcome);
  else expect(await speaking).toEqual(outcome);
});

it('speaks one line at a time, and reports a system that can’t speak', async () => {
  let finish = () => {};
  let ask: (input: unknown) => unknown = () => {};
  registerSpeech({
    channels: { handle: (_channel, _refusal, answer) => void (ask = answer as never), listen: () => {}, push: () => {} },
    root: '/app',
    // Each call of `speak` replaces `finish`. The handler reaches `speak` before its first await,
    // so `finish` already belongs to the latest line when the test calls it.
    speak: () => new Promise(done => (finish = () => done({}))),
  });
  const first = ask(LINE);
  await expect(ask(LINE)).rejects.toThrow('上一句仍在生成，请稍后重试');
  finish();
  await first;
  // This succeeds only if the lock was released after the first line.
  const second = ask(LINE);
  finish();
  expect(await second).toEqual({});
  await expect(systemSpeech(LINE, { platform: 'linux', script: '' })).rejects.toThrow('当前系统不支持本地配音');
});
