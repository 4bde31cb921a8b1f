/*
 * Runs the real analysis of clips against a fake `fetch` and checks which requests go out. Frames
 * and sound are faked so that they carry the clip's name and window start, from which each request
 * gets its name. The tests analyse the same clip objects several times, since the results kept in
 * them decide what is sent next. They cover failures, cancelling, changed settings, another
 * interface and a new order of clips.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { abort, createJob } from '../../kit/media/clips/job.ts';
import { normalizeSettings } from '../plan/settings.ts';
import { answeredWindows, type EditClip, hasCurrentVision, newClip } from './clip.ts';
import { analyzeClips } from './windows.ts';

// Vitest moves these mocks above the imports, so `windows.ts` already receives the fakes.
vi.mock('../../kit/media/clips/clip.ts', () => ({
  analyzeFrames: async (file: File, start: number) => [{ time: 0, dataUrl: `${file.name}@${start}` }],
}));
// The window at 60 seconds is silent, which concerns just clips longer than a minute.
vi.mock('../../kit/media/clips/speech.ts', () => ({
  extractFileAudioWindow: async (file: File, start: number) => ({
    blob: new Blob([`${file.name}@${start}`]),
    silent: start === 60,
  }),
}));
afterEach(() => vi.unstubAllGlobals());

/**
 * Durations are in seconds. The clips are called A, B and C, so a project here has at most three.
 */
const project = (...durations: number[]) =>
  durations.map((duration, at) => newClip(`id${at}`, new File([], 'ABC'.charAt(at)), { duration, width: 2, height: 2 }));

/** Analyses once. A request is named by its kind, clip and window start, such as "vision B@30". */
async function analyse(clips: EditClip[], raw: object, { failing = '', cancelling = '' } = {}) {
  // A new job for each run, so that a cancelled run doesn't stop the next one.
  const job = createJob('analysis');
  const sent = new Map<string, Record<string, unknown>>();
  vi.stubGlobal('fetch', async (_: string, { body }: { body: FormData | string }) => {
    const fields = typeof body === 'string' ? JSON.parse(body) : Object.fromEntries(body);
    // Speech arrives as form data with a file, vision as JSON with frames.
    const name = fields.file ? `speech ${await fields.file.text()}` : `vision ${fields.frames[0].dataUrl}`;
    // Recorded before the failure or cancellation, so `names` includes the request that was hit.
    sent.set(name, fields);
    if (name === cancelling) abort(job);
    if (name === failing) return Response.json({ ok: false, error: '上游失败' }, { status: 502 });
    return Response.json({
      segments: [{ start: 1, end: 2, text: name }],
      analysis: { scenes: [{ start: 0, end: 5, sceneKey: name }] },
    });
  });
  const run = { clips, settings: normalizeSettings(raw), job };
  const failures = await analyzeClips(
    { ...run, markAnalysisTask: async (...[, , , work]) => void (await work()) },
    { speech: true, vision: true },
  ).catch((error: Error) => error.name);
  // `failures` is the list of failed windows, or the error's name if the run threw. The names are
  // sorted, so expected lists put speech before vision.
  return { sent, names: [...sent.keys()].sort(), failures };
}

// With the default settings clip C builds on B, so completing B@30 renews C@0 as well. Without
// flash it doesn't. In story mode a missing transcript of B renews all pictures of B and then
// those of C.
test.each([
  [{}, 'vision B@30', ['vision B@30', 'vision C@0']],
  [{ flash: false }, 'vision B@30', ['vision B@30']],
  [{}, 'speech B@0', ['speech B@0']],
  [{ episodeMode: 'scene' }, 'speech B@0', ['speech B@0', 'vision B@0', 'vision B@30', 'vision C@0']],
])(
  'with the settings %j, the next analysis after a failed request (%s) sends only that request and those that depend on it',
  async (settings, failing, renewed) => {
    const clips = project(10, 40, 10);
    const first = await analyse(clips, settings, { failing });
    expect(first.failures).toContainEqual({ clip: clips[1], text: expect.stringMatching(/^B (字幕|画面)：上游失败$/) });
    // The failure in B didn't keep C from being analysed.
    expect(first.names).toContain('vision C@0');
    // While the request keeps failing, nothing else is sent again.
    expect((await analyse(clips, settings, { failing })).names).toEqual([failing]);
    const last = await analyse(clips, settings);
    expect(last.names).toEqual(renewed);
    // The retry carries the same id as the first attempt.
    expect(last.sent.get(failing)?.requestId).toBe(first.sent.get(failing)?.requestId);
    expect(clips.every(clip => hasCurrentVision(clips, clip, normalizeSettings(settings)))).toBe(true);
    expect((await analyse(clips, settings)).names).toEqual([]);
  },
);

test('an analysis for black flashes is used without them, even if it was not finished or the clips are moved', async () => {
  const clips = project(10, 40, 10);
  await analyse(clips, { flash: true }, { failing: 'vision B@30' });
  expect((await analyse(clips, { flash: false })).names).toEqual(['vision B@30']);
  // The order is now C, B, A. Without flash no clip depends on its neighbour, so nothing is sent.
  clips.reverse();
  expect((await analyse(clips, { flash: false })).names).toEqual([]);
  // With flash the order matters again, and B now follows C.
  expect((await analyse(clips, { flash: true })).names).toContain('vision B@30');
  expect((await analyse(clips, { flash: false })).names).toEqual([]);
});

test.each(['vision B@30', 'speech B@0'])('another interface gets only the failed request, %s, under a new id', async failing => {
  const clips = project(10, 40);
  const first = await analyse(clips, { flash: false }, { failing });
  // The same step that saveConfig takes after a change of interface: finished windows stay, and
  // the unanswered request goes together with its id.
  for (const clip of clips) Object.assign(clip, answeredWindows(clip));
  const { names, sent } = await analyse(clips, { flash: false });
  expect(names).toEqual([failing]);
  expect(sent.get(failing)?.requestId).not.toBe(first.sent.get(failing)?.requestId);
});

test('pictures are sent with the dialogue, the frame and the scene before them, and silence is not sent', async () => {
  // 65 seconds give windows at 0, 30 and 60, the last one 5 seconds long and silent.
  const clips = project(65, 10);
  const { sent, names } = await analyse(clips, { episodeMode: 'scene' });
  expect(names).not.toContain('speech A@60');
  expect(sent.get('vision A@30')).toMatchObject({ dialogue: [{ start: 1, end: 2, text: 'speech A@30' }], previousFrame: 'A@0' });
  // The frame and scene also carry over from the last window of A to the first of B.
  expect(sent.get('vision B@0')).toMatchObject({
    previousScene: { sceneKey: 'vision A@60' },
    previousFrame: 'A@60',
    duration: 10,
  });
  // Each reply has its cue at second 1 of the window. In the clip this becomes 1 and 30 + 1 = 31,
  // and the silent window adds none.
  expect(clips[0]?.subtitles.map(cue => cue.start)).toEqual([1, 31]);
  expect(clips[0]?.analysis?.scenes.map(scene => scene.start)).toEqual([0, 30, 60]);
});

test('a cancelled analysis continues where it stopped, and reordered clips only need their pictures analysed again', async () => {
  const clips = project(10, 10, 10);
  const story = { episodeMode: 'scene' };
  expect((await analyse(clips, story, { cancelling: 'vision B@0' })).failures).toBe('AbortError');
  // The transcript of B had arrived before the cancellation and isn't requested again, but its
  // pictures are.
  expect((await analyse(clips, story)).names).toEqual(['speech C@0', 'vision B@0', 'vision C@0']);
  // A stays first and keeps its pictures. C now follows A, and B follows C, so both are sent
  // again, while the transcripts remain valid.
  expect((await analyse([clips[0]!, clips[2]!, clips[1]!], story)).names).toEqual(['vision B@0', 'vision C@0']);
});
