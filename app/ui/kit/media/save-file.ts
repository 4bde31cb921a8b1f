import { BROKEN_OFF, type DownloadEnd, PAGE_FILE_PATH } from '../../../rules/manual-downloads.ts';
import { desktop } from '../desktop.ts';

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

/** Gives the download manager bytes that the page has made. It reads the address after the click, so keep the address valid. */
export function offerDownload(data: Blob, name: string, keepMs = 60_000): void {
  const address = URL.createObjectURL(data);
  followLink(address, name, false);
  setTimeout(() => URL.revokeObjectURL(address), keepMs);
}

/** A file that is written to the disk while the page is still producing it. */
export interface GrowingFile {
  /** Null until the download has ended. It may fail or be cancelled before the page has produced all bytes. */
  readonly end: DownloadEnd | null;
  /** Resolves when more can be written. After the file has ended, further bytes are dropped. */
  write(bytes: Uint8Array<ArrayBuffer>): Promise<unknown>;
  /** Ends the file, and resolves with the outcome of the download. */
  close(): Promise<DownloadEnd>;
  /** Cancels the file. Nothing of it stays on the disk. */
  cancel(): void;
}

async function sendToDesktop(name: string, mark: string, body: ReadableStream): Promise<DownloadEnd> {
  try {
    const init = { method: 'POST', body, duplex: 'half' } as RequestInit;
    const reply = await fetch(`${PAGE_FILE_PATH}?${new URLSearchParams({ name, mark })}`, init);
    return await reply.json();
  } catch {
    return { state: 'failed', message: BROKEN_OFF };
  }
}

/**
 * Use this for every file that a page makes and that may be large. The browser may lose more than 500 MiB that a page has put
 * together in memory, so the desktop program takes the file in pieces. Files that were picked, fetched or stored aren't affected.
 */
export function createGrowingFile(name: string, toDesktop = desktop.downloads() !== null): GrowingFile {
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
  const writer = writable.getWriter();
  const mark = toDesktop ? crypto.randomUUID() : '';
  let end: DownloadEnd | null = null;
  const sent = mark
    ? sendToDesktop(name, mark, readable)
    : new Response(readable).blob().then((data): DownloadEnd => {
        offerDownload(data, name);
        return { state: 'completed' };
      });
  const ended = sent.then(how => {
    end = how;
    return how;
  });
  // Once the file has ended, nobody reads the stream any more, and a write would never resolve.
  const unlessEnded = (work: Promise<void>) => Promise.race([work.catch(() => ended), ended]);
  return {
    get end() {
      return end;
    },
    write: bytes => unlessEnded(writer.write(bytes)),
    async close() {
      if (mark) await unlessEnded(writer.write(new TextEncoder().encode(mark)));
      await unlessEnded(writer.close());
      return ended;
    },
    cancel() {
      writer.abort().catch(() => {});
    },
  };
}

/** Hands an address to the download manager, without a single byte passing through the page. */
export function downloadAddress(url: string, name: string): void {
  followLink(url, name, true);
}
