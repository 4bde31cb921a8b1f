// Times as the pages write them. Days of the service (sign-ins, usage, costs) are Beijing days, also in other time zones.

const BEIJING = 'Asia/Shanghai';
const BEIJING_OFFSET_MS = 8 * 3_600_000;
const DAY_MS = 86_400_000;
const NONE = '—';

/** Milliseconds of an ISO text or a number; NaN for an empty or unreadable value. */
export const timeOf = (value: unknown): number =>
  value && (typeof value === 'string' || typeof value === 'number') ? new Date(value).getTime() : Number.NaN;

/** Returns a function that formats times. It keeps its formatter, because creating one for each time in a table would be slow. */
function timeFormatter(options: Intl.DateTimeFormatOptions): (value: unknown, missing?: string) => string {
  let format: Intl.DateTimeFormat | undefined;
  return (value, missing = NONE) => {
    const time = timeOf(value);
    format ??= new Intl.DateTimeFormat('zh-CN', { ...options, hourCycle: 'h23' });
    return Number.isNaN(time) ? missing : format.format(time);
  };
}

const MINUTES = { hour: '2-digit', minute: '2-digit' } as const;
const CLOCK = { ...MINUTES, second: '2-digit' } as const;
const DATE = { year: 'numeric', month: 'numeric', day: 'numeric' } as const;
const PADDED_DAY = { month: '2-digit', day: '2-digit' } as const;

/** "2026/11/2 14:05:09" in the computer's time zone. */
export const localTime = timeFormatter({ ...DATE, ...CLOCK });
/** "14:05:09" in the computer's time zone. */
export const localClock = timeFormatter(CLOCK);
/** "2026/11/2 14:05:09" in Beijing. */
export const beijingTime = timeFormatter({ ...DATE, ...CLOCK, timeZone: BEIJING });
/** "2026/11/02 14:05:09" in Beijing. */
export const beijingTimePadded = timeFormatter({ year: 'numeric', ...PADDED_DAY, ...CLOCK, timeZone: BEIJING });
/** "11/02 14:05" in Beijing. */
export const beijingMinute = timeFormatter({ ...PADDED_DAY, ...MINUTES, timeZone: BEIJING });

const dayAt = (time: number) => new Date(time).toISOString().slice(0, 10);

/** "2026-11-02": the calendar day in Beijing. */
export const beijingDay = (time = Date.now()): string => dayAt(time + BEIJING_OFFSET_MS);

/** "2026-11-02": the calendar day in the computer's time zone. */
export const localDay = (time: number): string => dayAt(time - new Date(time).getTimezoneOffset() * 60_000);

/** The day `steps` later, or an empty text if it is outside the years 1 to 9999. */
export function shiftDay(day: string, steps: number): string {
  const moved = new Date(Date.parse(`${day}T00:00:00Z`) + steps * DAY_MS);
  const year = moved.getUTCFullYear();
  return year >= 1 && year <= 9999 ? dayAt(moved.getTime()) : '';
}
