/**
 * Maps the name of each simulated transport fault to a sentence that says what becomes of the
 * request and its reply. The point that differs most between the entries is whether the request is
 * processed before things go wrong, because that decides if its effects exist although the caller
 * saw a failure. `as const` keeps the names and texts as literal types.
 */
export const TRANSPORT_SCENARIOS = {
  hold: 'The request is processed; the reply waits for release() or `ms`.',
  'drop-before': 'The connection breaks before the request is processed.',
  'drop-after': 'The request is processed and charged. Then the connection breaks before the first byte of the reply.',
  'cut-body': "The connection breaks after half of the reply's body, or after `at` bytes of it.",
  'slow-body': "The reply's body arrives at `rate` (1000) bytes a second.",
  'silent-body': "The reply's headers arrive, but its body never does.",
  refuse: "The request is refused with `status`, `code`, `error`, `retryAfter` and `fields`, and isn't processed.",
  burst: "The request isn't processed. The reply has `status` (503) and a text without an error code.",
  'not-json': "The request isn't processed. The reply is a web page with status 200.",
  'signed-out': 'The session ends. Requests that need one are answered with 401 from now on.',
  'account-switch': 'From now on the session belongs to the account `to`, although nobody has signed in.',
} as const;
