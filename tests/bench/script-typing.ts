// Measures typing in an episode's text while the draft holds 2,000 shots: from the keystroke until it is painted.
import type { Measurement } from '../bench.ts';
import { signInWithProjects, typeInFrame } from '../bench-steps.ts';
import { median, round } from '../bench-windows.ts';
import { draftRow, handSplit, NOVEL, putDraft } from '../script-steps.ts';

const SHOTS = 2000;
const KEYSTROKES = 100;
/**
 * Leaves out the lines that begin with 第, the way chapter headings do, so the shots are made of
 * story text.
 */
const LINES = NOVEL.split('\n').filter(line => !line.startsWith('第'));
const NAMES = {
  character: ['沈青梧', '陆无声', '裴少卿'],
  scene: ['临江客栈', '灯市长街', '青峡'],
  prop: ['红灯笼', '青铜鱼符'],
} as const;

/**
 * Builds nine assets, three names for each of three kinds, with ids from character-0 to prop-2.
 * Every episode refers to all nine.
 */
function draftOf(project: string, episodeCount: number) {
  const projectAssets = Object.entries(NAMES).flatMap(([kind, names]) =>
    names.map((name, index) => {
      const id = `${kind}-${index}`;
      return {
        id,
        identityId: id,
        versionName: '基础版',
        kind: kind as keyof typeof NAMES,
        name,
        description: '',
        prompt: '',
        evidence: [],
        manual: true,
      };
    }),
  );
  const assetRefs = projectAssets.map(({ id }) => ({ assetId: id, evidence: [], manual: true }));
  const episodes = Array.from({ length: episodeCount }, () => {
    // SHOTS must divide evenly by the number of episodes: 40 episodes get 50 lines each, a single
    // one gets all 2000. When the story runs out of lines, the index starts over.
    const episode = handSplit(Array.from({ length: SHOTS / episodeCount }, (_, index) => `${LINES[index % LINES.length]}\n`));
    // Prompts are added after the split, each with the shot's text four times over, so the draft
    // is heavy in text and not just in the number of shots.
    for (const shot of episode.shots ?? [])
      Object.assign(shot, { prompt: `中景，镜头缓缓推近。${shot.text.repeat(4)}`, edited: true });
    return { ...episode, assetRefs };
  });
  return draftRow(project, episodes, { projectAssets });
}

/** Opens the first episode's text and gives its length as the page counts it. */
async function openSource(address: string): Promise<number> {
  // The two projects are opened one after the other in the same window, so the frame is chosen by
  // its exact address and not as the first one found.
  const frame = () => document.querySelector<HTMLIFrameElement>(`iframe[src="${address}"]`)?.contentWindow;
  const wait = (ms: number) => new Promise(done => setTimeout(done, ms));
  async function find(selector: string): Promise<HTMLElement> {
    // Waits without a limit. Selectors with ":enabled" also hold the steps back until a control
    // can really be used.
    for (; ; await wait(50)) {
      const found = frame()?.document.querySelector<HTMLElement>(selector);
      if (found) return found;
    }
  }
  window.RozudovuWorkspaceHost?.navigate(address);
  (await find('.episode:enabled')).click();
  // Open the AI settings, where the page shows the most: shot cards behind the dialog, and the list of shots beside the text.
  (await find('#studioAiMode:enabled')).click();
  const field = (await find('#novelSource:enabled')) as HTMLTextAreaElement;
  // Start and end are equal, so nothing is selected and typing replaces nothing. The new
  // characters go into the text after its first 20, with the rest of the episode behind them.
  field.setSelectionRange(20, 20);
  // Everything but the digits is removed, so a text such as "12,345" becomes 12345.
  return Number((await find('#novelLength')).textContent?.replace(/\D/g, ''));
}

/**
 * If the frame or the field is missing, this gives NaN, which equals no number, so the comparison
 * after the typing fails as it should.
 */
function countedLength(address: string): number {
  const page = document.querySelector<HTMLIFrameElement>(`iframe[src="${address}"]`)?.contentDocument;
  return Number(page?.querySelector('#novelLength')?.textContent?.replace(/\D/g, ''));
}

export default (async launcher => {
  const program = await launcher.openProgram('inside');
  const shapes = [
    { project: 'forty', episodes: 40, name: 'keystroke, 2,000 shots in 40 episodes' },
    { project: 'single', episodes: 1, name: 'keystroke, 2,000 shots in one episode' },
  ];
  try {
    await signInWithProjects(
      program,
      shapes.map(({ project }) => project),
    );
    const lines = [];
    for (const { project, episodes, name } of shapes) {
      // The draft goes into the database before `openSource` navigates to its project, so the page
      // opens with all 2000 shots.
      await program.run(putDraft, ...draftOf(project, episodes));
      const address = `/novel-script?project=${project}`;
      const length = await program.run(openSource, address);
      const times = await program.run(typeInFrame, address, '#novelSource', KEYSTROKES);
      // Each keystroke must add exactly one to the count: 5000 before means 5100 after. Otherwise
      // the times would belong to keys that the page lost or has not yet taken in.
      if ((await program.run(countedLength, address)) !== length + KEYSTROKES)
        throw new Error('The page did not follow the typing.');
      const detail = `95 of 100; median ${round(median(times), 1)} ms, slowest ${round(times.at(-1) ?? 0, 1)} ms`;
      // Index 94 is the 95th of 100 values. This and the slowest, read from the end, rely on
      // `typeInFrame` returning the times in ascending order.
      lines.push({ name, value: round(times[94] ?? 0, 1), unit: 'ms', aim: '≤ 16', detail });
    }
    return lines;
  } finally {
    await program.close();
  }
}) satisfies Measurement;
