// The gateway's picture may show its QR code small, among decoration. Then an enlarged copy of the code covers the picture. The
// code decides where the money goes, so the picture must have exactly one code, and the copy must contain the same data.

interface Point {
  x: number;
  y: number;
}

interface Decoded {
  binaryData: number[];
  version: number;
  location: Record<'topLeftCorner' | 'topRightCorner' | 'bottomRightCorner' | 'bottomLeftCorner', Point>;
}

export type Decode = (
  pixels: Uint8ClampedArray,
  width: number,
  height: number,
  options: { inversionAttempts: 'dontInvert' },
) => Decoded | null;

const LONGEST_SIDE = 1400;
const CROPPED = 'pc-qr-cropped';

/**
 * The white ground makes transparent parts of a picture read as white instead of black.
 * `fillStyle` stays white afterwards, and `cutOut` relies on that when it covers the code.
 */
function whiteSurface(width: number, height: number): CanvasRenderingContext2D {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const surface = canvas.getContext('2d', { willReadFrequently: true });
  if (!surface) throw new Error('No drawing surface');
  surface.fillStyle = '#fff';
  surface.fillRect(0, 0, width, height);
  return surface;
}

/** Returns the code's position and the margin it needs, or null if the code is already large or has an implausible shape. */
function cropBox({ location, version }: Decoded, source: { width: number; height: number }) {
  const corners = [location.topLeftCorner, location.topRightCorner, location.bottomRightCorner, location.bottomLeftCorner];
  const xs = corners.map(corner => corner.x);
  const ys = corners.map(corner => corner.y);
  if (![...xs, ...ys].every(Number.isFinite)) return null;
  // Rounds outwards and adds one pixel on each side, but stays inside the picture. Corners from x
  // 10.4 to 210.2 give left 9 and right 212, so the width is 203.
  const left = Math.max(0, Math.floor(Math.min(...xs)) - 1);
  const top = Math.max(0, Math.floor(Math.min(...ys)) - 1);
  const width = Math.min(source.width, Math.ceil(Math.max(...xs)) + 1) - left;
  const height = Math.min(source.height, Math.ceil(Math.max(...ys)) + 1) - top;
  const longer = Math.max(width, height);
  // In a picture of 1000 by 800, a code with a side above 576 pixels is large enough already and
  // gets no copy.
  if (Math.min(width, height) < 21 || longer > 0.72 * Math.min(source.width, source.height)) return null;
  if (width / height < 0.65 || width / height > 1.55) return null;
  // The margin is four modules wide, and a code has 17 + 4 × version modules on each side. A
  // version 2 code has 25, so 200 pixels give 8 per module and a margin of 32. Small codes get at
  // least 8 pixels.
  return { left, top, width, height, quiet: Math.max(8, Math.ceil((longer / (17 + 4 * version)) * 4)) };
}

function cutOut(image: HTMLImageElement, decode: Decode): HTMLCanvasElement | null {
  const read = (surface: CanvasRenderingContext2D) => {
    const { width, height } = surface.canvas;
    return decode(surface.getImageData(0, 0, width, height).data, width, height, { inversionAttempts: 'dontInvert' });
  };
  // Only shrinks: 2800 by 1400 becomes 1400 by 700, and a smaller picture keeps its size. `scaled`
  // never returns 0, even for a very thin picture.
  const scale = Math.min(1, LONGEST_SIDE / Math.max(image.naturalWidth, image.naturalHeight));
  const scaled = (side: number) => Math.max(1, Math.round(side * scale));
  const source = whiteSurface(scaled(image.naturalWidth), scaled(image.naturalHeight));
  source.drawImage(image, 0, 0, source.canvas.width, source.canvas.height);

  const found = read(source);
  const box = found?.binaryData.length ? cropBox(found, source.canvas) : null;
  if (!found || !box) return null;
  const { left, top, width, height, quiet } = box;
  // The pixels must be copied before the next line paints over them. If a code can still be read
  // after that, the picture holds a second one, and it would be unclear which to enlarge.
  const code = source.getImageData(left, top, width, height);
  source.fillRect(left, top, width, height);
  if (read(source)) return null;

  const crop = whiteSurface(width + 2 * quiet, height + 2 * quiet);
  crop.putImageData(code, quiet, quiet);
  // Compares the decoded bytes as text. An unreadable copy gives undefined, which never equals the
  // text, so it is dropped as well.
  return read(crop)?.binaryData.join() === found.binaryData.join() ? crop.canvas : null;
}

export function enhanceQrImage(decode: Decode): void {
  const image = document.querySelector<HTMLImageElement>('#qrImage');
  const box = document.getElementById('qrBox');
  const stage = document.getElementById('qrStage');
  if (!image || !box || !stage) return;
  let crop: HTMLCanvasElement | null = null;
  let pending: ReturnType<typeof setTimeout> | undefined;

  // Runs before each new attempt, so a copy of an earlier code can't stay on top of a changed
  // picture.
  const clear = () => {
    clearTimeout(pending);
    box.classList.remove(CROPPED);
    crop?.remove();
  };
  const process = () => {
    if (stage.dataset.state !== 'ready' || !image.complete || !image.naturalWidth || !image.naturalHeight) return;
    try {
      crop = cutOut(image, decode);
    } catch {
      // A picture from another origin can't be read. The gateway's own picture stays visible.
      crop = null;
    }
    if (!crop) return;
    box.append(Object.assign(crop, { id: 'davedu-cashier-qr', role: 'img', ariaLabel: '支付二维码' }));
    box.classList.add(CROPPED);
  };
  const schedule = () => {
    // Cancels the waiting timer first, so several changes in a row lead to a single decoding.
    clear();
    pending = setTimeout(process);
  };

  const changes = new MutationObserver(schedule);
  changes.observe(image, { attributeFilter: ['src', 'srcset', 'sizes'] });
  changes.observe(stage, { attributeFilter: ['data-state'] });
  // A changed `src` is noticed before the new picture has arrived, and `process` then gives up.
  // This event starts it again.
  image.addEventListener('load', schedule);
  image.addEventListener('error', clear);
  const stop = () => {
    changes.disconnect();
    image.removeEventListener('load', schedule);
    clear();
  };
  window.addEventListener('pagehide', stop, { once: true });
  // The picture may have loaded before the listeners were added, in which case no event would
  // follow.
  schedule();
}
