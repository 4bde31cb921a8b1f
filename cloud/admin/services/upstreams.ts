// Stands in for the upstream services that the administration asks. None is really called, so a digest of each key is enough. A
// key that contains "invalid" counts as rejected by its service.
import { createHash } from 'node:crypto';
import { type DiscoveredModel, KEY_NEEDED_AGAIN } from '../../../app/rules/video-models.ts';
import { type Call, Refusal, text } from '../../core/http.ts';
import { invalid } from '../common.ts';

/**
 * The text of the key is gone once `keyIn` returns. Whatever later code needs to know about it,
 * such as `rejected`, must be worked out there, since it cannot be recovered from the digest.
 */
export interface KeptKey {
  digest: string;
  maskedKey: string;
  rejected: boolean;
}

export const digestOf = (value: string): string => createHash('sha256').update(value).digest('hex');

/** Returns undefined for an empty field. */
export function keyIn(value: unknown): KeptKey | undefined {
  // The limit given is 8193, one above the longest permitted key, so that the next check can still
  // notice a key that is too long.
  const key = text(value, 8193);
  if (key.length > 8192) throw invalid('密钥过长');
  if (!key) return undefined;
  // A 16-character key ending in "wxyz" is shown as `********wxyz`. A 15-character key is shown as
  // asterisks alone, because four characters would reveal too much of a short key.
  return { digest: digestOf(key), maskedKey: `********${key.length >= 16 ? key.slice(-4) : ''}`, rejected: /invalid/i.test(key) };
}

/**
 * `URL.parse` returns null for text it cannot read instead of throwing, hence the `!url` test. The
 * result is the address as typed, not the normalized form of the parsed URL.
 */
export function addressIn(value: unknown): string {
  const address = text(value, 2048);
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password)
    throw invalid('地址须为不含账号密码的 HTTPS 或 HTTP 地址');
  return address;
}

/**
 * An origin is scheme, host and port. A changed path therefore still matches, while a change from
 * https to http or to another port does not.
 */
export const sameOrigin = (one: string, other: string): boolean => URL.parse(one)?.origin === URL.parse(other)?.origin;

/** The key for an address: the typed one, or the stored one if it was entered for the same origin. */
export function keyFor(
  address: string,
  typed: unknown,
  stored: { address: string; key?: KeptKey } | undefined,
  refusal = KEY_NEEDED_AGAIN,
): KeptKey | undefined {
  const key = keyIn(typed);
  // A typed key wins over the stored one. If there is neither, the result is undefined, and the
  // caller decides whether that is an error; a disabled service, for example, may go without.
  if (key || !stored?.key) return key;
  if (!sameOrigin(stored.address, address)) throw invalid(refusal, 'key_required');
  return stored.key;
}

/**
 * The comparison is strict, so the type counts too: "3" does not match 3, and a missing field does
 * not match revision 0. The client must send back the value in the form in which it was given out.
 */
export function requireRevision(call: Call, revision: unknown, field = 'revision'): void {
  if (call.body[field] !== revision)
    throw new Refusal(409, '内容已被其他管理员修改，请刷新后重试', { code: 'revision_conflict' });
}

/** Throws if the simulated service is down or rejects the key. */
export function askUpstream(call: Call, key: KeptKey | undefined): void {
  // The outage is tested before the key, so while it lasts a rejected key is also answered with
  // `upstream_unreachable`.
  if (call.scenario('upstream.down'))
    throw new Refusal(424, '对方平台暂时没有响应，请稍后重试', { code: 'upstream_unreachable' });
  if (key?.rejected) throw new Refusal(424, '对方平台不接受这个密钥，请核对后重试', { code: 'upstream_rejected' });
}

/**
 * Both ends are included: `seconds(4, 15)` has 15 - 4 + 1 = 12 entries, from 4 to 15.
 */
const seconds = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => from + index);

export const CHANNELS = [
  { id: 'standard', name: '标准通道' },
  { id: 'priority', name: '优先通道' },
];

/**
 * The provider's name appears in the display names but not in the ids, so two providers offer
 * models with the same ids. Resolutions come either as plain strings or as objects with a label,
 * and a reader has to accept both forms.
 */
export function upstreamModels(provider: string, channel?: string): DiscoveredModel[] {
  const videos: DiscoveredModel[] = [
    {
      id: 'motion-3-pro',
      name: `${provider} 3.0 专业版`,
      durations: seconds(4, 15),
      ratios: ['16:9', '9:16', '1:1', '21:9'],
      resolutions: ['720p', '1080p'],
      max_images: 9,
      max_videos: 3,
      max_audios: 3,
    },
    {
      id: 'motion-3-fast',
      name: `${provider} 3.0 极速版`,
      durations: [5, 10],
      ratios: ['16:9', '9:16'],
      resolutions: ['720p'],
      max_images: 4,
      max_videos: 0,
      max_audios: 0,
    },
    {
      id: 'motion-frames',
      name: `${provider} 首尾帧`,
      durations: [5, 10, 15],
      ratios: ['16:9', '9:16', '1:1'],
      resolutions: [{ resolution: '4kpp', label: '4K' }],
      max_images: 2,
      requires_media: true,
      supportsFirstFrame: true,
      supportsLastFrame: true,
    },
  ];
  // Without a channel the answer holds video models alone, and they carry no `type`. With one, an
  // image model joins the list, so each entry then states its type and channel.
  if (!channel) return videos;
  // All the video models of one reply share this object, so changing it through one of them would
  // change the others.
  const providerCallConfig = { request_config: { fixed: { channel } } };
  return [
    ...videos.map(model => ({ ...model, type: 'video', channel, providerCallConfig })),
    { id: 'still-2', name: `${provider} 图像 2.0`, type: 'image', channel },
  ];
}

export const UPSTREAM_TEXT_MODELS = ['reason-pro', 'reason-fast', 'writer-long', 'reason-mini', 'story-max'];

export const UPSCALE_MODELS = [
  { id: 'clear-standard', name: '标准超分', resolutions: ['1080p'] },
  { id: 'clear-pro', name: '精细超分', resolutions: ['1080p', '2k', '4k'] },
];
