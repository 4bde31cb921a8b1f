// Tells pages that the media library has changed. Other frames and windows notice it by a change in the browser's local storage.
// The browser doesn't report that change to the document that made it, so this document gets an event.
import { storedKeys } from '../../../rules/stored-keys.ts';
import { stored } from '../stored.ts';

const EVENT = 'library-changed';

export function announceLibraryChange(where: 'page' | 'all-frames' = 'all-frames'): void {
  if (where === 'all-frames') stored(storedKeys.libraryChanged).set(`${Date.now()}:${Math.random()}`);
  window.dispatchEvent(new Event(EVENT));
}

export function onLibraryChange(listener: () => void): () => void {
  const off = stored(storedKeys.libraryChanged).onChange(text => text !== null && listener());
  window.addEventListener(EVENT, listener);
  return () => {
    off();
    window.removeEventListener(EVENT, listener);
  };
}
