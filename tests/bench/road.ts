// What the program's road costs a request: time, throughput, memory.
import { execFileSync } from 'node:child_process';
import type { Measurement } from '../bench.ts';
import { median, round, type Side } from '../bench-track.ts';

/** Milliseconds of a small request that carries a body. */
const small = (side: Side, times: number) =>
  side.run(async times => {
    const taken: number[] = [];
    for (let i = 0; i < times; i++) {
      const began = performance.now();
      const reply = await fetch('/api/user/tasks', {
        method: 'POST',
        body: '{"page":1}',
        headers: { 'Content-Type': 'application/json' },
      });
      await reply.text();
      taken.push(performance.now() - began);
    }
    return taken;
  }, times);

/** Bytes a second of a long video. */
const stream = (side: Side, bytes: number) =>
  side.run(async bytes => {
    const began = performance.now();
    const reader = (await fetch(`/api/derodo/v1/videos/1/content?bytes=${bytes}`)).body!.getReader();
    let size = 0;
    for (let part = await reader.read(); !part.done; part = await reader.read()) size += part.value.length;
    if (size !== bytes) throw new Error(`Only ${size} of ${bytes} bytes came`);
    return (size / (performance.now() - began)) * 1000;
  }, bytes);

const memory = (side: Side) => Number(execFileSync('ps', ['-o', 'rss=', '-p', String(side.process.pid)])) / 1024;
const mega = (rate: number) => Math.round(rate / 1e6);

export default (async track => {
  const [program, bare] = [await track.openProgram(), await track.openBare()];
  try {
    const times: Record<'program' | 'bare', number[]> = { program: [], bare: [] };
    const rates: typeof times = { program: [], bare: [] };
    // In turns, so that whatever else the machine does meets both.
    for (let round = 0; round < 8; round++) {
      times.program.push(...(await small(program, 100)));
      times.bare.push(...(await small(bare, 100)));
    }
    for (let round = 0; round < 5; round++) {
      rates.program.push(await stream(program, 256 << 20));
      rates.bare.push(await stream(bare, 256 << 20));
    }
    const before = memory(program);
    let most = before;
    const watch = setInterval(() => (most = Math.max(most, memory(program))), 100);
    await stream(program, 2 * 2 ** 30).finally(() => clearInterval(watch));

    const [one, other] = [median(times.program.slice(100)), median(times.bare.slice(100))];
    const [rate, direct] = [median(rates.program), median(rates.bare)];
    return [
      {
        name: 'small request, added',
        value: round(one - other),
        unit: 'ms',
        aim: '≤ 1',
        detail: `${round(one)} against ${round(other)} ms`,
      },
      {
        name: 'video bytes, of direct speed',
        value: round(rate / direct),
        aim: '≥ 0.9',
        detail: `${mega(rate)} against ${mega(direct)} MB/s`,
      },
      {
        name: 'memory added by 2 GiB',
        value: Math.round(most - before),
        unit: 'MiB',
        aim: '≤ 64',
        detail: `${Math.round(before)} MiB before`,
      },
    ];
  } finally {
    await Promise.all([program.close(), bare.close()]);
  }
}) satisfies Measurement;
