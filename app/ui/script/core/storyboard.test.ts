/*
 * Follows a script through the studio's rules: it is cut into pieces, a model's shots are compared
 * with their piece, an incomplete or interrupted answer is divided into an answered job and an
 * open rest, and sub-shots are joined into video segments. The expected lengths count UTF-16
 * units, so an emoji counts as two. Only the repair test saves anything, through a callback that
 * it supplies itself.
 */
import { describe, expect, it, vi } from 'vitest';
import { validateAiShots } from './ai-shots.ts';
import { makeStudioBatch, recoverStudioStreamJob, splitStudioPartialJob } from './batches.ts';
import { promptScriptChunks, scriptChunks, scriptCutPoints, storyboardBatchContext } from './chunks.ts';
import { studioEpisodeSceneContexts } from './scene-context.ts';
import { needsSegmentRepair, saveSegmentRepair, segmentRepairPlan } from './segment-repair.ts';
import { joinExplicitSegments, SEGMENT_INCOMPLETE, validateSegmentPrompt } from './segments.ts';
import { studioSettings } from './settings.ts';
import { streamShotRecovery, validateStreamShotRecovery } from './stream-shots.ts';
import { draftOf, episodeOf, shotsOf, splitRequestOf } from './test-drafts.ts';
import type { StudioShot } from './types.ts';

const sentences = (length: number) => '一二三四五六七八九。'.repeat(length / 10);

describe('pieces', () => {
  // Closing marks and spaces stay with their sentence, and a full stop inside a quotation ends
  // nothing before the quotation closes. The last case leaves its quotation open, so there is no
  // earlier cut, not even at the heading.
  it.each([
    ['甲！？ 乙。，丙。', ['甲！？ ', '乙。，丙。']],
    ['他说：“走……。”她（笑。）了', ['他说：“走……。”', '她（笑。）了']],
    ['"甲。"“乙”丙\n第3场 夜', ['"甲。"', '“乙”丙\n', '第3场 夜']],
    ['“甲。\n第3场。乙', ['“甲。\n第3场。乙']],
  ])('may end only after whole sentences: %j', (text, expected) => {
    const ends = scriptCutPoints(text).map(point => point.end);
    expect(ends.map((end, index) => text.slice(ends[index - 1] ?? 0, end))).toEqual(expected);
  });

  // In the second case the heading follows 1000 characters and a line break, hence 1001. In the
  // third it would come at 501, which is too early, so the last sentence end within 1800 is used:
  // 501 + 3 + 1290 = 1794. A single sentence may exceed the target, as 2005 shows.
  it.each([
    [sentences(5000), [1800, 1800, 1400]],
    [`${sentences(1000)}\n第3场${sentences(1500)}`, [1001, 1503]],
    [`${sentences(500)}\n第3场${sentences(1500)}`, [1794, 210]],
    [`\n第1场${'长'.repeat(2000)}。完。`, [2005, 2]],
    [`“${'长'.repeat(11999)}`, [12000]],
  ])('are about 1800 characters long and preferably end at a scene heading (%#)', (text, lengths) => {
    expect(promptScriptChunks(text).map(piece => piece.length)).toEqual(lengths);
  });

  it('are refused if a quotation would have to be cut', () => {
    expect(() => promptScriptChunks(`“${'长'.repeat(12000)}`)).toThrow('不会强行截断对白');
    expect(() => promptScriptChunks(sentences(200010))).toThrow('20 万字');
    // The limit is 4, yet the line break stays with its line as a fifth character. The second line
    // is cut after 3, because a cut at 4 would separate the two halves of the emoji.
    expect(scriptChunks('甲乙丙丁\n戊己庚😀', 4)).toEqual(['甲乙丙丁\n', '戊己庚', '😀']);
  });

  it('are sent with whole sentences from the pieces around them', () => {
    // The last 900 of the first job's 1001 characters are whole sentences and are used. The third
    // job is one sentence of 902 characters, so nothing of it is offered as following text.
    const jobs = [{ text: `开${sentences(1000)}` }, { text: '中' }, { text: `${'长'.repeat(901)}。` }];
    expect(storyboardBatchContext(jobs, 1)).toBe(`前文（仅供衔接，不生成镜头）：\n${sentences(900)}`);
    expect(storyboardBatchContext(jobs, 0)).toBe('后文（仅供衔接，不生成镜头）：\n中');
  });
});

describe('a model’s shots', () => {
  const piece = '甲来了。\n\n乙走了。丙笑了。';
  const check = (shots: unknown) => () => validateAiShots({ promptPolicyVersion: 1, shots }, piece);

  it.each([
    [shotsOf('甲来了。', '乙走。', '丙笑了。'), '改写了原文'],
    [shotsOf('甲来了。', '丙笑了。'), '改写了原文'],
    [shotsOf('甲来了。', '甲来了。'), '改写了原文'],
    [[{ text: piece, prompt: ' ' }], '完整镜头设计'],
    [[{ text: piece, prompt: '景', fields: { style: '' } }], '分镜字段无效'],
    [[null], '正文缺失'],
    [shotsOf(...Array(101).fill('甲')), '有效分镜列表'],
  ])('are refused if they change the text or are invalid (%#)', (shots, message) => expect(check(shots)).toThrow(message));

  it('that stop early are kept as one answered job, and the rest becomes a new job', () => {
    const episode = episodeOf(piece);
    const batch = makeStudioBatch('shots', episode, draftOf(episode));
    const request = splitRequestOf(piece);
    // The shot covers 4 of 14 characters, so the new job starts at offset 4 and keeps the two line
    // breaks.
    const details = { type: 'split_coverage_incomplete', coveredCharacters: 4, totalCharacters: 14, shots: shotsOf('甲来了。') };
    expect(check(shotsOf('甲来了。'))).toThrow(expect.objectContaining({ details }));
    const [prefix, rest] = splitStudioPartialJob(batch, { text: piece, request }, details);
    expect(prefix).toEqual({
      text: '甲来了。',
      failedRequest: request,
      result: expect.objectContaining({ promptPolicyVersion: 1 }),
    });
    expect(rest).toEqual({ text: '\n\n乙走了。丙笑了。', failedRequest: request, continuationOf: request.requestId });
    expect(() => splitStudioPartialJob(batch, { text: piece, request }, { ...details, coveredCharacters: 14 })).toThrow(
      '来源校验失败',
    );
    // This shot ends between the two halves of the emoji. It does match the first 2 of the 3
    // units, so a comparison of the text alone would accept it.
    const half = { ...details, coveredCharacters: 2, totalCharacters: 3, shots: shotsOf('甲\ud83d') };
    expect(() => splitStudioPartialJob(batch, { text: '甲😀', request: splitRequestOf('甲😀') }, half)).toThrow('边界无效');
  });

  it('from an interrupted output count only if they are complete', () => {
    const episode = episodeOf(piece);
    const batch = makeStudioBatch('shots', episode, draftOf(episode));
    const shots = shotsOf('甲来了。', '乙走了。', '丙笑了。').map(shot => ({ ...shot, prompt: '他说"}]' }));
    const output = `\`\`\`json\n${JSON.stringify({ shots })}`;
    const jobs = (content: string) => {
      const streamRecovery = streamShotRecovery(content, piece, 'transport_error') ?? undefined;
      return recoverStudioStreamJob(batch, { text: piece, failedRequest: splitRequestOf(piece), streamRecovery });
    };
    // Without its last 5 characters the output breaks off inside the third prompt, so two shots
    // are kept and the rest becomes an open job. Without the last 2, only the list and the outer
    // object are unclosed, and all three shots count.
    expect(jobs(output.slice(0, -5)).map(job => [job.result?.shots?.length, job.streamRecovery])).toEqual([
      [2, undefined],
      [undefined, undefined],
    ]);
    expect(jobs(output.slice(0, -2))).toHaveLength(1);
    expect(streamShotRecovery(output.replace('"乙走了。"', '乙'), piece, 'transport_error')).toBeNull();
    // The total of 16 is right and the shots cover 14, but only two spaces remain, which is no
    // text for another job.
    const padded = { ...streamShotRecovery(output, piece, 'missing_finish'), totalCharacters: 16 };
    expect(() => validateStreamShotRecovery(padded, `${piece}  `)).toThrow('剩余原文无效');
  });

  it('from older answers are joined until a sentence ends', () => {
    // Without a policy version, fragments are joined. The next title has number 3 because the
    // joined shot used up positions 1 and 2.
    expect(validateAiShots({ shots: [{ text: '甲来' }, { text: '了。' }, { text: '乙走了。丙笑了。' }] }, piece)).toEqual([
      { title: '分镜 1', text: '甲来了。' },
      { title: '分镜 3', text: '乙走了。丙笑了。' },
    ]);
  });

  // A heading inside a quotation doesn't count, and a shot that starts before a new heading gets
  // both scenes. The last shot gets none: its text occurs twice and doesn't directly follow the
  // shot before it.
  it('get their scene from the script’s own headings', () => {
    const texts = ['内景 客厅 夜\r\n甲。', '“\n场景：山顶\n”', '乙。\n**【地点】后院**\n丙。', '渡口 黄昏 外景\n丁。', '戊。'];
    const shots = texts.map((text, index) => ({ id: String(index), text }));
    const contexts = studioEpisodeSceneContexts({ script: `${texts.slice(0, 4).join('\n')}跳过戊。戊。`, shots });
    expect([...contexts.values()]).toEqual([
      ['内景 客厅 夜'],
      ['内景 客厅 夜'],
      ['内景 客厅 夜', '**【地点】后院**'],
      ['渡口 黄昏 外景'],
      [],
    ]);
  });
});

describe('video segments', () => {
  const header = '## 片段1（时长：15秒）';
  const subShots = (): StudioShot[] =>
    [`${header}\nS1，0-5秒`, 'S2，5-10秒', 'S3，10-15秒'].map((prompt, index) => ({
      id: `s${index + 1}`,
      title: `片段01 · S${index + 1}`,
      text: '甲乙丙'.charAt(index),
      prompt,
    }));

  it.each([
    [`${header}\n- **S1，0s-7.5s**\nS2：7.5至15秒`, ''],
    [header, ''],
    [`${header}\n从上一片段结束的状态开始\nS1，0.5-15秒`, ''],
    [`${header}\nS1，0.5-15秒`, '没有从起点开始'],
    [`${header}\nS1，0-5秒\nS2，5.5-15秒`, '缺失、重叠或越界'],
    [`${header}\nS1，0-12秒`, '标注 15 秒，镜头内容只覆盖到 12 秒'],
    [`${header}\n${header}`, '多个视频片段'],
  ])('are accepted only if their timeline is complete: %j', (prompt, reason) => {
    if (reason) expect(() => validateSegmentPrompt(prompt)).toThrow(reason);
    else validateSegmentPrompt(prompt);
  });

  // Each change goes to the second sub-shot alone. Even an empty `assetIds` list counts as the
  // user's choice, because assets are matched by name only when the list is absent.
  it.each<[Partial<StudioShot>, string]>([
    [{ title: '片段1 S3' }, '的子镜头不连续'],
    [{ prompt: '没有时码' }, '缺少可核对的逐镜时码'],
    [{ fields: {} }, '包含独立字段'],
    [{ assetIds: [] }, '混用了手选和自动资产'],
  ])('are not joined with %j', (change, reason) => {
    const shots = subShots().map((shot, index) => (index === 1 ? { ...shot, ...change } : shot));
    expect(() => joinExplicitSegments(shots, '甲\n乙丙')).toThrow(
      expect.objectContaining({ code: SEGMENT_INCOMPLETE, message: expect.stringContaining(reason) }),
    );
  });

  it('are repaired together with the selection of shots for extraction, and stay as they were if the save fails', async () => {
    const episode = episodeOf('甲\n乙丙', { shots: subShots() });
    const draft = draftOf(episode);
    episode.shotBatch = { ...makeStudioBatch('shots', episode, draft), complete: true };
    const scene = {
      scope: 'all',
      extractionSource: 'shots',
      extractionShotIds: { [episode.id]: ['s2', 's3', 'other'] },
    } as const;
    draft.studio = { ...studioSettings(draft), extractionOptions: { scene: JSON.parse(JSON.stringify(scene)) } };
    const before = JSON.stringify(draft);
    const plan = segmentRepairPlan(episode)!;

    await expect(saveSegmentRepair(draft, episode, plan, vi.fn().mockRejectedValue(new Error('full')))).rejects.toThrow('full');
    expect(JSON.stringify(draft)).toBe(before);

    await saveSegmentRepair(draft, episode, plan, async () => {});
    // The joined text regains the line break that lies between the sub-shots in the script, and
    // the segment keeps the id of its first sub-shot.
    expect(episode.shots).toEqual([
      { id: 's1', title: '片段1', text: '甲\n乙丙', prompt: `${header}\nS1，0-5秒\n\nS2，5-10秒\n\nS3，10-15秒` },
    ]);
    // Both s2 and s3 become s1, which is listed once. An id from outside the segment is kept.
    expect(draft.studio.extractionOptions?.scene?.extractionShotIds).toEqual({ [episode.id]: ['s1', 'other'] });
    expect(needsSegmentRepair(episode)).toBe(false);
    await expect(saveSegmentRepair(draft, episode, plan, async () => {})).rejects.toThrow('分镜已变化');
  });
});
