// What other frames and scripts of the program find by name on this page's window. Everything else is a module export.
import { authState, state } from './state.ts';

const published = { state, authState };

declare global {
  interface Window {
    state?: typeof state;
    authState?: typeof authState;
  }
}

export function publishVideoPage(): void {
  Object.assign(window, published);
}
