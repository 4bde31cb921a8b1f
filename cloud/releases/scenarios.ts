export const RELEASE_SCENARIOS = {
  'release.no-ranges': 'A file of a release is sent whole although a part was asked for.',
  'release.redirect': 'A file of a release lies on the download CDN, or at the address `to`.',
} as const;
