/** Minutes and seconds with one decimal: 65.3 reads 01:05.3. */
export function clock(seconds: number): string {
  // Round before dividing, or 59.97 would read 00:60.0.
  const tenths = Number.isFinite(seconds) ? Math.round(Math.max(0, seconds) * 10) : 0;
  return `${String(Math.floor(tenths / 600)).padStart(2, '0')}:${((tenths % 600) / 10).toFixed(1).padStart(4, '0')}`;
}
