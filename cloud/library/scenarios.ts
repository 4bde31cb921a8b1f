/**
 * Maps the name of each scenario that `call.scenario` can ask for to what it does.
 */
export const LIBRARY_SCENARIOS = {
  'upload.expired': 'An uploaded file has expired: its address answers 404.',
  'upload.redirect': 'The address of an uploaded file redirects to the host for pictures.',
  'skills.stale': 'A change of the personal Skills is refused, because another device has changed them first.',
} as const;
