// Measures masking a portrait of 2048 × 2048: its time, the delay of the page's other requests, and the memory that stays in use.
import { readFileSync } from 'node:fs';
import sharp from 'sharp';
import { pause } from '../../app/rules/waits.ts';
import type { Measurement } from '../bench.ts';
import { median, round } from '../bench-windows.ts';
import { frontalPortrait, lacksFaceData } from '../face-data.ts';

/**
 * Reads the resident memory that Linux reports for a process, in KiB. If the line is missing, the
 * result is NaN.
 */
const residentMiB = (pid: number | undefined) =>
  Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) / 1024;

async function maskWhileAsking(portrait: string) {
  const body = new FormData();
  body.set('file', new Blob([Uint8Array.from(atob(portrait), letter => letter.charCodeAt(0))]));
  const began = performance.now();
  // Also serves as the signal that masking is over: the loop below runs while it is 0. It is set
  // in finally, so a failed request ends the loop too.
  let ms = 0;
  let slowest = 0;
  // The body is read to its end before the header is returned, so the time includes receiving the
  // picture.
  const masked = fetch('/api/desktop/eye-mask-preview', { method: 'POST', body })
    .then(async reply => (await reply.blob()) && reply.headers.get('X-Local-Eye-Mask'))
    .finally(() => (ms = performance.now() - began));
  while (!ms) {
    // Asks one request at a time with 10 ms between them, and keeps the longest wait.
    const asked = performance.now();
    await (await fetch('/api/desktop/eye-mask-preview')).json();
    slowest = Math.max(slowest, performance.now() - asked);
    await new Promise(resolve => setTimeout(resolve, 10));
  }
  // Waiting for the reply here passes on its failure, and a picture returned without masking does
  // not count as a time.
  if ((await masked) !== 'processed') throw new Error('The portrait was not masked');
  return { ms, slowest };
}

export default (async launcher => {
  if (lacksFaceData) {
    console.log(`– skipped: eye-mask (needs ${lacksFaceData})`);
    return [];
  }
  const portrait = (await sharp(frontalPortrait).resize(2048).jpeg({ quality: 92 }).toBuffer()).toString('base64');
  const program = await launcher.openProgram('inside');
  try {
    // Elsewhere the memory is NaN, while the two times are still measured.
    const memory = () => (process.platform === 'linux' ? residentMiB(program.process.pid) : Number.NaN);
    await pause(1000);
    const before = memory();
    const runs = [];
    // The runs follow one another, so the median is the fourth of seven times.
    for (let run = 0; run < 7; run++) runs.push(await program.run(maskWhileAsking, portrait));
    // Gives the program time to release what it needed for the last portrait before memory is read
    // again.
    await pause(2000);
    return [
      { name: 'a portrait of 2048 × 2048 masked', value: round(median(runs.map(run => run.ms))), unit: 'ms', aim: '≤ 1500' },
      {
        name: 'slowest other request during the masking',
        value: round(median(runs.map(run => run.slowest))),
        unit: 'ms',
        aim: '≤ 20',
      },
      { name: 'memory kept after seven portraits', value: round(memory() - before), unit: 'MiB', aim: '≤ 50' },
    ];
  } finally {
    await program.close();
  }
}) satisfies Measurement;
