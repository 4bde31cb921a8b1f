/**
 * Lists the upstream conditions that can be armed on the simulated cloud.
 */
export const SERVICE_SCENARIOS = {
  'upstream.down': 'Upstream services do not answer when the administration asks for models, a test picture or a balance.',
  'upstream.balance': 'The platform whose balance is checked has the raw balance `value` from now on.',
} as const;
