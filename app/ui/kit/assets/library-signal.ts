// Tells every page of the origin that the media library has changed. Other frames and windows notice a change in the browser's
// key-value store. The browser doesn't report it to the document that made the change, so that document gets an event.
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
