/**
 * Pairs the key of each studio or model scenario with a sentence on what happens in it, with
 * parameters in backticks and sample values, such as 60 000 for `ms`. The entries are plain text
 * and carry out nothing themselves; `as const` makes them readonly.
 */
export const STUDIO_SCENARIOS = {
  'studio.code': 'A new request ends with `code` (upstream_rejected) and `details`; the outcome is stored and costs nothing.',
  'studio.partial': 'A split fails, because its shots cover only the first `characters` (half of the text).',
  'studio.cut-output': 'The output of a split breaks off for `reason` (transport_error) after `characters` (half of the text).',
  'studio.rewrite':
    'The caller must refuse the answer: it has changed text, invented quotes, or an empty screenplay or description.',
  'studio.slow': 'The model works for `ms` (60 000) of the cloud’s time.',
  'studio.forget': "The cloud says that it doesn't know a request whose result is read.",
  'models.changed': "The account's reasoning model is changed elsewhere, just before the settings are read.",
} as const;
