/*
 * Drives the shot prompt picker through the rendered panels, with a fake worker that hands back
 * the file's text. The steps build on each other: the file import and the pick of a library Skill
 * fill the recent list that the last step reads.
 */
import { expect, it, vi } from 'vitest';
import { DEFAULT_SHOT_RULES } from '../../core/settings.ts';
import { draftWith, item, press, showPanels, shows } from '../test-studio.tsx';

/** Reads files as the page's worker does. */
class Reader extends EventTarget {
  onmessage?: (event: { data: object }) => void;
  async postMessage({ file }: { file: File }) {
    this.onmessage?.({ data: { rows: [{ name: file.name, content: await file.text(), source: '文本正文' }] } });
  }
  terminate() {}
}

it('reads a prompt from a file, and remembers the choice', async () => {
  vi.stubGlobal('Worker', Reader);
  const { panels } = showPanels(draftWith([]), [item('skill-1', { name: '快节奏', kind: 'prompt', prompt: '每镜三秒' })]);
  const apply = vi.fn();
  panels.openShotSkills({ text: DEFAULT_SHOT_RULES, selected: undefined }, apply);
  // The default rules and one library Skill make two.
  await shows('2 项可选');
  expect(document.querySelector('#studioNovelShotPicker li [aria-pressed="true"]')?.textContent).toBe('默认规则');
  const chooser = document.querySelector<HTMLInputElement>('#studioNovelShotPicker input[type="file"]')!;
  // A script can't assign an array to a file input's files, so an own property hides the built-in
  // one.
  Object.defineProperty(chooser, 'files', { value: [new File(['每镜五秒'], '规则.md')] });
  chooser.dispatchEvent(new Event('change', { bubbles: true }));
  await press('使用所选提示词');
  await vi.waitFor(() => expect(apply).toHaveBeenCalledWith('每镜五秒', expect.objectContaining({ name: '规则.md' })));

  panels.openShotSkills({ text: '每镜五秒', selected: undefined }, apply);
  await press('快节奏');
  await vi.waitFor(() => expect(apply).toHaveBeenLastCalledWith('每镜三秒', { id: 'skill-1', name: '快节奏' }));
  panels.openShotSkills({ text: '每镜三秒', selected: { id: 'skill-1', name: '快节奏' } }, apply);
  await press('最近使用');
  // The imported file is among the recent ids too, but no row has its id.
  expect([...document.querySelectorAll('#studioNovelShotPicker li')].map(row => row.textContent)).toEqual(['快节奏☆']);
});
