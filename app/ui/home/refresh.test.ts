/*
 * Runs `refreshDownload` on a tiny copy of the built page with a stubbed `fetch`, then compares
 * the link and both texts. The page is rebuilt before each test, so every case starts from v1.2.9.
 * Valid answers must change all of it, doubtful ones nothing.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { refreshDownload } from './refresh.ts';

const sha256 = 'a'.repeat(64);
/**
 * The size is exactly 173 × 2^20 bytes, hence 173.0 MB below. The ending .EXE shows that case
 * doesn't matter.
 */
const release = { version: '1.3.0', downloadUrl: 'https://download.test/Setup-1.3.0.EXE', sha256, bytes: 181_403_648 };
const SHIPPED = 'Windows 10 / 11 · 64 位 · v1.2.9 · 1.0 MB';

const refreshed = async (app: object, ok = true) => {
  vi.stubGlobal('fetch', async () => Response.json({ ok, app }));
  await refreshDownload();
  const links = [...document.querySelectorAll('a')].map(link => link.href);
  // The set merges equal addresses, so a single one in the result proves that both links agree.
  return [...new Set(links), document.querySelector('p')?.textContent, document.querySelector('small')?.textContent];
};

beforeEach(() => {
  const link = '<a data-download href="https://old.test/"></a>';
  document.body.innerHTML = `${link}<p class="download-meta">${SHIPPED}</p><div class="desktop-edition"><small>v1.2.9</small>${link}</div>`;
});

test('offers a newer installer that the cloud has published after the page was built', async () => {
  expect(await refreshed(release)).toEqual([
    release.downloadUrl,
    'Windows 10 / 11 · 64 位 · v1.3.0 · 173.0 MB',
    'v1.3.0 · Windows 10 / 11 x64',
  ]);
  expect(document.querySelector('a')?.title).toBe(`SHA-256: ${sha256}`);
});

// Each row spoils one field of a release that would otherwise be offered. 1.2.8 is well formed but
// older than the version shown.
test.each([
  { version: '1.2.8' },
  { version: '1.3' },
  { bytes: 0 },
  { sha256: undefined },
  { downloadUrl: 'https://download.test/Setup.zip' },
  { downloadUrl: 'http://download.test/Setup.exe' },
  { downloadUrl: 'https://somebody@download.test/Setup.exe' },
  { downloadUrl: 'Setup.exe' },
])('keeps the download link of the built page when the cloud answers %o', async doubt => {
  expect(await refreshed({ ...release, ...doubt })).toEqual(['https://old.test/', SHIPPED, 'v1.2.9']);
});
