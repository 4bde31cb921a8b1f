export const SERVICE_SCENARIOS = {
  'upstream.down': 'The upstream service that the administration asks for models, a test picture or a balance gives no answer.',
  'upstream.balance': 'The platform whose balance is checked has the raw balance `value` from now on.',
} as const;
