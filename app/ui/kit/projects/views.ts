import type { ProjectContext } from './context.ts';

/** Puts the project's views into the page, once. */
export function mountProjectViews(_context: ProjectContext): void {}
