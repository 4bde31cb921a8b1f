/*
 * Each row is a file, the address it imports and the verdict expected; the files needn't exist,
 * because only their paths are judged.
 */
import { expect, test } from 'vitest';
import { importFault } from './imports.mjs';

test.each([
  ['app/ui/image/page.tsx', '../video/state.ts', false],
  ['app/ui/kit/scope.ts', '../video/state.ts', false],
  ['app/ui/video/page.tsx', '../../library/api.ts', false],
  ['app/rules/notice.ts', '../ui/kit/scope.ts', false],
  ['app/rules/notice.ts', 'node:fs', false],
  ['app/road/wire.ts', 'devtools-protocol', false],
  ['app/library/api.ts', '../../cloud/index.ts', false],
  ['cloud/index.ts', '../app/ui/script/core/types.ts', false],
  ['app/ui/video/list/list.tsx', '../../kit/design/button.tsx', true],
  ['app/ui/video/list/list.tsx', '../state.ts', true],
  ['cloud/index.ts', '../app/rules/prices.ts', true],
])('%s importing %s is allowed: %s', (file, address, allowed) => {
  // Only an empty text counts as allowed, so a refused row passes whatever the reason says.
  expect(importFault(file, address) === '').toBe(allowed);
});
