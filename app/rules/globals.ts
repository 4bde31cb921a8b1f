/** Reads a global variable of a window. Returns undefined if the variable is missing or the window can't be accessed. */
export function readGlobal<T>(from: object | null | undefined, name: string): T | undefined {
  try {
    return (from as Record<string, T> | null | undefined)?.[name];
  } catch {
    return undefined;
  }
}
