import { TRANSPORT_SCENARIOS } from './core/transport-scenarios.ts';
import { ACCOUNT_SCENARIOS } from './account/scenarios.ts';
import { SERVICE_SCENARIOS } from './admin/services/scenarios.ts';
import { VIDEO_SCENARIOS } from './video/scenarios.ts';
import { LIBRARY_SCENARIOS } from './library/scenarios.ts';
import { EDITING_SCENARIOS } from './editing/scenarios.ts';
import { IMAGE_SCENARIOS } from './image/scenarios.ts';
import { RELEASE_SCENARIOS } from './releases/scenarios.ts';
import { STUDIO_SCENARIOS } from './studio/scenarios.ts';

/** Every fault that can be switched on in this simulated cloud, with what it does. `/api/demo/info` returns these texts too. */
export const SCENARIO_NAMES = {
  ...TRANSPORT_SCENARIOS,
  ...ACCOUNT_SCENARIOS,
  ...VIDEO_SCENARIOS,
  ...LIBRARY_SCENARIOS,
  ...EDITING_SCENARIOS,
  ...IMAGE_SCENARIOS,
  ...STUDIO_SCENARIOS,
  ...SERVICE_SCENARIOS,
  ...RELEASE_SCENARIOS,
} as const;
