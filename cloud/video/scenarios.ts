/**
 * Maps the name of each scenario to a sentence on what it changes in the cloud's answers. The
 * table only describes: the effect lies in the handlers, which ask for a scenario by its name, as
 * in call.scenario('video.fail', { key }), and then read its options. So a name here, or an option
 * in backticks, must stay the same string as in the handler that reads it. For instance, the
 * submission handler reads `ms`, `fails` and `noId` of 'video.reconcile', and takes 8000 if `ms`
 * is absent. With `as const`, names and texts are read-only literals for the type checker.
 */
export const VIDEO_SCENARIOS = {
  'catalog.progressive': 'The catalog comes in groups. The group `failGroup` answers 500, and the group `missing` has no models.',
  'catalog.changed': 'The prices and the place of the first model change before the catalog is read.',
  'video.capacity':
    'A submission is refused for lack of capacity, with `code` and `status`. It may be sent again with the same key.',
  'video.uncertain': 'A submission gets a 503, which leaves open whether the task exists. It does, except with `created: false`.',
  'video.reconcile':
    'The outcome of an accepted submission is unclear for `ms`. With `fails`, it then fails. With `noId`, the reply has no id.',
  'video.no-id': 'A submission is accepted, but the reply has no task id.',
  'video.fail': 'The task fails with `error` and is refunded. With `atOnce`, it has failed already in the first reply.',
  'video.pending': "The task's video isn't ready for another `ms`.",
  'video.no-address': 'The task is finished, but has no video address.',
  'video.gone': 'The cloud no longer has the video. `as` gives the reason: deleted, expired or unavailable.',
  'video.archived':
    'The task is older than a day: its status has no video address. With `withoutAddress`, the history has none either.',
  'video.lookup': 'The lookup of a submission by its key answers `state`. Without `state`, it answers 404.',
  'video.upscale':
    'The task has an upscale job with `status` and `attempt`. With `unsettled`, it is listed neither as a job nor as inactive.',
  'video.signed-source':
    'The reply has a signed address, not the video. Faults for `broken`: expired, redirected, type, range, member (an extra field).',
  'video.retag': 'From now on the video has other bytes and another ETag.',
  'video.large': 'The video is a playable file of `bytes` bytes.',
  'history.echo': 'The reply to a deletion leaves out one id and one key.',
  'history.pages':
    'The history repeats its cursor. With `mixed`, it also has tasks of other sources. With `missing`, it has no list.',
  receipt: "The receipt for a saved video isn't accepted. When read, it has the given `savedTaskId`, or `eligible: false`.",
} as const;
