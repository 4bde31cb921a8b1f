// The console's tabs, one line each. Their names and their order in the sidebar stand in frame/page-info.ts.
import type { TabFactories } from './frame/console.ts';
import { createOverviewTab } from './overview/overview.tsx';

export const TABS: TabFactories = {
  overview: createOverviewTab,
};
