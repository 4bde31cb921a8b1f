// From the start of the process to the first thing the user sees.
import type { Measurement } from '../bench.ts';
import { median, round, type Side } from '../bench-track.ts';

async function firstPaint(open: () => Promise<Side>): Promise<number> {
  const side = await open();
  try {
    const painted = await side.run(async () => {
      for (;;) {
        const [paint] = performance.getEntriesByName('first-contentful-paint');
        if (paint) return performance.timeOrigin + paint.startTime;
        await new Promise(done => setTimeout(done, 10));
      }
    });
    return painted - side.startedAt;
  } finally {
    await side.close();
  }
}

export default (async track => {
  const times: Record<'program' | 'bare', number[]> = { program: [], bare: [] };
  for (let turn = 0; turn < 8; turn++) {
    times.program.push(await firstPaint(track.openProgram));
    times.bare.push(await firstPaint(track.openBare));
  }
  // The first start of a profile does more than every later one.
  const [program, bare] = [median(times.program.slice(1)), median(times.bare.slice(1))];
  const detail = `${Math.round(program)} against ${Math.round(bare)} ms`;
  return [{ name: 'start to first paint, of a bare window', value: round(program / bare), aim: '≤ 1.2', detail }];
}) satisfies Measurement;
