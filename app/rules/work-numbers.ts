/**
 * Numbers of finished works. The first work of task 12 in a project is 12, the next 12-2, then 12-3. A work gets its number as
 * soon as the cloud has finished the video, before anything is saved. The number of a work in the trash stays taken.
 */

export interface WorkRow {
  id?: string;
  taskId?: string;
  projectId?: string;
  taskNo?: string;
  requestKey?: string;
  state?: string;
  completed?: boolean;
  createdAt?: number;
  primaryResultId?: string;
  upscaleSourceTaskId?: string;
  optionalUpscaleId?: string;
  workVersion?: number;
  workNo?: string;
}

interface WorkBinding {
  requestKey?: string;
  projectId?: string;
  taskNo?: string;
  createdAt?: number;
  workVersion?: number;
  workNo?: string;
}

export interface WorkJournal {
  workNumberSchema?: number;
  bindings?: Record<string, WorkBinding>;
  results?: Record<string, WorkRow>;
}

/** Returns a task number like "12" or "12(3)", and an empty text for anything else. */
export function cleanTaskNo(value: unknown): string {
  const text = String(value ?? '')
    .trim()
    .replace(/^#\s*/, '');
  return /^\d{1,12}(?:\(\d{1,6}\))?$/.test(text) ? text : '';
}

const isVersion = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 1;

/** Gives the journal's works their numbers. Changes `data` itself. */
export function assignWorkNumbers(data: WorkJournal): void {
  const bindings = Object.values(data.bindings ?? {});
  const rows = Object.values(data.results ?? {});
  if (data.workNumberSchema !== 1) {
    for (const item of [...bindings, ...rows]) {
      delete item.workNo;
      delete item.workVersion;
    }
    data.workNumberSchema = 1;
  }

  const bound = new Map(Object.entries(data.bindings ?? {}));
  const bindingOf = (row: WorkRow) => (row.requestKey ? bound.get(row.requestKey) : undefined);
  const groupKey = (item: WorkRow | WorkBinding, number: string) => JSON.stringify([item.projectId ?? '', number]);

  // The highest version ever assigned in each group. Works whose row is deleted count, too.
  const issued = new Map<string, number>();
  const note = (key: string, version: unknown) => {
    if (isVersion(version)) issued.set(key, Math.max(issued.get(key) ?? 0, version));
  };
  for (const binding of bindings) note(groupKey(binding, cleanTaskNo(binding.taskNo)), binding.workVersion);

  const isWork = (row: WorkRow): boolean =>
    isVersion(row.workVersion) ||
    row.state === 'saved' ||
    (row.completed === true && ['queued', 'saving', 'error'].includes(row.state ?? '')) ||
    (row.primaryResultId !== undefined && data.results?.[row.primaryResultId]?.completed === true);

  const groups = new Map<string, WorkRow[]>();
  for (const row of rows) {
    const number = cleanTaskNo(row.taskNo);
    if (!number || row.upscaleSourceTaskId || !isWork(row)) continue;
    const key = groupKey(row, number);
    note(key, row.workVersion);
    groups.set(key, [...(groups.get(key) ?? []), row]);
  }

  const submitted = (row: WorkRow) => Number(bindingOf(row)?.createdAt ?? row.createdAt) || 0;
  const name = (row: WorkRow) => row.requestKey || row.id || '';
  for (const [key, group] of groups) {
    group.sort((a, b) => submitted(a) - submitted(b) || name(a).localeCompare(name(b)));
    let last = issued.get(key) ?? 0;
    for (const row of group) {
      const binding = bindingOf(row);
      if (!isVersion(row.workVersion)) row.workVersion = isVersion(binding?.workVersion) ? binding.workVersion : ++last;
      const number = cleanTaskNo(row.taskNo);
      row.workNo = row.workVersion === 1 ? number : `${number}-${row.workVersion}`;
      if (binding) Object.assign(binding, { workVersion: row.workVersion, workNo: row.workNo });
    }
  }

  // An upscaled video is the same work in another size.
  const byTask = new Map(rows.map(row => [row.taskId, row]));
  for (const row of rows) {
    const parent = row.upscaleSourceTaskId ? byTask.get(row.upscaleSourceTaskId) : undefined;
    if (!parent?.workNo) continue;
    row.workNo = (row.optionalUpscaleId ? '超分' : '') + parent.workNo;
    row.workVersion = parent.workVersion;
  }
}
