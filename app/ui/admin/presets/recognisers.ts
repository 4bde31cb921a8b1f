// These functions recognise the known providers by their address. Some also check the call configuration.
import {
  CAIGOU_BASE_URL,
  LINGHUI_HOSTS,
  VINTED_BASE_URL,
  WANXIANG_BASE_URL,
  WANZHOU_BASE_URL,
} from '../../../rules/upstream-addresses.ts';
import type { ModelCallConfig, UpstreamProvider } from '../../../rules/video-models.ts';

interface Connection {
  baseUrl: string;
}

export const withoutEndSlashes = (text: string): string => text.replace(/\/+$/, '');
export const isPlainAddress = (url: URL): boolean => !(url.username || url.password || url.search || url.hash);
/**
 * Text that can't be parsed gives an empty host instead of an exception, so the recognisers can be
 * called with unfinished input.
 */
const hostOf = (address: string) => URL.parse(address)?.hostname ?? '';
/**
 * Both forms occur: the options leave the version out of a path when the address already ends in
 * it.
 */
const isOneOf = (path: string | undefined, prefix: string, bare: string) => path === bare || path === prefix + bare;

export const isCaigouProvider = (baseUrl: string): boolean => hostOf(baseUrl) === hostOf(CAIGOU_BASE_URL);
export const isCaigouVideoCall = ({ baseUrl }: Connection, call: ModelCallConfig = {}): boolean =>
  isCaigouProvider(baseUrl) && isOneOf(call.create_path, '/api/v1', '/videos');

export const isLinghuiProvider = (baseUrl: string): boolean => LINGHUI_HOSTS.includes(hostOf(baseUrl));

/**
 * The dots in front make whole labels match, so the host itself and its subdomains pass, but not a
 * longer name with the same ending.
 */
export const isVintedProvider = (baseUrl: string): boolean => `.${hostOf(baseUrl)}`.endsWith(`.${hostOf(VINTED_BASE_URL)}`);
export const isVintedRozudovuCall = ({ baseUrl }: Connection, call: ModelCallConfig = {}): boolean =>
  isVintedProvider(baseUrl) && isOneOf(call.create_path, '/v1', '/videos');

export function usesVintedRozudovuCatalog({ apiBaseUrl, providerOptions }: UpstreamProvider): boolean {
  if (isVintedRozudovuCall({ baseUrl: apiBaseUrl }, providerOptions?.default_model_config)) return true;
  return isVintedProvider(apiBaseUrl) && isOneOf(providerOptions?.models_path, '/v1', '/catalog');
}

export function isWanzhouProvider(value: string): boolean {
  const url = URL.parse(value);
  // An origin covers protocol, host and port and has no slash at its end, so the constant must be
  // written in that form to match.
  return url?.origin === WANZHOU_BASE_URL && url.pathname === '/' && isPlainAddress(url);
}

/** The path that a create request reaches on the Wanxiang origin; undefined when it goes anywhere else. */
export function pathAtWanxiang(baseUrl: string, createPath: string): string | undefined {
  const base = URL.parse(baseUrl);
  // Joined as text, so a path in the base address stays in front: a base ending in '/api' and the
  // path '/v1' reach '/api/v1'.
  const target = URL.parse(withoutEndSlashes(baseUrl) + createPath);
  // The target's origin is tested too, because a create path without a slash at its start could
  // lengthen the host or add a port.
  const there = base?.origin === WANXIANG_BASE_URL && isPlainAddress(base) && target?.origin === WANXIANG_BASE_URL;
  return there ? target.pathname : undefined;
}

export const WANXIANG_CREATE_PATH = '/api/v1/wanxiang/videos';

function postsTo({ baseUrl }: Connection, call: ModelCallConfig, path: string): boolean {
  const createPath = String(call.create_path ?? '');
  // A missing method counts as POST, the same default that the ready-made options use.
  const isPost = String(call.create_method ?? 'POST').toUpperCase() === 'POST';
  // Requires one slash at the start, not two, and no backslash, line break, '#' or '?'. URL
  // parsing turns backslashes into slashes, drops line breaks and keeps queries and fragments out
  // of the pathname, so without this pattern a differently written path could compare as equal.
  return isPost && /^\/(?!\/)[^\\\r\n#?]*$/.test(createPath) && pathAtWanxiang(baseUrl, createPath) === path;
}

export const isWanxiangVideoCall = (config: Connection, call: ModelCallConfig = {}): boolean =>
  postsTo(config, call, WANXIANG_CREATE_PATH);
export const isChaoshengVideoCall = (config: Connection, call: ModelCallConfig = {}): boolean =>
  postsTo(config, call, '/api/v1/open/videos') && call.request_config?.fixed?.channel === 'chaosheng';
