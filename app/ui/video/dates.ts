// Dates as the page shows them.

export const pad2 = (value: number): string => String(value).padStart(2, '0');

/**
 * Uses local time. Empty values, 0 included, give 未设置, and text that isn't a date comes back
 * unchanged. March 5, 2025 gives "2025-03-05 00:00:00".
 */
export function formatDateTime(value: unknown): string {
  if (!value) return '未设置';
  const time = new Date(value as string | number);
  if (Number.isNaN(time.getTime())) return String(value);
  const date = [time.getFullYear(), pad2(time.getMonth() + 1), pad2(time.getDate())].join('-');
  return `${date} ${[time.getHours(), time.getMinutes(), time.getSeconds()].map(pad2).join(':')}`;
}
