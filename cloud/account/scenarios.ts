/**
 * Maps the names of sign-in and payment scenarios to sentences on their effects; `as const` keeps
 * the keys and texts as literal types.
 */
export const ACCOUNT_SCENARIOS = {
  'auth.wrong-password': 'A password is refused as wrong, at a sign-in or when the user changes it.',
  'auth.incomplete': 'The reply about the signed-in user has `authenticated: true`, but no `username`.',
  'payment.paid': 'The order is paid at the next check.',
  'payment.closed': 'The order is closed at the next check.',
  'payment.expired': 'The order has expired at the next check.',
  'payment.unknown': "The gateway doesn't know what became of the order.",
} as const;
