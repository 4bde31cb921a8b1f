/*
 * Chooses and saves the admin template over an upload, then opens a second studio on the saved
 * draft and checks that the upload can still be chosen with its name and prompt intact.
 */
import { expect, test, vi } from 'vitest';
import { draftWith, testStudio } from '../studio/test-studio.ts';
import { TemplateChoice } from './template-choice.ts';

test('an uploaded prompt can be chosen again after another template was saved', async () => {
  const { studio, draft, disk } = testStudio(draftWith('雨。'));
  const uploaded = { source: 'file', name: '我的改编', prompt: '多写动作。' } as const;
  Object.assign(draft.studio!, { adaptationTemplate: uploaded });
  const choose = async (choice: TemplateChoice, source: string) => {
    choice
      .entries()
      .own.find(({ key }) => key.startsWith(source))
      ?.choose();
    // Choosing finishes asynchronously, so the helper waits here before the test goes on to
    // `save`.
    await vi.waitFor(() => expect(choice.chosen.source).toBe(source));
  };
  const choice = new TemplateChoice(studio, draft);
  await choose(choice, 'admin');
  await choice.save();
  expect(disk.draft.studio?.adaptationTemplate?.source).toBe('admin');

  const next = testStudio(disk.draft);
  const later = new TemplateChoice(next.studio, next.draft);
  await choose(later, 'file');
  expect(later.chosen).toEqual(uploaded);
});
