/*
 * Tests the style step through the buttons and fields that a user works with, and then compares
 * the draft that results. The panel, dialog, catalog and local copy are the real ones, while each
 * test supplies the server's answer for the public styles. `visit` builds a new draft and draws
 * the step, and calling it twice in one test stands for a return to the page. The local copy
 * outlives a visit, which the first test needs for its second half.
 */
import { expect, it, vi } from 'vitest';
import { promptCatalog } from '../../../../rules/release-validation.ts';
import { installPrompts } from '../../../kit/published-prompts.ts';
import { makeStudioBatch, studioStale } from '../../core/batches.ts';
import { readStyleCatalog } from '../../core/style-cache.ts';
import { draftWith, press, showPanels, shows, type } from '../test-studio.tsx';

/**
 * Version 2 leaves room for an older choice with version 1. The two template names cover a purpose
 * that depends on the version and the one that doesn't.
 */
const STYLES = [
  { id: 'paper', version: 2, name: '剪纸', description: '', promptNames: { extraction_prop: '道具', adaptation: '改编' } },
];

/**
 * `draftWith` has already chosen a style, so `studio` is removed to get a project without one.
 * Setting the step after `showPanels` is early enough, because the first draw waits in a
 * microtask.
 */
function visit(answer: (init?: RequestInit) => Promise<Response>) {
  const draft = draftWith([]);
  delete draft.studio;
  const shown = showPanels(draft, [], answer);
  shown.host.view.step = 'style';
  return { draft, ...shown };
}

it('saves a public style with its version, and on the next visit only asks whether the styles have changed', async () => {
  const first = visit(async () => Response.json({ studioStyles: 1, styles: STYLES }, { headers: { ETag: '"7"' } }));
  await press('剪纸');
  await shows('当前画风：剪纸');
  expect(first.draft.studio).toMatchObject({ style: 'none', styleChoice: { type: 'preset', id: 'paper', version: 2 } });
  // Puts an outdated version into the draft directly, without a save. The catalog still has
  // version 2, so the name for props must be empty.
  first.draft.studio = { styleChoice: { type: 'preset', id: 'paper', version: 1 } };
  expect(['extraction_prop', 'adaptation'].map(first.panels.style.templateName)).toEqual(['', '改编']);
  // The catalog doesn't wait for its copy to be stored. Without this wait, the second visit could
  // start before there is an ETag to send.
  await vi.waitFor(async () => expect(await readStyleCatalog('demo')).toBeTruthy());

  // The body must be null: a Response with status 304 refuses any other.
  const asked = vi.fn(async (_init?: RequestInit) => new Response(null, { status: 304 }));
  const second = visit(asked);
  await vi.waitFor(() => expect(asked.mock.calls[0]?.[0]?.headers).toMatchObject({ 'If-None-Match': '"7"' }));
  await press('剪纸');
  await vi.waitFor(() => expect(second.panels.style.name()).toBe('剪纸'));
});

it("allows only the user's own style when the server has no public styles", async () => {
  const { draft } = visit(async () => Response.json({}));
  await shows('当前服务器尚未支持公共画风');
  // Clicked directly on the first card. The cards stay usable after a failed load, and it is the
  // save that must refuse.
  document.querySelector<HTMLElement>('button.style')?.click();
  await shows('公共画风需要服务器支持，更新服务后再选择');
  await press('＋自定义画风');
  await press('保存画风');
  // The empty base prompt is rejected and the dialog stays open, so the test can go on typing in
  // it.
  await shows('请填写自定义画风的纯风格提示词');
  type('#studioStyleDetail textarea', '版画');
  await press('保存画风');
  expect(draft.studio?.styleChoice).toEqual({ type: 'custom', name: '我的画风', prompts: { base: '版画' } });
});

it("loads a published style into the user's own one, and keeps the prompts that the release does not contain", async () => {
  const { styles, templates } = promptCatalog();
  installPrompts({ version: '1.0.3', notes: '新', minClientVersion: '1.2.0', styles, templates });
  const { draft } = visit(async () => Response.json({}));
  const own = { type: 'custom' as const, name: '旧', prompts: { base: '旧', extraction_prop: '只提取兵器' } };
  draft.studio = { styleChoice: own };
  await press('载入新版提示词');
  await press('水墨');
  await shows('替换「旧」？');
  await press('载入提示词');
  await shows('已载入“水墨”的新版提示词');
  // Loading fills the dialog only; the draft must still hold the old style until it is saved.
  expect(draft.studio?.styleChoice).toEqual(own);
  await press('保存画风');
  const base = styles.find(({ id }) => id === 'ink')?.prompt;
  // Merged in the same order as in `openPublished`, so templates win over the old prompts and the
  // new base wins over both.
  const prompts = { extraction_prop: '只提取兵器', ...templates, base };
  expect(draft.studio?.styleChoice).toEqual({ type: 'custom', name: '水墨', prompts });
});

it("keeps the user's own style and its storyboard when other styles are chosen and then the own one again", async () => {
  const { draft, panels } = visit(async () => Response.json({ studioStyles: 1, styles: STYLES }));
  // The old `extraction` prompt is there on purpose. The dialog copies it to the characters, and
  // saving that copy would leave the storyboard outdated at the end of the test.
  const own = { type: 'custom' as const, name: '夜雨', prompts: { base: '版画', extraction: '只提取兵器' } };
  draft.studio = { styleChoice: own };
  const episode = draft.episodes[0]!;
  const shotBatch = makeStudioBatch('shots', episode, draft);
  // The job needs a result, because batches without one are ignored when the episodes for the
  // question are counted.
  episode.shotBatch = Object.assign(shotBatch, { jobs: [{ text: '夜', result: { shots: [] } }] });
  await press('剪纸');
  await shows('1 集已生成的分镜或提取结果会过期');
  await press('取消');
  expect(draft.studio?.styleChoice).toEqual(own);
  await press('剪纸');
  await press('更改画风');
  await vi.waitFor(() => expect(panels.style.name()).toBe('剪纸'));
  expect(studioStale(shotBatch, episode, draft)).toBe(true);

  await press('＋自定义画风');
  await press('场景生图');
  // Filling and emptying the field leaves an empty scene prompt in the working copy. It must count
  // as no change, and the stored style must be saved without it.
  type('#studioStyleDetail textarea', '雨');
  expect(panels.unsaved()).toBe(true);
  type('#studioStyleDetail textarea', '');
  expect(panels.unsaved()).toBe(false);
  await press('保存画风');
  await vi.waitFor(() => expect(panels.style.name()).toBe('夜雨'));
  // The storyboard is current again because the style came back exactly as it was when the batch
  // was made.
  expect(studioStale(shotBatch, episode, draft)).toBe(false);
});
