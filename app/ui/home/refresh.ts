// The page is built with a link to an installer. If the cloud has published a newer one, the page offers that instead; if
// anything in the cloud's answer is doubtful, the page stays as it is.
import { objectOf } from '../../rules/records.ts';
import { compareVersions, isVersion } from '../../rules/releases.ts';

const LIMIT_MS = 10_000;

/** The normalized address of an installer, or '' if the address can't be trusted. */
function installerAddress(value: unknown): string {
  const url = new URL(String(value));
  const trusted = url.protocol === 'https:' && !url.username && !url.password && /\.exe$/i.test(url.pathname);
  return trusted ? url.href : '';
}

export async function refreshDownload(): Promise<void> {
  try {
    const reply = await fetch('/api/client-release', { cache: 'no-store', signal: AbortSignal.timeout(LIMIT_MS) });
    if (!reply.ok) return;
    const feed = objectOf(await reply.json());
    const { version, downloadUrl, sha256, bytes } = objectOf(feed['app']);
    if (feed['ok'] !== true || !isVersion(version) || !/^[0-9a-f]{64}$/.test(String(sha256))) return;
    if (!Number.isSafeInteger(bytes) || (bytes as number) < 1) return;
    const address = installerAddress(downloadUrl);
    const meta = document.querySelector('.download-meta');
    const edition = document.querySelector('.desktop-edition small');
    if (!address || !meta || !edition) return;
    const shown = /v(\d+\.\d+\.\d+)/.exec(meta.textContent)?.[1];
    // The same version may have been built and published again.
    if (shown && compareVersions(version, shown) < 0) return;

    for (const link of document.querySelectorAll<HTMLAnchorElement>('a[data-download]')) {
      link.href = address;
      link.title = `SHA-256: ${sha256}`;
      link.removeAttribute('aria-disabled');
    }
    meta.textContent = `Windows 10 / 11 · 64 位 · v${version} · ${((bytes as number) / 2 ** 20).toFixed(1)} MB`;
    edition.textContent = `v${version} · Windows 10 / 11 x64`;
  } catch {
    // Without the cloud's answer, the links that the page was built with still work.
  }
}
