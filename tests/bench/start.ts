// From the start of the process to the first thing the user sees.
import { setTimeout as pause } from 'node:timers/promises';
import type { Measurement } from '../bench.ts';
import { median, round, type Side } from '../bench-track.ts';

async function firstPaint(open: () => Promise<Side>): Promise<number> {
  const side = await open();
  try {
    let painted = 0;
    while (!painted) {
      await pause(20);
      // A page that is just being replaced can't answer.
      const asked = side.run(() => {
        const [paint] = performance.getEntriesByName('first-contentful-paint');
        return paint ? performance.timeOrigin + paint.startTime : 0;
      });
      painted = await asked.catch(() => 0);
    }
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
