/**
 * Describes, by name, the faults that can be armed for release files.
 */
export const RELEASE_SCENARIOS = {
  'release.no-ranges': 'A file of a release is sent whole although a part was asked for.',
  'release.redirect': "The address of a release's file redirects to the download CDN, or to `to`.",
} as const;
