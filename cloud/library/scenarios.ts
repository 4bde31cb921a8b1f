export const LIBRARY_SCENARIOS = {
  'upload.expired': 'The address of an upload answers 404.',
  'upload.redirect': 'A read of an upload is sent on to the cache host.',
  'skills.stale': 'Another device wrote first: the revision is old.',
} as const;
