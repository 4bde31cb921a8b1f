// Measures a long document with a large library: from the click that splits the document until the panel shows all planned shots.
import { SAMPLE_PASSWORD } from '../../cloud/account/accounts.ts';
import type { Measurement } from '../bench.ts';
import { median, round } from '../bench-windows.ts';

const SHOTS = 1_000;
const ASSETS = 300;

/**
 * The kind repeats every 3 numbers and the digits every ASSETS numbers. As 300 is a multiple of 3,
 * exactly 300 different names result, so every name in a shot matches an asset: name(7) and
 * name(307) are both 古镇007号. An ASSETS that 3 doesn't divide would give more names than assets.
 */
const name = (number: number) => `${['侠客', '古镇', '宝物'][number % 3]}${String(number % ASSETS).padStart(3, '0')}号`;
const shot = (index: number) => {
  // Shot 0 gets the names 0 to 3. The fourth has the same kind as the first and is the first name
  // of the next shot; in shot 99 it wraps from 300 to 侠客000号.
  const [hero, place, prop, other] = [0, 1, 2, 3].map(offset => name(3 * index + offset));
  return [
    `分段${index + 1}`,
    `【场景】${place}【道具】${prop}`,
    `主体：${hero}=@，${other}（黑衣）`,
    `镜头1：全景，暮色压江。${hero}缓缓走过长街，雨水从檐角落下，远处传来更鼓。`,
    `镜头2：近景，@${prop} 在灯下泛着微光；${other}转身，望向${name(3 * index + 7)}的方向。`,
    `台词：${hero}（低声）：“这盏灯，可还卖？”`,
    '结束',
  ].join('\n');
};

export default (async launcher => {
  const program = await launcher.openProgram('inside');
  try {
    const names = Array.from({ length: ASSETS }, (_, number) => name(number));
    await program.run(
      async ({ password, names }) => {
        // The function is sent to the page as source text, so it can't use this module's
        // variables. Everything it needs comes in as an argument or is defined inside.
        const post = (path: string, body: object) =>
          fetch(path, { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) });
        await post('/auth/login', { username: 'demo', password });
        await post('/api/library/projects', { id: 'long', name: '长篇' });
        for (const [index, name] of names.entries()) {
          // A different width for each asset gives no two of them the same picture.
          const dataUrl = Object.assign(document.createElement('canvas'), { width: index + 1, height: 1 }).toDataURL();
          await post('/api/library/assets', { id: `a${index}`, name, kind: 'character', projectId: 'long', dataUrl });
        }
        // The mark disappears with the reload, which is how `isOpen` tells the new page from the
        // old. The timer lets this call return its result before the page goes away.
        Object.assign(window, { before: true });
        setTimeout(() => location.reload());
      },
      { password: SAMPLE_PASSWORD, names },
    );
    const isOpen = () => !('before' in window) && window.RozudovuWorkspaceHost?.navigate('/?project=long#generate');
    while (!(await program.run(isOpen).catch(() => false))) await new Promise(done => setTimeout(done, 100));

    const text = Array.from({ length: SHOTS }, (_, index) => shot(index)).join('\n\n');
    const runs = await program.run(async text => {
      const pause = (ms: number) => new Promise(done => setTimeout(done, ms));
      const frame = () => window.frames[0] as (Window & typeof globalThis) | undefined;
      while (!frame()?.DaveduProjects?.id() || !frame()?.DaveduBatchRunner) await pause(100);
      const page = frame() as Window & typeof globalThis;
      const find = (id: string) => page.document.getElementById(id) as HTMLInputElement;
      await page.DaveduBatchRunner?.open();
      const files = new page.DataTransfer();
      files.items.add(new page.File([text], '长篇.txt'));
      // A file input accepts only a FileList, which a DataTransfer can supply. `Object.assign`
      // returns the input itself, so the event goes to it.
      Object.assign(find('batchFiles'), { files: files.files }).dispatchEvent(new Event('change'));
      while (!find('batchNotice').textContent?.includes('已读取')) await pause(20);

      const runs = [];
      for (let turn = 0; turn < 5; turn++) {
        // When the click returns, the notice must no longer show 已识别 from the turn before, or the
        // loop below would end at once.
        Object.assign(find('batchStartMarker'), { value: '分段' }).dispatchEvent(new Event('change'));
        Object.assign(find('batchEndMarker'), { value: '结束' }).dispatchEvent(new Event('change'));
        await pause(500);
        const began = performance.now();
        let held = 0;
        find('batchAnalyze').click();
        // A timer of 0 ms can't fire while the page is busy, so the longest gap between two passes
        // shows the longest block. A task of 120 ms between two passes makes `held` at least 120.
        for (let last = began; !find('batchNotice').textContent?.includes('已识别'); last = performance.now()) {
          await pause(0);
          held = Math.max(held, performance.now() - last);
        }
        // The timer set in the animation callback runs after that frame, so `whole` includes
        // drawing the result.
        await new Promise(drawn => requestAnimationFrame(() => setTimeout(drawn)));
        runs.push({ whole: performance.now() - began, held, summary: find('batchSummary').textContent });
      }
      return runs;
    }, text);
    const figure = (name: 'whole' | 'held') => ({
      value: round(median(runs.map(run => run[name])), 0),
      unit: 'ms',
      detail: `${round(runs[0]?.[name] ?? 0, 0)} ms the first time`,
    });
    // A turn that planned fewer shots would look fast, so every turn must have the full summary
    // before its time counts.
    if (!runs.every(({ summary }) => summary === `${SHOTS} 个分镜 · ${SHOTS} 个素材提醒`))
      throw new Error(`Not all were planned: ${runs[0]?.summary}`);
    return [
      { name: '1,000 shots over 300 assets split, planned and shown', aim: '≤ 500', ...figure('whole') },
      { name: 'longest time that the page is blocked by this', aim: '≤ 50', ...figure('held') },
    ];
  } finally {
    await program.close();
  }
}) satisfies Measurement;
