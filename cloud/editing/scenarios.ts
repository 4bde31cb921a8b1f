export const EDITING_SCENARIOS = {
  'editing.fail': 'The analysis of one window fails at the provider; the first `skip` (0) of the `times` succeed.',
} as const;
