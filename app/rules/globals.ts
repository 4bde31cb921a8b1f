/** Reads a global that another window or the main process has published. Returns undefined if that window can't be accessed. */
export function readGlobal<T>(from: object | null | undefined, name: string): T | undefined {
  try {
    return (from as Record<string, T> | null | undefined)?.[name];
  } catch {
    return undefined;
  }
}
