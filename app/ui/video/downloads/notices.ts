// Short notices about downloads, on the page or inside the preview player. In each place, a new notice replaces the previous one.
import { publicNoticeText } from '../../../rules/notice.ts';
import { toast } from '../../kit/design/toast.tsx';

const PAGE_MS = 1_000;
const PREVIEW_MS = 4_500;
const PREVIEW_ERROR_MS = 8_000;

let hidePageNotice: (() => void) | null = null;
let hidePreviewNotice: (() => void) | null = null;

export function showDownloadNotice(text: string, error = false): void {
  hidePageNotice?.();
  hidePageNotice = text ? toast(publicNoticeText(text), { kind: error ? 'fail' : 'ok', ms: PAGE_MS }) : null;
}

export function setPreviewDownloadNotice(message: string, error = false): void {
  hidePreviewNotice?.();
  const within = document.querySelector<HTMLElement>('#videoModal .screen');
  const ms = error ? PREVIEW_ERROR_MS : PREVIEW_MS;
  hidePreviewNotice = message && within ? toast(message, { kind: error ? 'fail' : 'ok', ms, within }) : null;
}
