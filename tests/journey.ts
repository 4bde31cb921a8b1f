// Finds the journeys, runs them and tells what they did and saw.
import { readdirSync, writeFileSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { type App, type AppOptions, startApp } from './harness.ts';

export interface Traveller {
  /** Starts the program; it is closed when the journey ends, whichever way. */
  start(options?: AppOptions): Promise<App>;
  /** One line of the report: what was done, what was seen. */
  tell(text: string): void;
  /** How often to repeat what may fail only sometimes. */
  readonly times: number;
}

export interface Journey {
  title: string;
  /** Repetitions when nobody asks for a number; most journeys have none. */
  rounds?: number;
  /** What this machine lacks for it; the journey then counts as skipped. */
  lacks?: string;
  /** Judges what was recorded in real time: it runs when all others have ended, with the machine to itself. */
  alone?: true;
  run(traveller: Traveller): Promise<void>;
}

const folder = join(import.meta.dirname, 'journeys');
const names = readdirSync(folder)
  .filter(file => file.endsWith('.ts'))
  .map(file => file.slice(0, -3))
  .sort();
const LIMIT_MS = 300_000;

async function run(name: string, times: number | undefined, shared: boolean): Promise<'passed' | 'failed' | 'skipped' | 'later'> {
  const lines: string[] = [];
  const apps: App[] = [];
  const began = performance.now();
  let failure: unknown;
  let title = name;
  try {
    const module = (await import(pathToFileURL(join(folder, `${name}.ts`)).href)) as { default?: Journey };
    // A file without one has made its journey while it was loaded.
    const journey: Journey = module.default ?? { title: name, run: async () => {} };
    title = journey.title;
    if (journey.alone && shared) return 'later';
    if (journey.lacks) {
      console.log(`– skipped: ${name} · ${title} (needs ${journey.lacks})`);
      return 'skipped';
    }
    const limit = LIMIT_MS + 20_000 * (times ?? 0);
    let late: ReturnType<typeof setTimeout> | undefined;
    const tooLong = new Promise<never>((_resolve, reject) => {
      late = setTimeout(() => {
        for (const app of apps) app.process.kill('SIGKILL');
        reject(new Error(`The journey has not ended within ${limit / 1000} s.`));
      }, limit);
    });
    const travel = journey.run({
      times: times ?? journey.rounds ?? 1,
      tell: text => lines.push(text),
      async start(options) {
        const app = await startApp(options);
        apps.push(app);
        return app;
      },
    });
    await Promise.race([travel, tooLong]).finally(() => clearTimeout(late));
  } catch (error) {
    failure = error;
  }
  for (const app of apps) {
    if (failure && app.output) lines.push(`the program wrote:\n${app.output.trimEnd().replace(/^/gm, '      ')}`);
    await app.close().catch(error => {
      failure ??= error;
    });
    if (app.faults.length) failure ??= new Error(`A page failed:\n${[...new Set(app.faults)].join('\n')}`);
  }
  const seconds = ((performance.now() - began) / 1000).toFixed(1);
  const report = [`${name} · ${title} (${seconds} s)`, ...lines];
  if (failure) {
    report.push(failure instanceof Error ? (failure.stack ?? failure.message) : String(failure));
    failures.push(`${report[0]}\n${report.slice(1).join('\n').slice(-3000)}`);
  }
  console.log(`${failure ? '✗' : '✓'} ${report.join('\n    ')}`);
  return failure ? 'failed' : 'passed';
}

const args = process.argv.slice(2);
const at = args.indexOf('--times');
const times = at < 0 ? undefined : Number(args.splice(at, 2)[1]);
const all = args.includes('--all');
const wanted = all ? names : args.filter(name => !name.startsWith('--'));
const unknown = wanted.filter(name => !names.includes(name));
if (unknown.length) throw new Error(`No journey is called ${unknown.join(', ')}. There are: ${names.join(', ')}`);

const counts = { passed: 0, failed: 0, skipped: 0 };
const failures: string[] = [];
// Those that kill the program take longest, and so begin first.
const next = wanted.toSorted((a, b) => (all ? Number(b.endsWith('-once')) - Number(a.endsWith('-once')) : 0));
const later: string[] = [];
// Each journey has its own program, folders and cloud, so a few can go side by side: each keeps two processors busy.
const lanes = Math.max(1, Math.min(4, availableParallelism() >> 1));
async function lane(queue: string[], shared: boolean): Promise<void> {
  for (let name = queue.shift(); name; name = queue.shift()) {
    const outcome = await run(name, times, shared);
    if (outcome === 'later') later.push(name);
    else counts[outcome]++;
  }
}
await Promise.all(Array.from({ length: all ? lanes : 1 }, () => lane(next, all)));
await lane(later, false);
const report = process.env['JOURNEY_REPORT'];
if (report)
  writeFileSync(
    report,
    JSON.stringify({ numPassedTests: counts.passed, numFailedTests: counts.failed, numPendingTests: counts.skipped, failures }),
  );
process.exit(counts.failed ? 1 : 0);
