// Pages are frames of the same origin and call each other through objects that they publish on their window. The objects' types
// are in `PageGlobals`: declared in `contracts/` if another page reads the object, otherwise beside the code that publishes it.

declare global {
  interface PageGlobals {}
  interface Window extends PageGlobals {}
}

/** Publishes an object on the window. Another page's script can't replace it by assigning its own. */
export function publish<Name extends keyof PageGlobals>(name: Name, value: NonNullable<PageGlobals[Name]>): void {
  Object.defineProperty(globalThis, name, { value, writable: false, configurable: true, enumerable: true });
}
