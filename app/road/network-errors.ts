/**
 * Node has many names for the same network error. This file turns them into one set of codes. The rest of the program uses these
 * codes, for example to decide whether to repeat a read and which text to show to the user.
 */
const CODES: readonly [RegExp, string][] = [
  [/^ERR_[A-Z]+_/, ''],
  [/^(?:ECONNRESET|ECONNREFUSED|ETIMEDOUT|ENOTFOUND|EAI_AGAIN)$/, ''],
  [/^EPIPE$/, 'ERR_CONNECTION_CLOSED'],
  [/^ECONNABORTED$/, 'ERR_CONNECTION_ABORTED'],
  [/^(?:ENETUNREACH|ENETDOWN)$/, 'ERR_INTERNET_DISCONNECTED'],
  [/^(?:EHOSTUNREACH|EHOSTDOWN|EADDRNOTAVAIL)$/, 'ERR_ADDRESS_UNREACHABLE'],
  [/^UND_ERR_(?:CONNECT|HEADERS|BODY)_TIMEOUT$/, 'ERR_CONNECTION_TIMED_OUT'],
  [/^UND_ERR_(?:PRX_TLS|PRX_CONN|SOCKS5)/, 'ERR_PROXY_CONNECTION_FAILED'],
  [/^(?:CERT_HAS_EXPIRED|CERT_NOT_YET_VALID)$/, 'ERR_CERT_DATE_INVALID'],
  [/^CERT_REVOKED$/, 'ERR_CERT_REVOKED'],
  [/SELF_SIGNED_CERT|^UNABLE_TO_|^CERT_(?:UNTRUSTED|CHAIN)|^INVALID_CA$/, 'ERR_CERT_AUTHORITY_INVALID'],
  [/^CERT_/, 'ERR_CERT_INVALID'],
  [/^EPROTO$/, 'ERR_SSL_PROTOCOL_ERROR'],
];

const codeOf = (error: unknown): string => String((error as { code?: unknown } | null | undefined)?.code ?? '');

/** What broke off: the wait for a reply, or a body with or without an announced length. */
export type Progress = 'no-reply' | 'sized-body' | 'chunked-body';

const BROKEN: Record<Progress, string> = {
  'no-reply': 'ERR_EMPTY_RESPONSE',
  'sized-body': 'ERR_CONTENT_LENGTH_MISMATCH',
  'chunked-body': 'ERR_INCOMPLETE_CHUNKED_ENCODING',
};

export function networkError(cause: unknown, progress: Progress, throughProxy = false): Error {
  // When several addresses of one host have failed, the first error tells enough.
  const first = cause instanceof AggregateError ? (cause.errors[0] ?? cause) : cause;
  // This error holds data that the server sent. The data may be secret, so the error isn't passed on.
  if ((first as Error | undefined)?.name === 'HTTPParserError') {
    return Object.assign(new Error('ERR_INVALID_HTTP_RESPONSE'), { code: 'ERR_INVALID_HTTP_RESPONSE' });
  }
  const own = codeOf(first) || codeOf((first as Error | undefined)?.cause);
  let code: string;
  if (own === 'ERR_TLS_CERT_ALTNAME_INVALID') code = 'ERR_CERT_COMMON_NAME_INVALID';
  else if (/^UND_ERR_(?:SOCKET|INFO|RES_CONTENT_LENGTH_MISMATCH)$/.test(own)) code = BROKEN[progress];
  else if (throughProxy && own === 'ECONNREFUSED') code = 'ERR_PROXY_CONNECTION_FAILED';
  else if (throughProxy && own === 'UND_ERR_ABORTED') code = 'ERR_TUNNEL_CONNECTION_FAILED';
  else {
    const known = CODES.find(([pattern]) => pattern.test(own));
    code = known ? known[1] || own : 'ERR_FAILED';
  }
  return Object.assign(new Error(code, { cause }), { code });
}
