// Measures the time from the start of the process until the user sees something.
import type { Measurement } from '../bench.ts';
import { median, round, type OpenWindow } from '../bench-windows.ts';

async function firstPaint(open: () => Promise<OpenWindow>): Promise<number> {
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

export default (async launcher => {
  const starts: [name: string, open: () => Promise<OpenWindow>][] = [
    ['time to first paint ÷ that of an empty window', launcher.openProgram],
  ];
  // With NODE_EXTRA_CA_CERTS, Node reads all its certificate authorities before it runs any program. So measure without it, too.
  if (process.env['NODE_EXTRA_CA_CERTS']) {
    starts.push([
      'the same ratio without NODE_EXTRA_CA_CERTS',
      () => launcher.openProgram('server', { NODE_EXTRA_CA_CERTS: undefined }),
    ]);
  }
  const sides = [launcher.openBare, ...starts.map(([, open]) => open)].map(open => ({ open, times: [] as number[] }));
  for (let turn = 0; turn < 22; turn++) for (const { open, times } of sides) times.push(await firstPaint(open));
  // The first start of a profile does more than every later one.
  const [bare = 0, ...programs] = sides.map(({ times }) => median(times.slice(1)));
  return starts.map(([name], index) => {
    const detail = `${Math.round(programs[index]!)} against ${Math.round(bare)} ms`;
    return { name, value: round(programs[index]! / bare), aim: '≤ 1.2', detail };
  });
}) satisfies Measurement;
