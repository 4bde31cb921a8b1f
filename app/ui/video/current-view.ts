import { inView } from '../kit/page/visible.ts';

/** The visible view. A page without views shows only the composer and the task list, like the view "generate". */
export const currentView = (): string => document.body.dataset.studioView ?? 'generate';

export const taskListInView = (): boolean => inView() && currentView() === 'generate';
