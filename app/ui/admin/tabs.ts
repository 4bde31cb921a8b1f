// The console's tabs, one line each. Their names and their order in the sidebar are in frame/page-info.ts.
import type { TabFactories } from './frame/console.ts';
import { createActivityTab } from './activity/activity-tab.tsx';
import { createAiModelsTab } from './ai-models/ai-models-tab.tsx';
import { createApiTab } from './api/api-tab.tsx';
import { createBusinessTab } from './finance/business.tsx';
import { createLedgerTab } from './finance/ledger.tsx';
import { createRechargeAuditTab } from './finance/recharges.tsx';
import { createAnnouncementTab } from './notices/announcement.tsx';
import { createCustomerServiceTab } from './notices/contact-images.tsx';
import { createOverviewTab } from './overview/overview.tsx';
import { createPaymentsTab } from './payments/payments.tsx';
import { createStylesTab } from './styles/styles-tab.tsx';
import { createTasksTab } from './tasks/tasks.tsx';
import { createUsersTab } from './users/users.tsx';

/**
 * Ties each tab's key to the function that builds the tab, so this table is where a key and its
 * module meet. The values are the functions themselves: nothing is built here, and calling them is
 * left to the code that receives the table. Key and module needn't share a name: imageApi leads to
 * the AI models module, and customerService to the one for contact images.
 */
export const TABS: TabFactories = {
  overview: createOverviewTab,
  users: createUsersTab,
  tasks: createTasksTab,
  api: createApiTab,
  imageApi: createAiModelsTab,
  studioStyles: createStylesTab,
  creativeActivity: createActivityTab,
  ledger: createLedgerTab,
  payments: createPaymentsTab,
  rechargeAudit: createRechargeAuditTab,
  business: createBusinessTab,
  announcement: createAnnouncementTab,
  customerService: createCustomerServiceTab,
};
