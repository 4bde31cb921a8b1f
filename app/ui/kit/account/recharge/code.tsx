/*
 * Turns a payload into a QR code drawn as a single SVG path. `makeQrCode` computes the path and
 * the side length, margin included, and `CodePicture` uses that side as its view box, so the
 * picture scales freely.
 */
import type { VNode } from 'preact';
import { create } from 'qrcode';

const CELL = 4;
const MARGIN = 4;

export interface PaymentCode {
  payload: string;
  side: number;
  path: string;
}

/** Returns null if the payload is empty or too long for a QR code. */
export function makeQrCode(payload: string): PaymentCode | null {
  try {
    const { size, data } = create(payload, { errorCorrectionLevel: 'M' }).modules;
    const at = (cell: number) => MARGIN + cell * CELL;
    // The modules are stored row by row. With 21 to a row, index 22 is column 1 of row 1 and
    // starts at 8, 8; the whole side is 92.
    const square = (index: number) => `M${at(index % size)} ${at(Math.floor(index / size))}h${CELL}v${CELL}h-${CELL}z`;
    return {
      payload,
      side: size * CELL + 2 * MARGIN,
      path: Array.from(data, (dark, index) => (dark ? square(index) : '')).join(''),
    };
  } catch {
    return null;
  }
}

export const CodePicture = ({ code }: { code: PaymentCode }): VNode => (
  <svg viewBox={`0 0 ${code.side} ${code.side}`} role="img" aria-label="支付二维码" shape-rendering="crispEdges">
    <path d={code.path} />
  </svg>
);
