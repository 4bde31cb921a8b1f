import { inView } from '../kit/page/visible.ts';

/** The view on show; a page without views is all composer and task list. */
export const currentView = (): string => document.body.dataset.studioView ?? 'generate';

export const taskListInView = (): boolean => inView() && currentView() === 'generate';
