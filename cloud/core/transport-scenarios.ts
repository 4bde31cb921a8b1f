export const TRANSPORT_SCENARIOS = {
  hold: 'The request is processed; the reply waits for release() or `ms`.',
  'drop-before': 'The connection breaks; nothing was processed.',
  'drop-after': 'Processed and charged, then the connection breaks before the first byte.',
  'cut-body': 'Headers and half of the body (or `at` bytes), then a break.',
  'slow-body': 'The body trickles at `rate` bytes a second.',
  'silent-body': 'Headers, then nothing more.',
  refuse: 'The given `status`, `code`, `error`, `retryAfter` and `fields`; nothing processed.',
  burst: 'Replies of `status` (503) without a code.',
  'not-json': 'Status 200 with a text page.',
  'signed-out': 'The session ends: 401 from here on.',
  'account-switch': 'The session belongs to the account `to`, without a sign-in request.',
} as const;
