// Finds the journeys (tests that use the whole program as a user does), runs them, and reports what they did and saw.
import { spawnSync } from 'node:child_process';
import { readdirSync, writeFileSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { type App, type AppOptions, startApp } from './harness.ts';

export interface JourneyTools {
  /** Starts the program. It is closed automatically when the journey ends, even if the journey fails. */
  start(options?: AppOptions): Promise<App>;
  /** Adds a line to the report: what was done, or what was seen. */
  tell(text: string): void;
  /** How often to repeat what may fail only sometimes. */
  readonly times: number;
}

export interface Journey {
  title: string;
  /** How often to repeat without `--times`. Most journeys run once. */
  rounds?: number;
  /** What the journey needs and this machine lacks. The journey then counts as skipped. */
  lacks?: string;
  /** Runs after all others, with the machine to itself, because it checks a video that the program records in real time. */
  alone?: true;
  run(tools: JourneyTools): Promise<void>;
}

const folder = join(import.meta.dirname, 'journeys');
const names = readdirSync(folder)
  .filter(file => file.endsWith('.ts'))
  .map(file => file.slice(0, -3))
  .sort();
/** Ends journeys that hang. */
const LIMIT_MS = 900_000;

async function run(name: string, times: number | undefined, shared: boolean): Promise<'passed' | 'failed' | 'skipped' | 'later'> {
  const lines: string[] = [];
  const apps: App[] = [];
  const began = performance.now();
  let failure: unknown;
  let title = name;
  try {
    const module = (await import(pathToFileURL(join(folder, `${name}.ts`)).href)) as { default: Journey };
    const journey = module.default;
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
    const running = journey.run({
      times: times ?? journey.rounds ?? 1,
      tell: text => lines.push(text),
      async start(options) {
        const app = await startApp(options);
        apps.push(app);
        return app;
      },
    });
    await Promise.race([running, tooLong]).finally(() => clearTimeout(late));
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
    failures.push({
      name,
      told: `${report[0]}\n${report.slice(1).join('\n').slice(-3000)}`,
      error: String(failure).slice(0, 1000),
    });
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
const failures: { name: string; told: string; error: string }[] = [];
/** The journeys that take longest. They begin first, so that the whole run ends sooner. */
const LONG = /^(overnight|disk-faults|history|images|saved|downloads|update-restart|page-update)$|-once$/;
const next = wanted.toSorted((a, b) => (all ? Number(LONG.test(b)) - Number(LONG.test(a)) : 0));
const later: string[] = [];
// Each journey has its own program, folders and cloud, so a few can run at the same time. Each keeps two processors busy.
const parallelRuns = Math.max(1, Math.min(4, availableParallelism() >> 1));
async function runQueue(queue: string[], shared: boolean): Promise<void> {
  for (let name = queue.shift(); name; name = queue.shift()) {
    const outcome = await run(name, times, shared);
    if (outcome === 'later') later.push(name);
    else counts[outcome]++;
  }
}
await Promise.all(Array.from({ length: all ? parallelRuns : 1 }, () => runQueue(next, all)));
await runQueue(later, false);

/** Runs a journey again in a separate process, while no other journey runs. Returns true if it passes. */
function passesAlone(name: string): boolean {
  const again = [...process.execArgv, process.argv[1]!, name, ...(times === undefined ? [] : ['--times', String(times)])];
  return spawnSync(process.execPath, again, { stdio: 'inherit', env: { ...process.env, JOURNEY_REPORT: '' } }).status === 0;
}
// If many journeys have failed, that is hardly by chance, so none is run again.
const unsteady = all && failures.length <= 8 ? failures.filter(({ name }) => passesAlone(name)) : [];
for (const { name, error } of unsteady)
  console.log(`\n~ unsteady: ${name} passed only when it was played alone. Before: ${error}`);

const report = process.env['JOURNEY_REPORT'];
if (report) {
  const figures = {
    numPassedTests: counts.passed + unsteady.length,
    numFailedTests: counts.failed - unsteady.length,
    numPendingTests: counts.skipped,
    failures: failures.filter(one => !unsteady.includes(one)).map(({ told }) => told),
    unsteady: unsteady.map(({ name, error }) => `${name}: ${error}`),
  };
  writeFileSync(report, JSON.stringify(figures));
}
process.exit(counts.failed > unsteady.length ? 1 : 0);
