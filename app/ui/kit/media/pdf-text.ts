// The text of a PDF. The reader is large, so it is loaded only when a PDF is opened.
import type { PDFDocumentProxy } from 'pdfjs-dist';
import { pageFiles } from '../../../rules/page-files.ts';

const FOLDER = `/${pageFiles.pdfReaderFolder}`;

export const isPdfPasswordFailure = (error: unknown): boolean => error instanceof Error && error.name === 'PasswordException';

/** Opens the PDF while `use` runs. When the signal is aborted, the reader ends and the call fails with the signal's reason. */
export async function withPdf<T>(file: Blob, signal: AbortSignal, use: (pdf: PDFDocumentProxy) => Promise<T>): Promise<T> {
  const address = `${FOLDER}pdf.js`;
  const reader: typeof import('pdfjs-dist') = await import(address);
  reader.GlobalWorkerOptions.workerSrc = `${FOLDER}pdf.worker.js`;
  const data = await file.arrayBuffer();
  signal.throwIfAborted();
  const loading = reader.getDocument({
    data,
    isEvalSupported: false,
    useSystemFonts: false,
    cMapUrl: `${FOLDER}cmaps/`,
    cMapPacked: true,
    standardFontDataUrl: `${FOLDER}standard_fonts/`,
    wasmUrl: `${FOLDER}wasm/`,
  });
  const stopped = new Promise<never>((_, reject) =>
    signal.addEventListener('abort', () => reject(signal.reason), { once: true }),
  );
  try {
    return await Promise.race([loading.promise.then(use), stopped]);
  } finally {
    loading.destroy().catch(() => {});
  }
}

/** Pages count from 1. */
export async function pdfPageText(pdf: PDFDocumentProxy, number: number): Promise<string> {
  const page = await pdf.getPage(number);
  const { items } = await page.getTextContent();
  page.cleanup();
  return items.map(item => ('str' in item ? item.str + (item.hasEOL ? '\n' : ' ') : '')).join('');
}
