/** The program's general error class, and the replies with which the program itself, not the cloud, refuses a request. */

export interface FailureFields {
  status?: number;
  code?: string;
  /** Technical text, not meant for the customer. */
  detail?: string;
  retryAfterMs?: number;
  /** False if nothing was sent that could cost money. */
  videoSubmitted?: boolean;
  preSubmitValidation?: boolean;
  /** The request may have been accepted. Look it up by its own key, and never send it again. */
  submissionOutcomeUnknown?: boolean;
  cause?: unknown;
}

export class Failure extends Error {
  declare status?: number;
  declare code?: string;
  declare detail?: string;
  declare retryAfterMs?: number;
  declare videoSubmitted?: boolean;
  declare preSubmitValidation?: boolean;
  declare submissionOutcomeUnknown?: boolean;

  constructor(message: string, fields: FailureFields = {}) {
    const { cause, ...rest } = fields;
    super(message, cause === undefined ? undefined : { cause });
    this.name = 'Failure';
    Object.assign(this, rest);
  }
}

export function messageOf(error: unknown, fallback = ''): string {
  // An error of an embedded page is no instance of this page's `Error`.
  const text = typeof error === 'object' && error !== null && 'message' in error ? error.message : error;
  return (typeof text === 'string' && text) || fallback;
}

const reply = (status: number, body: object): Response =>
  Response.json(body, { status, headers: { 'Cache-Control': 'no-store' } });

export const refuse = (status: number, error: string, more?: object): Response => reply(status, { ok: false, error, ...more });

/**
 * Refuses a paid request before it is sent, so the page can treat its task as unpaid. If an earlier submission must still be
 * looked up, pass `reconciliation_required: true`: then the reply doesn't say whether anything was sent.
 */
export function refuseSubmission(status: 409 | 422 | 426, code: string, error: string, more: object = {}): Response {
  const undecided = 'reconciliation_required' in more && more.reconciliation_required === true;
  const sent = undecided ? {} : { video_submitted: false, pre_submit_validation: true };
  return reply(status, { ok: false, code, error, ...sent, ...more });
}
