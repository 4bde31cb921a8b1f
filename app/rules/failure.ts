/** The program's one error class, and the one form in which the main process refuses a request by itself. */

export interface FailureFields {
  status?: number;
  code?: string;
  /** For the log and for support, never for the customer. */
  detail?: string;
  retryAfterMs?: number;
  /** False says that nothing was sent that could cost money. */
  videoSubmitted?: boolean;
  preSubmitValidation?: boolean;
  /** The request may have been accepted: look it up by its own key, never send it anew. */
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

/** The text of whatever was thrown. */
export function messageOf(error: unknown, fallback = ''): string {
  // An error of an embedded page is no instance of this page's `Error`.
  const text = typeof error === 'object' && error !== null && 'message' in error ? error.message : error;
  return (typeof text === 'string' && text) || fallback;
}

const reply = (status: number, body: object): Response =>
  Response.json(body, { status, headers: { 'Cache-Control': 'no-store' } });

export const refuse = (status: number, error: string, more?: object): Response => reply(status, { ok: false, error, ...more });

/**
 * Refuses a paid request before it left: the page may then keep the task unpaid. Where an earlier submission still has to
 * be looked up, pass `reconciliation_required: true`; nothing is then said about what was sent.
 */
export function refuseSubmission(status: 409 | 422 | 426, code: string, error: string, more: object = {}): Response {
  const undecided = 'reconciliation_required' in more && more.reconciliation_required === true;
  const sent = undecided ? {} : { video_submitted: false, pre_submit_validation: true };
  return reply(status, { ok: false, code, error, ...sent, ...more });
}
