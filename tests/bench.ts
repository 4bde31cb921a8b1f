// Runs the measurements in tests/bench. Each file's default export can open windows through `launcher`, and returns result lines.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { openLauncher, type Launcher } from './bench-windows.ts';

export interface Line {
  name: string;
  /** The measured figure, or the ratio of two. */
  value: number;
  /** "≤ 1.3" or "≥ 0.9". */
  aim: string;
  unit?: string;
  /** More about the result, such as the two figures behind a ratio. */
  detail?: string;
}

export type Measurement = (launcher: Launcher) => Promise<Line[]>;

const meets = ({ value, aim }: Line) => {
  const limit = Number(aim.slice(1));
  return aim.startsWith('≤') ? value <= limit : value >= limit;
};

const folder = join(import.meta.dirname, 'bench');
const wanted = process.argv.slice(2);
const files = readdirSync(folder).filter(file => !wanted.length || wanted.includes(file.replace(/\.ts$/, '')));

const WIDTH = 70;
const show = (line: Line) => {
  const value = `${line.value}${line.unit ? ` ${line.unit}` : ''}`;
  console.log(
    `${meets(line) ? '✓' : '✗'} ${line.name.padEnd(WIDTH)}  ${value.padStart(10)}  ${line.aim.padEnd(8)}  ${line.detail ?? ''}`,
  );
};

const launcher = await openLauncher();
const lines: Line[] = [];
let failed = false;
try {
  for (const file of files.sort()) {
    // All measurements together take long. So print each result immediately, and continue if one measurement fails.
    try {
      const { default: measure } = (await import(pathToFileURL(join(folder, file)).href)) as { default: Measurement };
      const measured = await measure(launcher);
      measured.forEach(show);
      lines.push(...measured);
    } catch (error) {
      failed = true;
      console.log(`✗ ${file} could not be measured: ${error instanceof Error ? error.stack : error}`);
    }
  }
} finally {
  await launcher.close();
}

console.log(
  JSON.stringify({ results: lines.map(line => ({ name: line.name, value: line.value, aim: line.aim, ok: meets(line) })) }),
);
process.exit(failed ? 1 : 0);
