// The build puts the link to the newest installer into the download page. `refresh.ts` replaces it when there is a newer one.

/** `release` is the record of a published installer. Without a record, the page says that the installer isn't ready yet. */
export function withInstaller(html, release) {
  const address = release ? `href="${release.downloadUrl}" title="SHA-256: ${release.sha256}"` : 'aria-disabled="true"';
  const size = release ? (release.bytes / 2 ** 20).toFixed(1) : '';
  return html
    .replaceAll('href="{{address}}"', address)
    .replace('{{ · v version · size MB}}', release ? ` · v${release.version} · ${size} MB` : ' · 安装包准备中')
    .replace('{{v version · }}', release ? `v${release.version} · ` : '');
}
