export const ACCOUNT_SCENARIOS = {
  'auth.wrong-password': 'A refusal that says nothing about the session.',
  'auth.incomplete': '200 and `authenticated: true`, but no `username`.',
  'payment.paid': 'The order is paid at the next check.',
  'payment.closed': 'The order is closed at the next check.',
  'payment.expired': 'The order has expired at the next check.',
  'payment.unknown': "The gateway doesn't know what became of the order.",
} as const;
