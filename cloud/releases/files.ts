import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { DOWNLOAD_CDN } from '../../app/rules/releases.ts';
import type { Armed, ScenarioName } from '../core/scenarios.ts';
import { serveFile } from '../media/media.ts';

/** Each name in the path begins with a letter or a digit. So none is "..", and the path can't lead out of the release folder. */
const RELEASE_FILE = /^\/(?:desktop-updates|releases)(?:\/[A-Za-z0-9][A-Za-z0-9._-]*)+$/;

export const isReleaseFile = (path: string): boolean => RELEASE_FILE.test(path);

/** Serves a file that the release tool has written, such as an installer or a page bundle. No sign-in is needed. */
export async function releaseFile(
  folder: string | undefined,
  request: Request,
  url: URL,
  take: (name: ScenarioName) => Armed | undefined,
): Promise<Response> {
  const redirect = url.origin === DOWNLOAD_CDN ? undefined : take('release.redirect');
  if (redirect) {
    const location = String(redirect.options.to ?? `${DOWNLOAD_CDN}${url.pathname}`);
    return new Response(null, { status: 302, headers: { Location: location } });
  }
  const path = folder && isReleaseFile(url.pathname) ? join(folder, url.pathname) : undefined;
  const found = path ? await stat(path).catch(() => undefined) : undefined;
  if (!path || !found?.isFile()) return new Response('Not found', { status: 404, headers: { 'Content-Type': 'text/plain' } });
  const type = path.endsWith('.json') ? 'application/json' : 'application/octet-stream';
  const tag = `${found.ino}-${found.mtimeMs}-${found.size}`;
  const file = { path, type, tag, size: found.size, modified: Math.floor(found.mtimeMs / 1000) * 1000 };
  return serveFile(request, file, { ranges: !take('release.no-ranges') });
}
