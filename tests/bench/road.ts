// Measures how much time and memory the program adds to requests, compared with the browser alone.
import { execFileSync } from 'node:child_process';
import type { Line, Measurement } from '../bench.ts';
import { median, round, type OpenWindow, type Launcher } from '../bench-windows.ts';

/** Milliseconds that each small request takes. */
const small = (side: OpenWindow, times: number) =>
  side.run(async times => {
    // This function runs in the page, where the variables of the test process do not exist. That
    // is why `times` is handed over once more as an argument.
    const taken: number[] = [];
    for (let i = 0; i < times; i++) {
      const began = performance.now();
      // Reading the text makes the time cover the whole reply and not just its headers.
      await (await fetch('/auth/me')).text();
      taken.push(performance.now() - began);
    }
    return taken;
  }, times);

/** The speed of downloading a long video, in bytes per second. */
const stream = (side: OpenWindow, bytes: number) =>
  side.run(async bytes => {
    const began = performance.now();
    // Reading piece by piece and keeping only the sizes means the page never holds the whole
    // video, which would matter for 2 GiB.
    const reader = (await fetch(`/api/derodo/v1/videos/1/content?bytes=${bytes}`)).body!.getReader();
    let size = 0;
    for (let part = await reader.read(); !part.done; part = await reader.read()) size += part.value.length;
    // A reply that ends early would still give a speed, but for less data than was asked for.
    if (size !== bytes) throw new Error(`Only ${size} of ${bytes} bytes came`);
    // Bytes per millisecond times 1000: 268,435,456 bytes in 500 ms give 536,870,912 bytes a
    // second, which `mega` shows as 537.
    return (size / (performance.now() - began)) * 1000;
  }, bytes);

/**
 * The "=" after rss drops the heading, so the output is a bare number. ps counts in KiB, and the
 * division gives MiB. Only the process with this pid is counted.
 */
const memory = (side: OpenWindow) => Number(execFileSync('ps', ['-o', 'rss=', '-p', String(side.process.pid)])) / 1024;
const mega = (rate: number) => Math.round(rate / 1e6);

/**
 * Takes over `program` and closes it even after a failure, while `bare` stays open because the
 * caller goes on using it.
 */
async function smallRequests(name: string, program: OpenWindow, bare: OpenWindow): Promise<Line> {
  const times: Record<'program' | 'bare', number[]> = { program: [], bare: [] };
  try {
    // Measure both in turns, so that other work of the machine slows both. The first two turns only warm up.
    for (let turn = 0; turn < 12; turn++) {
      const [one, other] = [await small(program, 100), await small(bare, 100)];
      // Ten turns of 100 requests remain, so each median is taken over 1000 times.
      if (turn < 2) continue;
      times.program.push(...one);
      times.bare.push(...other);
    }
  } finally {
    await program.close();
  }
  const [one, other] = [median(times.program), median(times.bare)];
  const detail = `${round(one)} against ${round(other)} ms`;
  // The result is a difference, not a ratio: 1.4 ms against 0.9 ms gives 0.5 ms added.
  return { name, value: round(one - other), unit: 'ms', aim: '≤ 1', detail };
}

async function longBodies(launcher: Launcher, bare: OpenWindow): Promise<Line[]> {
  const program = await launcher.openProgram();
  try {
    const rates: Record<'program' | 'bare', number[]> = { program: [], bare: [] };
    for (let turn = 0; turn < 5; turn++) {
      rates.program.push(await stream(program, 256 << 20));
      rates.bare.push(await stream(bare, 256 << 20));
    }
    // Read after the five streams above, so memory that the program already took for streaming
    // belongs to the starting value and not to the growth.
    const before = memory(program);
    let most = before;
    const watch = setInterval(() => (most = Math.max(most, memory(program))), 100);
    // Written as a product because `2 << 30` overflows 32 bits and turns negative. The `finally`
    // stops the sampling also when the stream fails; a timer left running would keep calling ps.
    await stream(program, 2 * 2 ** 30).finally(() => clearInterval(watch));
    const [rate, direct] = [median(rates.program), median(rates.bare)];
    const speeds = `${mega(rate)} against ${mega(direct)} MB/s`;
    const had = `${Math.round(before)} MiB before`;
    return [
      {
        name: 'speed of videos through the program ÷ speed of a direct download',
        value: round(rate / direct),
        aim: '≥ 0.9',
        detail: speeds,
      },
      { name: 'memory added by 2 GiB', value: Math.round(most - before), unit: 'MiB', aim: '≤ 64', detail: had },
    ];
  } finally {
    await program.close();
  }
}

export default (async launcher => {
  const bare = await launcher.openBare();
  try {
    // The entries are awaited in order, and each function closes its program before the next one
    // opens. So just one program at a time runs beside the bare window.
    return [
      await smallRequests('small request, added', await launcher.openProgram('inside'), bare),
      await smallRequests('the same when it goes on to the server', await launcher.openProgram('server'), bare),
      ...(await longBodies(launcher, bare)),
    ];
  } finally {
    await bare.close();
  }
}) satisfies Measurement;
