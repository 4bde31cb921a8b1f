import { readGlobal } from './globals.ts';
import { pageTaskServices, savedVideoUrl, type TaskLike } from './task-presentation.ts';

/** Decides which addresses a player may open: the page's own origin directly, and other HTTPS addresses through the cloud. */

const pageOrigin = (): string => (globalThis as { location?: { origin: string } }).location?.origin ?? '';

const parsed = (address: string, base: string): URL | null => (URL.canParse(address, base) ? new URL(address, base) : null);

export function safePlaybackVideoUrl(address: unknown, origin: string = pageOrigin()): string {
  const text = typeof address === 'string' ? address.trim() : '';
  if (!text) return '';
  // Anything without a web scheme is a path of this origin, whatever else it may look like ("//host", "javascript:").
  const url = /^https?:\/\//i.test(text)
    ? parsed(text, origin)
    : parsed(`${origin}${text.startsWith('/') ? '' : '/'}${text}`, origin);
  if (!url) return '';
  if (url.origin !== origin) {
    if (url.protocol !== 'https:') return '';
    const relay = new URL('/api/derodo-download', origin);
    relay.searchParams.set('url', url.href);
    relay.searchParams.set('inline', '1');
    return relay.href;
  }
  if (/^\/v1\/videos\/[^/]+\/content$/.test(url.pathname)) url.pathname = `/api/derodo${url.pathname}`;
  if (url.pathname === '/api/derodo-download') url.searchParams.set('inline', '1');
  return url.href;
}

interface PlayableTask extends TaskLike {
  channel?: unknown;
  videoUrl?: unknown;
  localVideoUrl?: unknown;
  mediaExpired?: unknown;
}

/** The address under which a task's video plays, or an empty text. */
export function taskPlaybackUrl(task: PlayableTask, origin: string = pageOrigin()): string {
  const services = pageTaskServices();
  const saved = savedVideoUrl(task, services);
  if (saved) return safePlaybackVideoUrl(saved, origin);
  const delivery = services.upscale?.primary?.(task);
  if (delivery) return delivery.status === 'succeeded' ? safePlaybackVideoUrl(delivery.contentUrl, origin) : '';
  if (task.mediaExpired && task.localVideoUrl) return safePlaybackVideoUrl(task.localVideoUrl, origin);
  // Use the cloud's own address if possible, because a supplier's address may have expired.
  if (task.channel === 'derodo' && task.parentTaskId)
    return new URL(`/api/user/tasks/${encodeURIComponent(String(task.parentTaskId))}/content`, origin).href;
  const library = readGlobal<{ isLocal?(): boolean }>(globalThis, 'rozudovuLibrary');
  if (task.localVideoUrl && library?.isLocal?.()) return parsed(String(task.localVideoUrl), origin)?.href ?? '';
  return safePlaybackVideoUrl(task.videoUrl, origin);
}

/** Returns the id of the task whose video an address of this origin serves, or an empty text. */
export function taskIdFromUserContentUrl(address: unknown, base: string = pageOrigin()): string {
  const url = typeof address === 'string' && address ? parsed(address, base) : null;
  if (!url || url.origin !== new URL(base).origin) return '';
  const id = /^\/api\/user\/tasks\/([^/]+)\/content\/?$/.exec(url.pathname)?.[1] ?? '';
  try {
    return decodeURIComponent(id);
  } catch {
    return '';
  }
}
