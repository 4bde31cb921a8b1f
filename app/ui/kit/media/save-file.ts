function followLink(address: string, name: string, outside: boolean): void {
  const link = document.createElement('a');
  link.href = address;
  link.download = name;
  link.hidden = true;
  if (outside) {
    link.target = '_blank';
    link.rel = 'noopener';
  }
  document.body.append(link);
  link.click();
  link.remove();
}

/** Hands bytes that the page made to the download manager. The address must outlive the click: the manager reads it later. */
export function offerDownload(data: Blob, name: string, keepMs = 60_000): void {
  const address = URL.createObjectURL(data);
  followLink(address, name, false);
  setTimeout(() => URL.revokeObjectURL(address), keepMs);
}

/** Hands an address to the download manager, without a single byte passing through the page. */
export function downloadAddress(url: string, name: string): void {
  followLink(url, name, true);
}
