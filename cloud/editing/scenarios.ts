/**
 * Describes the simulated failure that the analysis looks up before it starts new work.
 */
export const EDITING_SCENARIOS = {
  'editing.fail':
    "The AI provider doesn't answer a request of the analysis. Of the `times` requests, the first `skip` (0) succeed.",
} as const;
