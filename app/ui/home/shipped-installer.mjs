// Writes the installer that the download site offers into its page. The page keeps it for as long as the cloud names no newer one.

/** `release` is the record of a published installer; a page built without one offers none until the cloud does. */
export function withInstaller(html, release) {
  const address = release ? `href="${release.downloadUrl}" title="SHA-256: ${release.sha256}"` : 'aria-disabled="true"';
  const size = release ? (release.bytes / 2 ** 20).toFixed(1) : '';
  return html
    .replaceAll('href="{{address}}"', address)
    .replace('{{ · v version · size MB}}', release ? ` · v${release.version} · ${size} MB` : ' · 安装包准备中')
    .replace('{{v version · }}', release ? `v${release.version} · ` : '');
}
