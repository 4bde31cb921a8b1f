/*
 * Runs the picture operations against a simulated studio, from generating and uploading to
 * approving, restoring and saving. A test builds its assets, passes them to `studio`, and calls
 * the operations with the `run` object that it gets back. Jobs on the fake image page stay pending
 * until the test calls `end`, so the test decides when they finish, fail or expire. Assertions
 * then read the assets, the `jobs` array and the messages to the host, which the operations change
 * as they go. Confirmations are answered with yes unless a test overrides one answer.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { sha256 } from '../../../../rules/bytes.ts';
import type { DaveduImageComposer, StudioImageEntry, StudioImageResult } from '../../../kit/contracts/image.ts';
import type { LibraryAsset } from '../../../kit/contracts/projects.ts';
import { siteConfirm } from '../../../kit/site-dialogs.tsx';
import type { StudioAsset } from '../../core/types.ts';
import { asset, draftWith, item, stubLibrary, testHost, versionOf } from '../test-studio.tsx';
import { approveImage, deleteImage, restorePrevious, uploadImage } from './changes.ts';
import { characterImageApproved, imageIdentity } from './character-reference.ts';
import { generate, retryFailed } from './generation.ts';
import { imageState, jobCounts } from './progress.ts';
import { studioImagePrompt } from './prompts.ts';
import { saveAll } from './saving.ts';

vi.mock('../../../kit/site-dialogs.tsx', () => ({ siteConfirm: vi.fn() }));
// The simulated IndexedDB can't store jsdom's `File` objects, so keep them in a map instead.
vi.mock('./staged.ts', async original => {
  // The map is created once for this test file and isn't emptied between tests.
  const files = new Map<string, File>();
  return {
    ...(await original<object>()),
    readStaged: async (key: string) => files.get(key),
    writeStaged: async (key: string, file: File) => void files.set(key, file),
  };
});

/**
 * The name and type are fixed, so two test pictures differ by their content alone.
 */
const png = (content: string) => new File([content], 'a.png', { type: 'image/png' });

beforeEach(() => {
  // The reset comes first because it also drops the default answer. It clears the call count and
  // any unused one-time answers, so the counts below start at zero.
  vi.mocked(siteConfirm).mockReset().mockResolvedValue(true);
  // jsdom has no image decoder. This one accepts any content, so the text `face` can pass as a
  // PNG.
  vi.stubGlobal('createImageBitmap', async () => ({ close() {} }));
});

/** Simulates an image page that keeps one job for each key, like the real one. */
function studio(cast: StudioAsset[], items: LibraryAsset[] = []) {
  const draft = draftWith(cast);
  const host = testHost(draft);
  const library = stubLibrary(items);
  // The jobs in the order of their creation. Tests also edit this array to imitate changes on the
  // image page.
  const jobs: StudioImageResult[] = [];
  // Tests may change these values. `studioOptions` and `add` copy them when called, so existing
  // jobs keep the old ones.
  const options = { ratio: '9:16', resolution: '1k', steps: 6, size: '576x1024' };
  const add = (key: string) =>
    jobs.push({ ...options, id: `job${jobs.length}`, key, pending: true } as unknown as StudioImageResult);
  // A later job replaces an earlier one with the same key, so a lookup gives the newest attempt.
  // The map is rebuilt on each call because jobs change in place.
  const results = () => new Map(jobs.map(job => [job.key, job]));
  const page = {
    studioOptions: () => ({ ...options }),
    studioReferenceSupported: () => true,
    studioPrice: () => 0.1,
    uploadStudioReference: vi.fn(async () => ({ url: '/uploaded', name: 'a' })),
    generateStudioAssets: vi.fn(async ({ entries }: { entries: StudioImageEntry[] }) => {
      // A known key adds nothing, even if its job has failed. A second job under the same key can
      // come only from the retry call below.
      for (const { key } of entries) if (!results().has(key)) add(key);
    }),
    retryStudioImages: vi.fn(async ({ ids }: { ids: string[] }) => {
      // `filter` makes a new array first, so the jobs added in this loop aren't visited by it.
      for (const job of jobs.filter(({ id }) => ids.includes(id))) add(job.key);
      return { retried: ids.length, failed: [] };
    }),
    saveStudioImages: vi.fn(async (_document: string, [key = '']: string[]) => {
      // Only the first key is used. A key without a job makes `Object.assign` throw, because its
      // target is undefined.
      Object.assign(results().get(key)!, { saved: true, assetId: key, name: '图' });
    }),
  };
  const stopping = new AbortController();
  const run = {
    host,
    scope: { owner: 'demo', projectId: 'inn', documentId: 'draft' },
    // Does nothing, so no test here covers a change of account, project or draft during an
    // operation.
    guard() {},
    tell() {},
    frame: { composer: async () => page as unknown as DaveduImageComposer, results },
    feedback: { prepare() {}, note() {}, finish() {}, fail() {} },
    stop: stopping.signal,
    missing: new Set<string>(),
    // The library id `binned` stands for a deleted picture. Other ids count as present.
    lossOf: ({ libraryId }: StudioAsset) => (libraryId === 'binned' ? ('deleted' as const) : undefined),
    showSave: vi.fn(),
  };
  // Gives the same outcome to every pending job and leaves settled ones alone. Without an argument
  // the jobs succeed with a picture; passing `{ error }` replaces that default, so they end
  // without one.
  const end = (outcome: Partial<StudioImageResult> = { dataUrl: '/made' }) => {
    for (const job of jobs) if (job.pending) Object.assign(job, { pending: false }, outcome);
  };
  return { draft, host, library, jobs, options, page, run, end, stopping };
}

describe('a run', () => {
  it('makes one job for an unchanged asset, and a new one only after a deletion or on request', async () => {
    const one = asset('林雪');
    const { run, jobs, end } = studio([one]);
    await generate(run, [one]);
    // `true` asks for a new picture. It has no effect here because the first job is still pending.
    await generate(run, [one], true);
    end();
    await generate(run, [one]);
    // Three calls gave one job and one confirmation: a call that has nothing to make doesn't ask
    // the user either.
    expect([jobs.length, vi.mocked(siteConfirm).mock.calls.length]).toEqual([1, 1]);

    await generate(run, [one], true);
    end();
    await restorePrevious(run, one);
    // Restoring swaps the two pictures. The older key, from the first job, is current again, and
    // the newer key becomes the previous one.
    expect([one.imageKey, one.previousImage?.imageKey]).toEqual(jobs.map(job => job.key));
    await deleteImage(run, one);
    await generate(run, [one]);
    expect(jobs).toHaveLength(3);
  });

  it('submits a job only after its key is saved in the draft, and keeps that key after a failed submission', async () => {
    const one = asset('林雪');
    const { run, draft, host, page, jobs } = studio([one]);
    // Kept as text because the operations change the draft in place.
    const before = JSON.stringify(draft);
    vi.mocked(siteConfirm).mockResolvedValueOnce(false);
    await generate(run, [one]);
    // The key is saved before the job is submitted, so a failed save must leave no job behind and
    // must undo the change to the draft.
    host.save.mockRejectedValueOnce(new Error('磁盘已满'));
    await expect(generate(run, [one])).rejects.toThrow('磁盘已满');
    expect([JSON.stringify(draft), jobs]).toEqual([before, []]);

    // This failure comes after the save. The key has to survive it, or the next attempt could make
    // a second paid job for the same request.
    page.generateStudioAssets.mockRejectedValueOnce(new Error('请稍后'));
    await expect(generate(run, [one])).rejects.toThrow('请稍后');
    const saved = one.imageKey;
    await generate(run, [one]);
    expect(jobs.map(job => job.key)).toEqual([saved]);
  });

  it('makes the new picture although its first submission was refused or its job has failed', async () => {
    const base = asset('林雪');
    const red = versionOf(base, '红衣');
    const { run, page, jobs, end } = studio([base, red]);
    await generate(run, [base]);
    end();
    page.generateStudioAssets.mockRejectedValueOnce(new Error('请稍后'));
    await expect(generate(run, [base], true)).rejects.toThrow('请稍后');
    // No explicit request this time: the replacement is still owed, so a normal call must submit
    // it instead of settling for the old picture.
    await generate(run, [base]);
    end({ error: '失败' });
    await generate(run, [base]);
    end();
    const [old, ...replacing] = jobs.map(job => job.key);
    // Both attempts at the replacement, the failed one and its retry, use the key that the asset
    // now holds.
    expect(replacing).toEqual([base.imageKey, base.imageKey]);
    // The failures must not push the last good picture out of the place for the previous one.
    expect(base.previousImage?.imageKey).toBe(old);

    // A version needs a finished base picture, and an upload counts as one.
    await uploadImage(run, base, png('face'));
    await generate(run, [red]);
    end({ error: '失败' });
    // The refusal is set on the normal submission, not on the retry call, because a failed version
    // is submitted as a new job.
    page.generateStudioAssets.mockRejectedValueOnce(new Error('请稍后'));
    await expect(generate(run, [red])).rejects.toThrow('请稍后');
    await generate(run, [red]);
    expect(jobs.at(-1)).toMatchObject({ key: red.imageKey, pending: true });
  });

  it('makes a new picture if the restored one has been deleted on the image page', async () => {
    const one = asset('林雪');
    const { run, jobs, end } = studio([one]);
    await generate(run, [one]);
    end();
    await generate(run, [one], true);
    end();
    await restorePrevious(run, one);
    // Removes the first job, whose key the restored picture uses, as if the user had deleted it on
    // the image page.
    jobs.shift();
    await generate(run, [one]);
    expect(jobs.map(job => job.pending)).toEqual([false, true]);
  });

  it('retries a failed job with the same key, even an old short key, until the inputs change', async () => {
    const one = asset('林雪');
    const { run, draft, jobs, options, end } = studio([one]);
    await generate(run, [one]);
    // Builds a key of the old form: the name and one hash, which doesn't include the ratio,
    // resolution or steps.
    const short = `林雪:${await sha256(JSON.stringify([studioImagePrompt(draft, one), '', { id: 'ink', version: 1 }]))}`;
    // The asset and its job must get the same key, or the job would no longer be found for the
    // asset.
    one.imageKey = jobs[0]!.key = short;
    end({ error: '失败' });
    await generate(run, [one]);
    end({ error: '失败' });
    // Changes an input, so the third job needs a new key although the second one failed too.
    options.resolution = '2k';
    await generate(run, [one]);
    expect(jobs.map(job => job.key === short)).toEqual([true, true, false]);
  });

  it('replaces an expired picture with one new job, and retries that job if it fails', async () => {
    const one = asset('林雪');
    const red = versionOf(one, '红衣');
    const { run, host, jobs, end } = studio([one, red]);
    await generate(run, [one]);
    // An expired result still has an address, so code that looks at `dataUrl` alone would take it
    // for a usable picture.
    end({ dataUrl: '/gone', expired: true, localPreferred: true });
    await expect(generate(run, [red])).rejects.toThrow('请先完成「林雪」的基础角色图');
    await saveAll(run, [one]);
    expect(host.message).toHaveBeenLastCalledWith('已入库 0 / 1 项；林雪：图片已过期，请重新生成', true);

    vi.mocked(siteConfirm).mockResolvedValueOnce(false);
    await generate(run, [one]);
    expect(jobs).toHaveLength(1);
    // Of the five calls from here on, including `end`, the first replaces the expired picture; the
    // second finds that job pending and adds nothing.
    await generate(run, [one]);
    await generate(run, [one]);
    end({ error: '失败' });
    await generate(run, [one]);
    end();
    await generate(run, [one]);
    // The list ends up with three jobs: the expired one, its replacement under a new key, and the
    // retry under the replacement's key. The last call adds none, since the retry succeeded.
    const [expired, failed, retried, ...more] = jobs.map(job => job.key);
    expect([failed === expired, retried === failed, one.imageKey === failed, more]).toEqual([false, true, true, []]);
  });

  it('uploads a base picture once for all its versions, and starts a new job for a failed version', async () => {
    const base = asset('林雪');
    const versions = [versionOf(base, '红衣'), versionOf(base, '受伤')];
    const { run, page, jobs, end } = studio([base, ...versions]);
    await expect(generate(run, versions)).rejects.toThrow('请先完成「林雪」的基础角色图');
    await uploadImage(run, base, png('face'));
    await generate(run, [base, ...versions]);
    expect(page.uploadStudioReference).toHaveBeenCalledTimes(1);
    // The reference is named by the hash of the base picture's content, so versions of the same
    // base can share one upload.
    expect(versions[0]?.identityGenerationReference).toBe(`identity:林雪:${await sha256('face')}`);
    end({ error: '失败' });
    await retryFailed(run, versions);
    // Two failed jobs and two new ones make four different keys. The uploaded base needed no job.
    expect(new Set(jobs.map(job => job.key)).size).toBe(4);
  });

  it.each([
    [Array.from({ length: 301 }, (_, n) => asset(`甲${n}`)), '一次最多生成 300 项'],
    [[asset('林雪', { prompt: '长'.repeat(2000) })], '林雪 的单项与分类提示词合计需 1–2048 字'],
  ])('refuses invalid assets before it asks for confirmation (%#)', async (cast, message) => {
    await expect(generate(studio(cast).run, cast)).rejects.toThrow(message);
    expect(siteConfirm).not.toHaveBeenCalled();
  });
});

it('withdraws approvals when the base picture changes, and restores them if the change is not saved', async () => {
  const base = asset('林雪');
  const red = versionOf(base, '红衣');
  const { run, draft, host } = studio([base, red]);
  // Uploads and approves twice, so that the current and the previous picture both have an
  // approval.
  for (const content of ['first', 'second']) {
    await uploadImage(run, red, png(content));
    await approveImage(run, red, imageIdentity(red));
  }
  // The user must have seen the picture that is approved, so the identity of an earlier one is
  // refused.
  await expect(approveImage(run, red, imageIdentity(red.previousImage!))).rejects.toThrow('当前图片已变化');
  const before = structuredClone(draft.projectAssets);
  host.save.mockRejectedValueOnce(new Error('磁盘已满'));
  await expect(uploadImage(run, base, png('face'))).rejects.toThrow('磁盘已满');
  expect(draft.projectAssets).toEqual(before);

  await uploadImage(run, base, png('face'));
  expect(host.message).toHaveBeenLastCalledWith(expect.stringMatching(/1 项关联版本需重新核对人物一致性。$/));
  // The previous picture was approved against the old base, so restoring it must not bring that
  // approval back.
  await restorePrevious(run, red);
  expect(characterImageApproved(red)).toBe(false);
});

describe('saving to the library', () => {
  it('continues after a failure, keeps an approval, and uses the same id for an upload in every attempt', async () => {
    const base = asset('林雪', { libraryId: 'kept' });
    // One asset for each outcome: already in the library, uploaded, without a picture, and still
    // generating.
    const [red, empty, lamp] = [versionOf(base, '红衣'), asset('裴青'), asset('灯', { kind: 'prop' })];
    const cast = [base, red, empty, lamp];
    const { run, host, library, end } = studio(cast, [item('kept')]);
    await uploadImage(run, red, png('red'));
    await approveImage(run, red, imageIdentity(red));
    await generate(run, [lamp]);
    // Hits the version's save. The base is in the library already and counts as the one finished
    // item.
    host.save.mockRejectedValueOnce(new Error('磁盘已满'));
    await saveAll(run, cast);
    expect(host.message).toHaveBeenLastCalledWith(
      '已入库 1 / 4 项；林雪：磁盘已满；裴青：尚无可用图片；灯：仍在生成，可完成后再次入库',
      true,
    );

    end();
    await saveAll(run, [base, red, lamp]);
    expect(host.message).toHaveBeenLastCalledWith('已入库 3 / 3 项，本次新增或重新入库 2 项。', false);
    // Two attempts, one id: the library would otherwise get a second entry after the failed save.
    expect(library.save.mock.calls.map(([saved]) => saved.id)).toEqual([red.libraryId, red.libraryId]);
    expect([red.stagedImageKey, characterImageApproved(red)]).toEqual([undefined, true]);
  });

  it('stops immediately when the user asks for it, and keeps what is already saved', async () => {
    const cast = [asset('甲'), asset('乙'), asset('丙')];
    const { run, library, stopping } = studio(cast);
    for (const one of cast) await uploadImage(run, one, png(one.name));
    library.save.mockImplementationOnce(async saved => saved);
    // This save never settles, so `saveAll` has to react to the stop signal instead of waiting for
    // the library.
    library.save.mockImplementationOnce(() => new Promise(() => stopping.abort(new Error('已停止'))));
    await expect(saveAll(run, cast)).rejects.toThrow('已停止');
    expect(cast.map(one => !!one.libraryId)).toEqual([true, false, false]);
  });
});

it('pays for a deleted picture again only if the user asks for that asset, and then drops the deleted one', async () => {
  const one = asset('林雪', { libraryId: 'binned', previousImage: { libraryId: 'earlier' } });
  const { run, host, jobs } = studio([one]);
  await generate(run, [one]);
  expect(host.message).toHaveBeenLastCalledWith('1 项资产的图片已删除，请点开这些资产，重新生成或另选图片。');
  await saveAll(run, [one]);
  expect(host.message).toHaveBeenLastCalledWith('1 项找不到图片文件，请点开资产查看。', false);
  expect(jobs).toEqual([]);
  await generate(run, [one], true);
  // The deleted picture isn't kept as the previous one, so the older, possibly usable picture
  // stays there.
  expect([jobs.length, one.libraryId, one.previousImage?.libraryId]).toEqual([1, undefined, 'earlier']);
  one.previousImage = { libraryId: 'binned' };
  await restorePrevious(run, one);
  expect(host.message).toHaveBeenLastCalledWith('已恢复上一张图片，但图片已删除，可重新生成或另选图片。');
});

it('counts jobs, not uploads', () => {
  const results: Record<string, Partial<StudioImageResult>> = {
    done: { dataUrl: '/made' },
    failed: { error: '失败' },
    running: { pending: true, accepted: true, progressStatus: '正在生成…' },
    queued: { pending: true, accepted: true, progressStatus: '排队中…' },
  };
  // Seven assets, but a total of six, because the uploaded one is left out. Finished are `done`
  // and `saved`, waiting are `queued` and `unknown`, which has no result; with one failed and one
  // running that makes 2 + 2 + 1 + 1.
  const cast = [
    ...[...Object.keys(results), 'unknown'].map(imageKey => asset(imageKey, { imageKey })),
    asset('saved', { imageKey: 'done', libraryId: 'a' }),
    asset('uploaded', { imageKey: 'done', stagedImageKey: 'a' }),
  ];
  const counts = jobCounts(cast, one => imageState(one, results[one.imageKey!] as StudioImageResult));
  expect(counts).toMatchObject({ total: 6, finished: 2, failed: 1, running: 1, waiting: 2 });
});
