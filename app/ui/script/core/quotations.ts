/** Follows quotations from line to line. `pairs` lists each opening mark and then its closing mark. */
export function quotationTracker(pairs: string): {
  /** Reads the next line, and tells whether a quotation was open at its start. */
  openBefore(line: string): boolean;
} {
  const closers = new Map<string, string>();
  for (let at = 0; at < pairs.length; at += 2) closers.set(pairs.charAt(at), pairs.charAt(at + 1));
  const marks = new RegExp(`[${pairs}]`, 'g');
  const expected: string[] = [];
  return {
    openBefore(line) {
      const open = expected.length > 0;
      for (const mark of line.match(marks) ?? []) {
        const closer = closers.get(mark);
        if (mark === expected.at(-1)) expected.pop();
        else if (closer) expected.push(closer);
      }
      return open;
    },
  };
}
