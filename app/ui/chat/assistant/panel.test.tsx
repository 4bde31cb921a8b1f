/*
 * Draws the panel with stubs for its three parts and pastes into a textarea inside it, to check
 * which pastes are imported as files and which are left to the browser.
 */
import { render } from 'preact';
import { expect, it, vi } from 'vitest';
import type { WorkflowAssistant } from './assistant.ts';
import { AssistantPanel } from './panel.tsx';

vi.mock('./memory.tsx', () => ({ Memory: () => null }));
vi.mock('./log.tsx', () => ({ Log: () => null }));
vi.mock('./composer.tsx', () => ({ Composer: () => <textarea /> }));

it.each([
  ['a pasted picture is imported', '', true],
  ['a pasted picture with blank text is imported', ' \r\n', true],
  ['pasted text with a picture of it stays text', '甲\t乙', false],
])('%s', (_, text, imported) => {
  const attachments = { import: vi.fn() };
  const membership = { tasks: [], taskId: '', move() {} };
  render(<AssistantPanel assistant={{ attachments } as unknown as WorkflowAssistant} membership={membership} />, document.body);
  const files = [new File(['x'], 'image.png', { type: 'image/png' })];
  // Carries just what the panel reads from the clipboard. It must be cancelable: otherwise
  // `preventDefault` has no effect and `defaultPrevented` stays false.
  const paste = Object.assign(new Event('paste', { bubbles: true, cancelable: true }), {
    clipboardData: { files, getData: (type: string) => (type === 'text/plain' ? text : '') },
  });
  document.querySelector('textarea')?.dispatchEvent(paste);
  expect([attachments.import.mock.calls, paste.defaultPrevented]).toEqual([imported ? [[files]] : [], imported]);
});
