/*
 * Checks how extracted candidates are matched, preselected and saved. Most cases use the rules
 * directly: they build a draft, initialise the review of its second episode, edit the choices in
 * place and then prepare the result. The last case goes through the dialog instead, to cover a
 * failed save, a retry and a script that changes after the extraction.
 */
import { expect, it } from 'vitest';
import { projectAssets } from '../../core/catalog.ts';
import type { StudioAsset } from '../../core/types.ts';
import { asset, draftWith, extracted, press, showPanels, shows, versionOf } from '../test-studio.tsx';
import { initializeAssetReview, prepareReviewedAssets, reviewAssetRows } from './rules.ts';

/**
 * The id differs from that of a catalog asset with the same name, so a result shows whether the
 * existing asset was reused or the candidate was added.
 */
const found = (name: string, more: Partial<StudioAsset> = {}) => asset(name, { id: `found ${name}`, evidence: [name], ...more });
/**
 * Numbered names keep the candidates from matching one another.
 */
const many = (count: number, make: (name: string) => StudioAsset) => Array.from({ length: count }, (_, n) => make(`甲${n}`));

/** Reviews the second episode. The first one has the `known` assets. */
function reviewing(known: StudioAsset[], candidates: StudioAsset[], shown: StudioAsset[] = []) {
  const draft = draftWith(known, shown);
  const episode = draft.episodes[1]!;
  const batch = extracted(draft, episode, candidates);
  initializeAssetReview(episode, batch, draft);
  // The review is the batch's own object, and prepare reads it on each call. A test can therefore
  // edit choices between two calls.
  return { draft, episode, batch, review: batch.assetReview!, prepare: () => prepareReviewedAssets(episode, draft, batch) };
}

it('proposes to reuse a version only if there is no other match and the character’s state has not changed', () => {
  const twin = asset('陆风');
  const { draft, episode, batch, prepare } = reviewing(
    [asset('林雪'), asset('裴青'), twin, versionOf(twin, '少年')],
    [found('林雪'), found('裴青', { evidence: ['裴青受伤了'] }), found('陆风'), found('船夫')],
  );
  // 林雪 has a single match and is reused. 裴青 is injured in the quote, and 陆风 matches both a base
  // and its version, so both stay undecided. 船夫 matches nothing and becomes new. Saving then stops
  // at the first undecided candidate.
  expect(reviewAssetRows(episode, batch, draft).map(row => row.choice)).toEqual(['林雪', '', '', 'new']);
  expect(prepare).toThrow('请为「裴青」选择已有版本或新建版本');
});

it('preselects as many candidates as fit the episode, role updates first, and never more than 300', () => {
  // The episode already shows 290 assets, which leaves room for 300 - 290 = 10 of the 20
  // candidates.
  expect(
    reviewing(
      [],
      many(20, found),
      many(290, name => asset(`乙${name}`)),
    ).review.selectedIds,
  ).toHaveLength(10);
  // There are 301 candidates for 300 places. The one with a role for a known asset comes last in
  // the list and must still get a place.
  const { review } = reviewing([asset('林雪')], [...many(300, found), found('林雪', { role: 'lead' })]);
  expect(review.selectedIds).toHaveLength(300);
  expect(review.selectedIds).toContain('found 林雪');
});

it('refuses two versions with the same name, even within one save', () => {
  const { review, prepare } = reviewing([asset('林雪', { aliases: ['雪儿'] })], [found('林雪'), found('雪儿')]);
  // The prefix asks for a new version of the named base, and such a version needs a name.
  review.choices = { 'found 林雪': 'version:林雪', 'found 雪儿': 'version:林雪' };
  expect(prepare).toThrow('请填写 1–80 字的版本名称');
  // The ending 版 doesn't make a name different, so these two collide although neither is in the
  // catalog yet.
  review.versionNames = { 'found 林雪': '红衣', 'found 雪儿': '红衣版' };
  expect(prepare).toThrow('该资产已有同名版本，请复用已有版本或填写新的版本名称');
  review.versionNames['found 雪儿'] = '白衣';
  expect(prepare().assets.map(version => version.identityReferenceId)).toEqual(['林雪', '林雪']);
});

it('does not replace the first version when a candidate is saved a second time', () => {
  // The catalog already holds an asset with the candidate's own id, as it does after an earlier
  // save.
  const { review, prepare } = reviewing([found('林雪', { libraryId: 'paid' })], [found('林雪')]);
  // This choice asks for a separate asset, which must get a fresh id or it would overwrite the
  // first one.
  review.choices = { 'found 林雪': 'identity' };
  expect(prepare().assets[0]?.id).not.toBe('found 林雪');
});

it('updates the assets of a draft without a catalog, unless the user has worked on them', () => {
  const design = { prompt: '红衣', notes: '补' };
  const { draft, episode, batch } = reviewing([], [found('林雪', { design }), found('裴青', { design })]);
  // Both assets are marked as not manual, but the library id counts as the user's work. So only 林雪
  // takes the new prompt.
  const older = { ...episode, assets: [asset('林雪', { manual: false }), asset('裴青', { manual: false, libraryId: 'paid' })] };
  const { assets, count } = prepareReviewedAssets(older, { ...draft, projectAssets: undefined }, batch);
  expect([count, assets.map(({ id, prompt }) => [id, prompt])]).toEqual([
    1,
    [
      ['裴青', '裴青的样子'],
      ['林雪', '红衣'],
    ],
  ]);
});

it('leaves the draft unchanged when the save fails, and saves the same selection afterwards', async () => {
  const { draft, episode } = reviewing([asset('林雪', { libraryId: 'paid' })], [found('林雪', { role: 'lead' }), found('船夫')]);
  const before = JSON.stringify(draft);
  const { host, panels } = showPanels(draft);
  panels.openReview(episode);
  // Only the first save fails. The second press below reaches a working save with the same
  // selection.
  host.save.mockRejectedValueOnce(new Error('磁盘已满'));
  await press('保存 2 项，去生图');
  await shows('磁盘已满');
  expect(JSON.stringify(draft)).toBe(before);

  await press('保存 2 项，去生图');
  // The reused asset takes the role from the candidate but keeps its library id.
  expect(projectAssets(draft)).toMatchObject([{ id: '林雪', role: 'lead', libraryId: 'paid' }, { name: '船夫' }]);
  expect(episode.assetRefs?.[0]).toEqual({ assetId: '林雪', evidence: ['林雪'] });
  await press('查看提取结果');
  await shows('已添加 2 项');

  // The finished extraction no longer fits the changed script, and redrawing the host must show
  // this in the open dialog.
  episode.script = '改过了';
  host.render();
  await shows('剧本或画风设置已变化，请重新提取后确认');
});
