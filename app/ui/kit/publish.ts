// Pages live in frames of one origin and reach each other only through the objects that they publish on their window. Each name
// is typed in `PageGlobals`: in `contracts/` when another page reads it, beside its code when only its own page does.

declare global {
  interface PageGlobals {}
  interface Window extends PageGlobals {}
}

/** Publishes an object on the window. Another page's script can't replace it by assigning its own. */
export function publish<Name extends keyof PageGlobals>(name: Name, value: NonNullable<PageGlobals[Name]>): void {
  Object.defineProperty(globalThis, name, { value, writable: false, configurable: true, enumerable: true });
}
