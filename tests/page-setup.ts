// Adds what pages find in a browser but the simulated document lacks.
import 'fake-indexeddb/auto';
import { afterAll } from 'vitest';

// Preact runs effects a little after a frame. Wait for them, because they still need the document.
const later = setTimeout;
afterAll(async () => {
  for (const ms of [50, 0]) await new Promise(done => later(done, ms));
});

// The simulated Blob has no functions for reading, so add them.
const read = (blob: Blob): Promise<ArrayBuffer> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as ArrayBuffer);
    reader.onerror = () => reject(reader.error);
    reader.readAsArrayBuffer(blob);
  });
Blob.prototype.arrayBuffer ??= function (this: Blob) {
  return read(this);
};
Blob.prototype.text ??= async function (this: Blob) {
  return new TextDecoder().decode(await read(this));
};

// `HTMLDialogElement` and `HTMLElement` may be missing in tests that make a document of their own.
const dialog = globalThis.HTMLDialogElement?.prototype;
if (dialog) {
  dialog.showModal ??= function (this: HTMLDialogElement) {
    this.open = true;
  };
  dialog.close ??= function (this: HTMLDialogElement) {
    this.open = false;
  };
}

const element = globalThis.HTMLElement?.prototype;
if (element) {
  element.showPopover ??= () => {};
  element.hidePopover ??= function (this: HTMLElement) {
    this.dispatchEvent(Object.assign(new Event('toggle'), { newState: 'closed' }));
  };
}

/** Nothing ever comes into view, unless a test says so. */
globalThis.IntersectionObserver ??= class implements IntersectionObserver {
  readonly root = null;
  readonly rootMargin = '';
  readonly scrollMargin = '';
  readonly thresholds = [];
  observe() {}
  unobserve() {}
  disconnect() {}
  takeRecords = () => [];
};

/** Nothing is animated, so a dialog disappears as soon as it is closed. */
globalThis.matchMedia ??= media =>
  Object.assign(new EventTarget(), { media, matches: media.includes('reduced-motion') }) as MediaQueryList;
