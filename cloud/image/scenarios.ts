export const IMAGE_SCENARIOS = {
  'image.partial': '`count` pictures (1) fail, with `error`.',
  'image.forget': 'The job is unknown.',
  'image.expired': 'The pictures have expired.',
  'image.no-ranges': 'Pictures answer a range with everything.',
  'image.signed-source': 'Pictures are answered with a signed address.',
} as const;
