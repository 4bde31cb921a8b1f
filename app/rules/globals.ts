/** What another window, or the main process, has published; undefined where the window is out of reach. */
export function readGlobal<T>(from: object | null | undefined, name: string): T | undefined {
  try {
    return (from as Record<string, T> | null | undefined)?.[name];
  } catch {
    return undefined;
  }
}
