// Edits a Skill with large files many times, then measures the size of the library's index and the time to save another text.
import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { MediaLibrary } from '../../app/library/media-library.ts';
import type { Measurement } from '../bench.ts';
import { median, round } from '../bench-windows.ts';

const ORIGIN = 'https://cloud.test';
const OWNER = 'demo';
const EDITS = 20;

export default (async () => {
  const folder = mkdtempSync(join(tmpdir(), 'davedu-skills-'));
  try {
    const library = new MediaLibrary({
      root: join(folder, 'library'),
      configFile: join(folder, 'settings.json'),
      origin: ORIGIN,
      // Answers any network request with 503, so the result can't depend on a real cloud.
      networkFetch: async () => new Response(null, { status: 503 }),
      getOwner: () => OWNER,
      trashItem: async () => {},
      showItemInFolder: () => {},
    });
    await library.init();
    const send = async (method: string, path: string, body: object) => {
      const request = new Request(`${ORIGIN}/api/library/assets${path}`, { method, body: JSON.stringify(body) });
      const reply = await library.handle(request);
      // A missing reply fails here too, since undefined isn't 200. Without the check, a refused
      // save would be timed as if it had worked.
      if (reply?.status !== 200) throw new Error(await reply?.text());
      await reply.arrayBuffer();
    };
    // Each file has 15 << 20 = 15,728,640 random bytes, which become 20,971,520 characters of
    // Base64. They are made once, so every edit sends the same large content again.
    const large = ['a.bin', 'b.bin'].map(path => ({ path, data: randomBytes(15 << 20).toString('base64') }));
    const skill = (prompt: string) => {
      const files = [{ path: 'SKILL.md', data: btoa(prompt) }, ...large];
      return { id: 'skill-1', name: '分镜', kind: 'prompt', prompt, skillPackage: { format: 1, entry: 'SKILL.md', files } };
    };
    await send('POST', '', skill('0'));
    // The prompt, and with it SKILL.md, is the only content that differs between edits. Together
    // with the first save, 21 requests carry 21 × 30 = 630 MiB of large files.
    for (let version = 1; version <= EDITS; version++) await send('PUT', '/skill-1', { ...skill(String(version)), version });

    const times: number[] = [];
    for (let n = 0; n < 15; n++) {
      const began = performance.now();
      await send('POST', '', { id: `line-${n}`, name: '一行', kind: 'prompt', prompt: '雨后的长街' });
      times.push(performance.now() - began);
    }
    // One copy of the two large files as Base64 would already take 40 MiB in the index, far above
    // the aim of 1 MiB.
    const size = statSync(library.indexPath(OWNER)).size / 2 ** 20;
    return [
      { name: `index with a Skill of 30 MiB, edited ${EDITS} times`, value: round(size, 3), aim: '≤ 1', unit: 'MiB' },
      { name: 'saving a one-line text in the same library', value: round(median(times), 0), aim: '≤ 100', unit: 'ms' },
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}) satisfies Measurement;
