import { open } from 'node:fs/promises';
import type { DesktopDownload } from './types.ts';

/** Returns the file name from a `Content-Disposition` header: the encoded form `filename*=` or the plain form `filename=`. */
export function attachmentName(header: string): string {
  const coded = /;\s*filename\*\s*=\s*(?:UTF-8|ISO-8859-1)'[^']*'([^;\s]+)/i.exec(header)?.[1];
  if (coded) {
    try {
      return decodeURIComponent(coded);
    } catch {
      // Badly coded: the plain name may still be good.
    }
  }
  const match = /;\s*filename\s*=\s*(?:"((?:\\.|[^"\\])*)"|([^;]+))/i.exec(header);
  const plain = match?.[1]?.replace(/\\(.)/g, '$1') ?? match?.[2]?.trim() ?? '';
  // Header values hold one byte in each character, but many servers send UTF-8.
  const bytes = Buffer.from(plain, 'latin1');
  const text = bytes.toString('utf8');
  return text.includes('\uFFFD') ? plain : text;
}

const fileOf = (address: string): string => {
  const name = URL.parse(address)?.pathname.split('/').pop() ?? '';
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
};

/**
 * Removes the mark that a page puts at the end of a file. If the mark is missing, the file is incomplete: the stream calls `gone`
 * and fails.
 */
export function withoutEndMark(mark: string, gone: () => void): TransformStream<Uint8Array, Uint8Array> {
  const end = Buffer.from(mark);
  let held = Buffer.alloc(0);
  return new TransformStream({
    transform(part, sink) {
      const bytes = Buffer.concat([held, part]);
      held = bytes.subarray(-end.length);
      sink.enqueue(bytes.subarray(0, -end.length));
    },
    flush() {
      if (held.equals(end)) return;
      gone();
      throw new Error('The page is gone');
    },
  });
}

export interface DownloadSource {
  urlChain: string[];
  /** The name that the page gives the file. */
  name?: string;
  reply: Response;
  /** Sends the request again; only for requests that may be repeated. */
  again?: () => Promise<Response>;
  /** Only for a file that a page is still making. Aborts if the page stops too early. The incomplete file is then emptied. */
  maker?: AbortSignal;
}

export function createDownload({ urlChain, name, reply: first, again, maker }: DownloadSource): DesktopDownload {
  let reply = first;
  let receivedBytes = 0;
  let cancelled = false;
  let began = false;
  const stop = new AbortController();
  const totalBytes = () => (reply.headers.has('content-encoding') ? 0 : Number(reply.headers.get('content-length')) || 0);

  const write = async (path: string): Promise<void> => {
    // An empty file may have reserved the name. If so, write into that file.
    const file = await open(path, 'r+').catch(() => open(path, 'wx'));
    const reader = reply.body?.getReader();
    const leave = () => void reader?.cancel().catch(() => {});
    try {
      stop.signal.addEventListener('abort', leave, { once: true });
      // The download may have been cancelled while the file was opened.
      if (stop.signal.aborted) leave();
      for (let part = await reader?.read(); part && !part.done; part = await reader?.read()) {
        stop.signal.throwIfAborted();
        // Not `write`: on a nearly full disk, it may write only a part of the bytes without an error.
        await file.writeFile(part.value);
        receivedBytes += part.value.length;
      }
      stop.signal.throwIfAborted();
      if (totalBytes() && receivedBytes !== totalBytes()) throw new Error('The file ended early');
      await file.truncate(receivedBytes);
      await file.sync();
    } catch (error) {
      leave();
      if (maker) await file.truncate(0).catch(() => {});
      throw error;
    } finally {
      await file.close();
    }
  };

  const cancel = (): void => {
    if (cancelled) return;
    cancelled = true;
    stop.abort();
    if (!began) reply.body?.cancel().catch(() => {});
  };
  maker?.addEventListener('abort', cancel, { once: true });

  return {
    urlChain,
    suggestedName: attachmentName(reply.headers.get('content-disposition') ?? '') || name || fileOf(urlChain.at(-1) ?? ''),
    get receivedBytes() {
      return receivedBytes;
    },
    get totalBytes() {
      return totalBytes();
    },
    async save(path) {
      began = true;
      try {
        if (cancelled) return 'cancelled';
        // An error page is not the file.
        if (!reply.ok) return 'interrupted';
        try {
          await write(path);
        } catch (error) {
          // While the user chose a folder and nothing was read, the connection may have timed out.
          if (cancelled || receivedBytes || !again) throw error;
          reply = await again();
          if (!reply.ok) throw error;
          await write(path);
        }
        return 'completed';
      } catch {
        return cancelled ? 'cancelled' : 'interrupted';
      }
    },
    cancel,
  };
}
