export const STUDIO_SCENARIOS = {
  'studio.code': 'A new request ends with `code` (upstream_rejected) and `details`; the outcome is stored and costs nothing.',
  'studio.partial': 'A split covers only the shots within the first `characters` (half of the text).',
  'studio.cut-output': 'The output of a split breaks off for `reason` (transport_error) after `characters` (half of the text).',
  'studio.rewrite': 'An answer that its caller must refuse: changed text, invented quotes, an empty screenplay or description.',
  'studio.slow': 'The model works for `ms` (60 000) of the cloud’s time.',
  'studio.forget': 'A request that is read again is unknown.',
  'models.changed': 'Somebody else has switched the reasoning model before this reading of the settings.',
} as const;
