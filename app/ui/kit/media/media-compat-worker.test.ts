/*
 * Checks which error text the worker posts when its conversion library returns exit code 1. Each
 * case imports the worker into a stubbed global scope, hands it one job, and moves a fake clock
 * forward while the library runs, so a 600-second conversion ends at once.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { MediaCompatJob, MediaCompatReply } from './convert.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

/** Runs the worker with a conversion library that fails after `seconds`. Returns the worker's error message. */
async function convertInVain(job: Partial<MediaCompatJob>, seconds: number): Promise<string | undefined> {
  vi.useFakeTimers({ toFake: ['performance'] });
  // Without this, a second case would get the cached module, which wouldn't run again against the
  // new `scope`.
  vi.resetModules();
  let end: (error?: string) => void;
  const ended = new Promise<string | undefined>(resolve => (end = resolve));
  const scope = {
    importScripts: () => {},
    createFFmpegCore: async () => ({
      FS: { writeFile: () => {}, unlink: () => {} },
      ...{ setLogger: () => {}, setProgress: () => {}, setTimeout: () => {}, reset: () => {} },
      exec() {
        vi.advanceTimersByTime(seconds * 1000);
        return 1;
      },
    }),
    // A reply with a status counts as progress; the first one without a status settles `ended`.
    postMessage: (reply: MediaCompatReply) => reply.status || end(reply.error),
    onmessage: (_: { data: MediaCompatJob }) => {},
  };
  vi.stubGlobal('self', scope);
  vi.stubGlobal('fetch', async () => new Response());
  await import('./media-compat-worker.classic.ts');
  scope.onmessage({ data: { id: 1, kind: 'video', bytes: new ArrayBuffer(), ...job } });
  return ended;
}

test.each<[Partial<MediaCompatJob>, number, string]>([
  [{ quality: 'editing-original' }, 600, 'MP4 转换超过 11 分钟，请缩短每集时长或改用 WebM。'],
  [{ quality: 'editing-original' }, 3, '视频兼容处理失败，请重试或联系管理员。'],
  [{}, 600, '视频兼容处理失败，请重试或联系管理员。'],
])('a conversion with %j that fails after %d s reports "%s"', async (job, seconds, text) => {
  expect(await convertInVain(job, seconds)).toBe(text);
});
