/*
 * Drives the asset manager through the rendered panels, pressing buttons by their text, and checks
 * the draft that results. Each case starts from a fresh draft with two episodes, three catalog
 * assets and an unconfirmed extraction. The cases cover deletion from the series with its
 * rollback, removal from one episode, and adding an asset or a version by hand.
 */
import { expect, it, vi } from 'vitest';
import { assetLabel, projectAssets } from '../../core/catalog.ts';
import { asset, draftWith, extracted, press, showPanels, shows, type, versionOf } from '../test-studio.tsx';

/**
 * The base appears in both episodes and its version only in the second, so deleting the base must
 * clean up two episodes and take the version along.
 */
function series() {
  const base = asset('林雪');
  const draft = draftWith([base, asset('裴青')], [base, versionOf(base, '红衣')]);
  const second = draft.episodes[1]!;
  // The shot holds the id of the version, not of the base, so it counts as affected only if the
  // plan follows dependents.
  second.shots = [{ id: 'shot', title: '镜', text: '夜', prompt: '', assetIds: ['林雪红衣'] }];
  const batch = extracted(draft, second, [asset('林雪', { id: 'found', evidence: ['夜'] })]);
  // The choice carries the base's id behind a prefix. The deletion must strip that prefix to
  // recognise it, and then drop the choice, the version name and the selection together.
  batch.assetReview = {
    confirmed: false,
    selectedIds: ['found'],
    choices: { found: 'version:林雪' },
    versionNames: { found: '白衣' },
  };
  return { draft, second, batch, ...showPanels(draft), labels: () => projectAssets(draft).map(assetLabel) };
}

it('asks before it deletes an asset with its versions, and undoes a deletion that could not be saved', async () => {
  const { draft, second, batch, host, labels } = series();
  const before = JSON.stringify(draft);
  host.view.assetScope = 'all';
  await press('选择资产');
  document.querySelector<HTMLElement>('[data-asset-id="林雪"] button')?.click();

  host.save.mockRejectedValueOnce(new Error('磁盘已满'));
  await press('删除全剧资产');
  await shows('移除 2 个章节中的出场关联。包含依赖基础资产的 1 个换装／状态版本。');
  await shows('林雪、林雪红衣版。1 个手动绑定的分镜需重新选择资产。');
  // The confirming button has the same text as the one in the row, so the second press answers the
  // dialog.
  await press('删除全剧资产');
  await vi.waitFor(() => expect(host.message).toHaveBeenCalledWith('磁盘已满', true));
  expect(JSON.stringify(draft)).toBe(before);

  // The failed attempt left the selection in place, so nothing has to be selected again.
  await press('删除全剧资产');
  await press('删除全剧资产');
  await vi.waitFor(() => expect(labels()).toEqual(['裴青']));
  expect(batch.assetReview).toEqual({ confirmed: false, selectedIds: [], choices: {}, versionNames: {} });
  expect([second.assets, second.shots?.[0]?.assetIds]).toEqual([[], ['林雪红衣']]);
});

it('removes an asset from one episode only, and refuses while a request is unanswered', async () => {
  const { draft, host, labels } = series();
  const first = draft.episodes[0]!;
  await press('选择资产');
  await press('选择资产 林雪');
  first.shots = [
    { id: 'shot', title: '镜', text: '夜', prompt: '', request: { requestId: 'r', projectId: 'inn', text: '', knownAssets: [] } },
  ];
  // The refusal comes before any confirmation is shown, so one press is enough here, while the
  // successful removal below takes two.
  await press('移除本章出场');
  expect(host.message).toHaveBeenCalledWith('本集有待确认的提取或分镜请求，请先查询原请求', true);
  first.shots = [];
  await press('移除本章出场');
  await press('移除本章出场');
  await vi.waitFor(() => expect(first.assets?.map(assetLabel)).toEqual(['裴青']));
  expect(labels()).toHaveLength(3);
});

it('adds an asset by hand with its own text, but refuses a second one with the same name', async () => {
  const { labels } = series();
  await press('＋ 关联／新建资产');
  type('#studioAddAsset [name="name"]', '裴青');
  await press('保存并关联「第1集」');
  await shows('全剧已有同类同名资产');
  const prompt = () => document.querySelector<HTMLTextAreaElement>('#studioAddAsset textarea')?.value;
  type('#studioAddAsset textarea', '长剑');
  // Typed text is kept separately for a new asset and for each base. 长剑 comes back in the third
  // row and 青衣 in the fourth, although other texts were shown in between.
  for (const [list, choice, shown, typed] of [
    ['添加方式', '新建换装', '林雪的样子', '林雪的样子'],
    ['已有资产版本', '裴青', '裴青的样子', '青衣'],
    ['添加方式', '新建全剧资产', '长剑', '长剑'],
    ['添加方式', '新建换装', '青衣', '青衣'],
    ['已有资产版本', '林雪', '林雪的样子', '林雪的样子'],
  ] as const) {
    await press(list);
    await press(choice);
    expect(prompt()).toBe(shown);
    type('#studioAddAsset textarea', typed);
  }
  // The loop ended with 林雪 as the base, and that asset already has a version called 红衣.
  type('[name="versionName"]', '红衣');
  await press('保存并关联');
  await shows('该资产已有同名版本，请换一个版本名称');
  type('[name="versionName"]', '白衣');
  await press('保存并关联');
  expect(labels().at(-1)).toBe('林雪白衣版');
});
