/*
 * Builds manifests from one shared run and checks what they contain, how they are signed and when
 * they are refused. The run holds four jobs out of order, from two episodes, one of them unsaved.
 * Each refused case lays one change over the manifest of the whole run. The last test checks
 * dialogue lines on their own.
 */
import { expect, test } from 'vitest';
import { validateDialogue } from './dialogue-lines.ts';
import { editingSignature, makeEditingManifest, validateEditingManifest } from './editing-manifest.ts';
import type { WorkflowVideoRun } from './video-run.ts';

/**
 * A saved video has its version only in the address here, so the 4 in the expected signature must
 * be read from there.
 */
const job = (index: number, episode: string, saved = true) => ({
  id: `j${index}`,
  index,
  shot: { id: `s${index}`, episode },
  saved: saved ? { id: `a${index}`, name: `${index}.mp4`, dataUrl: `/api/library/assets/a${index}/content?version=4` } : null,
});
const jobs = [job(5, '第1集'), job(2, '第1集'), job(3, '第1集', false), job(9, '第2集')];
const run = { id: 'r', owner: 'demo', projectId: 'p', projectName: '长安', jobs } as WorkflowVideoRun;
const manifest = makeEditingManifest(run);

test('a manifest lists the saved shots of the chosen episode in order, and those that are missing', () => {
  const first = makeEditingManifest(run, '"第1集"');
  expect(first.missing).toEqual([3]);
  expect(editingSignature(first)).toBe('["demo","p","r",[[2,"a2",4],[5,"a5",4]],"\\"第1集\\""]');
  expect(editingSignature({ ...manifest, episodeScope: 'all' })).toBe(editingSignature(manifest));
});

// The checks run in a fixed order, so each change has to pass the earlier ones to reach its own
// message. With the scope "第1集", for example, clips 2 and 5 pass and clip 9 is refused.
test.each([
  [{ owner: 'other' }, '剪辑素材与当前账号或项目不一致'],
  [{ episodeId: 'e1' }, '剪辑素材不属于当前集'],
  [{ clips: [] }, '当前批次没有可转入的视频'],
  [{ missing: [0] }, '缺失镜头信息无效'],
  [{ episodeScope: '1' }, '集数范围无效，请重新选择'],
  [{ episodeScope: '"第1集"' }, '剪辑素材不属于所选集数'],
  [{ clips: [...manifest.clips].reverse() }, '剪辑素材顺序或版本无效'],
  [{ clips: manifest.clips.map(clip => ({ ...clip, assetId: 'same' })) }, '剪辑素材顺序或版本无效'],
  [{ clips: [{ index: 1, assetId: '../x', version: 1 }] }, '剪辑素材顺序或版本无效'],
])('a manifest with %j is refused', (change, message) => {
  expect(() => validateEditingManifest({ ...manifest, ...change }, 'demo', 'p', '')).toThrow(message);
});

test('problems of the dialogue are named with their lines', () => {
  const line = { text: '走吧', start: 1, end: 3, character: '甲' };
  // The interval is 2 seconds: 2.03 stays within the tolerance, 2.04 doesn't. The third line
  // overlaps only the first, because the second has another character.
  expect(
    validateDialogue([
      { ...line, audio: { duration: 2.03, text: '走吧' } },
      { ...line, character: '乙', audio: { duration: 2.04, text: '走' } },
      line,
      null,
    ]),
  ).toEqual([
    '第 2 句音频超出对白区间 0.04 秒',
    '第 2 句台词已改，请重新配音或导入对应音频',
    '第 3 句与同人物的其他对白重叠',
    '第 4 句没有台词',
    '第 4 句起止时间无效',
  ]);
  expect(validateDialogue(Array(501).fill(line))).toEqual(['每集最多 500 句对白，请分集制作']);
});
