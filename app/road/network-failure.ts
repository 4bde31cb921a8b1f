/** Explains a network error to the user. */
export type NetworkCategory =
  'dns' | 'proxy' | 'tls' | 'protocol' | 'timeout' | 'suspended' | 'offline' | 'connection' | 'cancelled' | 'unknown';

export interface NetworkFailure {
  code: string;
  category: NetworkCategory;
  reason: string;
}

/** Attached to the error of a failed cloud request, for the message to the user. Support finds the log entry by `id`. */
export interface ConnectionDiagnostic extends NetworkFailure {
  id: string;
}

/** The first match counts. So a refused proxy connection is reported as the proxy's failure, not the cloud's. */
const CATEGORIES: readonly [RegExp, NetworkCategory, string][] = [
  [/NAME_NOT_RESOLVED|DNS_|ENOTFOUND|EAI_AGAIN/, 'dns', '云端域名解析失败'],
  [/PROXY_|TUNNEL_/, 'proxy', '系统代理连接失败'],
  [/CERT_|SSL_|TLS_/, 'tls', '安全连接或证书校验失败'],
  [/HTTP2_|QUIC_/, 'protocol', '网络协议连接中断'],
  [/TIMED_OUT|TIMEOUT|ETIMEDOUT/, 'timeout', '云端连接超时'],
  [/^ERR_NETWORK_IO_SUSPENDED$/, 'suspended', '系统网络请求已暂停'],
  [/INTERNET_DISCONNECTED|NETWORK_CHANGED/, 'offline', '网络已断开或发生切换'],
  [/CONNECTION_|ECONN/, 'connection', '云端连接被中断或拒绝'],
  [/ABORTED/, 'cancelled', '请求已取消'],
];

const KNOWN_CODE = /\b(?:ERR_[A-Z0-9_]+|ECONNRESET|ECONNREFUSED|ETIMEDOUT|ENOTFOUND|EAI_AGAIN)\b/;

interface ErrorLike {
  name?: unknown;
  message?: unknown;
  code?: unknown;
  cause?: { code?: unknown } | null;
}

export function networkFailure(error: unknown): NetworkFailure {
  const { name, message, code, cause } = (error ?? {}) as ErrorLike;
  const text = [code, cause?.code, message].filter(part => part !== undefined && part !== null).join(' ');
  const unnamed = name === 'TimeoutError' ? 'TIMEOUT' : name === 'AbortError' ? 'ABORTED' : 'UNKNOWN';
  const found = KNOWN_CODE.exec(text)?.[0] ?? unnamed;
  const [, category, reason] = CATEGORIES.find(([pattern]) => pattern.test(found)) ?? [
    null,
    'unknown' as const,
    '连接异常，尚未收到云端响应',
  ];
  return { code: found, category, reason };
}

export const diagnosticOf = (error: unknown): ConnectionDiagnostic | undefined =>
  (error as { connectionDiagnostic?: ConnectionDiagnostic } | null | undefined)?.connectionDiagnostic;
