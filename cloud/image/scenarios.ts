export const IMAGE_SCENARIOS = {
  'image.partial': '`count` pictures (1) fail, with `error`.',
  'image.config': 'The configuration has these `settings` in place of its own.',
  'image.unavailable': 'The service is switched off: a new job is refused, and nothing is paid.',
  'image.forget': 'The job is unknown.',
  'image.expired': 'The pictures have expired.',
  'image.no-ranges': 'Pictures answer a range with everything.',
  'image.signed-source': 'Pictures are answered with a signed address.',
} as const;
