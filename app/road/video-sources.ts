/**
 * Hosts from which a finished video may be read directly. The cloud names the video's address, but it could be wrong or deceived.
 * So an address is refused if its host isn't listed here, or if its path or query has an unexpected form. Another cloud may need
 * other hosts.
 */
export const SOURCE_HOSTS = {
  vendorStore: ['vendor-store.davedu.example'],
  kvzmEntries: ['kvzm-a.davedu.example', 'kvzm-b.davedu.example', 'kvzm-c.davedu.example'],
  jdCloudStore: ['jd-cloud-store.davedu.example'],
  objectFiles: ['object-files.davedu.example'],
  caigouResources: ['caigou.davedu.example'],
  canvasArtifacts: ['canvas-artifacts.davedu.example'],
  kontonyStore: ['kontony.davedu.example'],
  derodoDelivery: ['derodo-delivery.davedu.example'],
  miliObjects: ['mili.davedu.example'],
  vintedFiles: ['vinted.davedu.example'],
  videoApi: ['video-api.davedu.example'],
  resultRelay: ['results.davedu.example'],
} as const satisfies Record<string, readonly string[]>;

/** The only other host to which the hosts in `kvzmEntries` may redirect. */
export const KVZM_BUCKET = { origin: 'https://kvzm-store.davedu.example', name: 'kvzm' } as const;

/**
 * Because `rules` is a record over these keys, a new group in `SOURCE_HOSTS` doesn't compile until
 * it has a rule.
 */
type Provider = keyof typeof SOURCE_HOSTS;

/**
 * An address must pass each part that its rule has. Without `query`, any query is accepted;
 * without `most`, neither length nor fragment is checked.
 */
interface SourceRule {
  path: RegExp;
  query?: (query: URLSearchParams) => boolean;
  /** The longest address that is allowed. A rule with this limit also refuses addresses with a fragment. */
  most?: number;
}

/**
 * Accepts an empty query and repeated keys, so rules that need a key, or need it just once, must
 * check that as well.
 */
const only = (query: URLSearchParams, ...keys: string[]) => [...query.keys()].every(key => keys.includes(key));
/**
 * True if the key occurs exactly once and its value fits. The default form needs at least one
 * character: `sig=` fails, and so does `sig=a&sig=b`. The forms must bring their own anchors,
 * since `test` also accepts a match inside a longer value.
 */
const once = (query: URLSearchParams, key: string, form = /./s) => {
  const values = query.getAll(key);
  return values.length === 1 && form.test(values[0] ?? '');
};
const DIGITS = /^\d+$/;

/**
 * Apart from `vendorStore`, the path patterns are anchored at both ends, so nothing can stand
 * before or after the expected form. In `caigouResources`, `\1` requires the file name to repeat
 * the folder's 32 digits. Don't add the g flag to a pattern: `test` would then remember a position
 * between calls.
 */
const rules: Record<Provider, SourceRule> = {
  vendorStore: { path: /\.mp4$/i },
  kvzmEntries: { path: /^\/v\/[\w-]+\.[\w-]{43}$/, query: query => query.size === 0, most: 2048 },
  jdCloudStore: { path: /^\/prod-upload\/\d{4}-\d{2}-\d{2}\/[\w-]+\.mp4$/ },
  objectFiles: { path: /^\/dt_aicreative\/afts\/file\/[\w-]+$/ },
  caigouResources: {
    path: /^\/api\/public\/resources\/([0-9a-f]{32})\/file\/\1\.mp4$/,
    query: query => only(query, 'expires', 'signature') && !!query.get('expires') && !!query.get('signature'),
  },
  canvasArtifacts: {
    path: /^\/dream_maker\/user_\d+\/canvas\/[0-9a-f]{32}\/artifacts\/cgt_[0-9a-f]{32}\/art_[0-9a-f]{32}\.mp4$/,
  },
  kontonyStore: {
    path: /^\/kai\/result\/[0-9a-f]{32}\/[0-9a-f]{32}\.mp4$/,
    // The names in the list get the prefix `q-`, as in `q-sign-time`, whose value must be two
    // numbers such as `1;2`.
    query: query =>
      only(
        query,
        ...'sign-algorithm ak sign-time key-time header-list url-param-list'.split(' ').map(key => `q-${key}`),
        'q-signature',
      ) &&
      once(query, 'q-signature') &&
      /^\d+;\d+$/.test(query.get('q-sign-time') ?? ''),
    most: 4096,
  },
  derodoDelivery: {
    path: /^\/ac2\/[0-9a-f]{32,128}\.mp4$/,
    query: query =>
      only(query, ...'Algorithm Credential Date Expires Signature SignedHeaders'.split(' ').map(key => `X-Tos-${key}`)) &&
      once(query, 'X-Tos-Signature') &&
      !!query.get('X-Tos-Date') &&
      DIGITS.test(query.get('X-Tos-Expires') ?? ''),
    most: 4096,
  },
  miliObjects: { path: /^\/objects\/[0-9a-f]{32}$/, query: query => only(query, 'token') && once(query, 'token'), most: 4096 },
  vintedFiles: {
    path: /^\/v1\/videos\/[\w-]+\/file$/,
    query: query => only(query, 'sig', 'exp') && once(query, 'sig', /^[\w-]+$/) && once(query, 'exp', DIGITS),
    most: 4096,
  },
  videoApi: { path: /^\/v1\/videos\/[\w-]+\/content(?:\.mp4)?$/ },
  resultRelay: {
    path: /^\/video-results\/task-[0-9a-f-]{36}\/[0-9a-f]{64}\.mp4$/,
    // The pattern for `size` refuses zero, leading zeros and more than nine digits, so the
    // comparison after it gets a plain whole number of at most 999999999.
    query: query =>
      only(query, 'expires', 'size', 'signature') &&
      once(query, 'expires', /^\d{10}$/) &&
      once(query, 'size', /^[1-9]\d{0,8}$/) &&
      Number(query.get('size')) <= 300 * 1024 * 1024 &&
      once(query, 'signature', /^[0-9a-f]{64}$/),
    most: 1024,
  },
};

/**
 * True if one group lists the host and its rule accepts the rest of the address. Text that isn't a
 * URL gives false instead of an exception, so callers can pass on what they received.
 */
export function allowedSource(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const url = new URL(address);
  // The parser drops the default port, so `url.port` is empty for `:443`, while `:8443` is
  // refused.
  if (url.protocol !== 'https:' || url.username || url.password || url.port) return false;
  return (Object.keys(rules) as Provider[]).some(provider => {
    const { path, query, most } = rules[provider];
    // The host is compared exactly, so subdomains of a listed host don't match. The length is that
    // of the address as given, before parsing.
    return (
      (SOURCE_HOSTS[provider] as readonly string[]).includes(url.hostname) &&
      path.test(url.pathname) &&
      (!query || query(url.searchParams)) &&
      (!most || (address.length <= most && !url.hash))
    );
  });
}

/**
 * `allowedRedirect` uses this table twice: its keys are required, each exactly once, and they are
 * also allowed. A key added here is therefore demanded of every redirect to the bucket.
 */
const SIGNED_KEYS: Record<string, RegExp> = {
  'X-Amz-Algorithm': /^AWS4-HMAC-SHA256$/,
  'X-Amz-Signature': /^[0-9a-f]{64}$/,
  'X-Amz-Date': /^\d{8}T\d{6}Z$/,
  'X-Amz-Expires': DIGITS,
  'X-Amz-Credential': /./s,
  'X-Amz-SignedHeaders': /^host$/,
};

/** A redirect may change the host only from `kvzmEntries` to `KVZM_BUCKET`, and only with a complete signature. */
export function allowedRedirect(from: URL, to: URL): boolean {
  // Within one origin the target must pass the same rules as an address that the cloud names.
  if (to.origin === from.origin) return allowedSource(to.href);
  const query = to.searchParams;
  // The last condition refuses repeated keys, which `only` lets through. With the six signed keys
  // and `x-id` twice, the set has 7 names but the query has 8 entries.
  return (
    (SOURCE_HOSTS.kvzmEntries as readonly string[]).includes(from.hostname) &&
    allowedSource(from.href) &&
    to.origin === KVZM_BUCKET.origin &&
    !to.username &&
    !to.password &&
    !to.hash &&
    to.href.length <= 4096 &&
    new RegExp(`^/${KVZM_BUCKET.name}/m/\\d{10}/vid_[0-9a-f]{32}\\.mp4$`).test(to.pathname) &&
    Object.entries(SIGNED_KEYS).every(([key, form]) => once(query, key, form)) &&
    only(query, ...Object.keys(SIGNED_KEYS), 'response-content-disposition', 'response-content-type', 'x-id') &&
    new Set(query.keys()).size === query.size
  );
}
