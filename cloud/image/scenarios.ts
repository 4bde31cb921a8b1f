/**
 * Maps the name of each image scenario to a sentence that tells what the cloud does differently
 * once it is armed; `as const` keeps the names as literal types.
 */
export const IMAGE_SCENARIOS = {
  'image.partial': '`count` (1) pictures of the job fail with `error`.',
  'image.config': 'The given `settings` replace those of the configuration.',
  'image.unavailable': 'The service is switched off: a new job is refused, and nothing is paid.',
  'image.forget': "The cloud says that it doesn't know the job.",
  'image.expired': 'The pictures have expired.',
  'image.no-ranges': 'A picture is sent whole although a part was asked for.',
  'image.signed-source': 'The reply has a signed address of the picture instead of the picture.',
} as const;
