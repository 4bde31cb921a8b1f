/*
 * Opens five studio dialogs, one per test run, and leaves each by Escape, by "关闭" and by the
 * button named in the table. With typed text in place the stubbed question is asked once and
 * answered no, so the text must survive; with the first value typed back, the dialog must close
 * without a second question.
 */
import { expect, it, vi } from 'vitest';
import { asset, draftWith, press, showPanels, type } from './test-studio.tsx';

it.each([
  ['＋自定义画风', '#studioStyleDetail', '取消'],
  ['调整提示词', '#studioExtractionSettings', '取消'],
  ['批量提示词', '#studioImageBatchSettings', '取消'],
  ['＋ 关联／新建资产', '#studioAddAsset', '取消'],
  ['角色音色', '#studioVoiceDialog', '关闭'],
])('the dialog of "%s" asks before a typed text goes, but not if nothing has changed', async (opener, dialog, cancel) => {
  const ask = vi.fn(async () => false);
  vi.stubGlobal('siteConfirm', ask);
  const { host } = showPanels(draftWith([asset('林悦')]));
  Object.assign(host.view, { step: opener === '＋自定义画风' ? 'style' : 'assets', filter: 'character' });
  // A closing dialog may still be in the document, so its field is left out; otherwise the last
  // check could find it.
  const field = `${dialog}:not(.is-closing) textarea`;
  const shown = () => [...document.querySelectorAll<HTMLTextAreaElement>(field)].at(-1);
  const pressEscape = async () => {
    shown()?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
    await new Promise(resolve => setTimeout(resolve));
  };
  for (const leave of [pressEscape, () => press('关闭'), () => press(cancel)]) {
    ask.mockClear();
    await press(opener);
    const before = await vi.waitFor(() => shown()?.value ?? expect.fail('no field'));
    type(field, '雨夜');
    await leave();
    expect(ask).toHaveBeenCalledOnce();
    expect(shown()?.value).toBe('雨夜');
    type(field, before);
    await leave();
    expect(ask).toHaveBeenCalledOnce();
    expect(shown()).toBeUndefined();
  }
});
