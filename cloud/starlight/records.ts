// The part of the sample production that pages keep in the browser: script draft, gallery, conversations and a board. Each record
// has the form in which its page stores it; app/ui/demo/sample-records.test.ts reads them as the pages do.
import type { BrowserRecords, RecordGroup } from '../../app/rules/browser-records.ts';
import { recordKeys } from '../../app/rules/databases.ts';
import { storedKeys } from '../../app/rules/stored-keys.ts';
import { cut } from '../../app/rules/text.ts';
import type { Cloud } from '../index.ts';
import type { CloudAsset } from '../library/library.ts';
import { HOUR } from '../video/past-works.ts';
import { TALKS } from './talks.ts';
import { ASSETS, type Asset, chapters, DRAFT, EPISODES, episodeId, PROJECT, screenplayOf, TITLE } from './story.ts';
import { jobOf, OWNER, PICTURES, picturesOf, videoOf } from './works.ts';

/**
 * Records hold this address instead of the picture's bytes, even in the gallery's field `dataUrl`,
 * so the picture itself stays in the cloud.
 */
const imageOf = (name: string, index = 0) => `/api/image-generation/jobs/${jobOf(name)}/images/${index}`;

/** Up to three lines of a screenplay that name the asset. */
const quotes = (text: string, { name, spoken = name }: Asset): string[] =>
  text
    .split('\n')
    .filter(line => line.includes(spoken))
    .slice(0, 3);

/**
 * Builds the draft in the state after a finished adaptation: each episode has its chapter as the
 * source, its screenplay as the applied result, and its confirmations set. The library links at
 * the end use the asset's own id, so they work only while the library holds these assets under the
 * same ids.
 */
function scriptDraft(): object {
  // Matched to the episodes by index. `chapters` cuts from one episode's opening words to the next
  // one's, so `EPISODES` must keep the order of the novel.
  const sources = chapters();
  // An episode refers only to assets that its screenplay names: the lake at the lantern festival
  // is missing from the first two. The pin is found by its shorter `spoken` word. The last episode
  // has no storyboard, so its record lacks the field `shots` altogether instead of having an empty
  // list.
  const episodes = EPISODES.map((episode, index) => {
    const { title, summary, shots, storyboard } = episode;
    const script = screenplayOf(episode);
    return {
      ...{ id: episodeId(index), title, script, summary, notes: '', source: '', start: 0, end: 0, versions: [] },
      ...{ inputKind: 'novel', processingMode: 'adapt', imported: true, episodeConfirmed: true, episodeRangeConfirmed: true },
      adaptation: {
        source: sources[index],
        result: { title, script, summary, notes: '' },
        ...{ applied: true, reviewConfirmed: true },
      },
      assetRefs: ASSETS.map(asset => ({ assetId: asset.id, evidence: quotes(script, asset), manual: true })).filter(
        ref => ref.evidence.length,
      ),
      ...(storyboard && { shots: shots.map((shot, at) => ({ id: `starlight-shot-${index + 1}-${at + 1}`, ...shot })) }),
    };
  });
  // Evidence for the whole project comes from all episodes joined, still with at most three lines
  // per asset. Those for the hat character all come from the first episode, which names him often
  // enough. Unlike the references of an episode, an asset without evidence would stay in the list.
  const whole = EPISODES.map(screenplayOf).join('\n');
  return {
    ...{
      id: DRAFT,
      name: TITLE,
      source: '',
      mode: 'script',
      count: 1,
      seconds: 120,
      chunk: 5000,
      splitMode: 'length',
    },
    ...{ instructions: '', outlineInstructions: '', bible: '', outline: '', inputKind: 'novel', selected: 0 },
    studio: {
      ...{
        style: 'none',
        styleChoice: { type: 'preset', id: 'period', version: 1 },
        ratio: '16:9',
        scope: 'all',
        splitMethod: 'ai',
      },
      rules:
        '按动作、对白与场景变化划分镜头，每个镜头只写一个动作。写清景别、运镜、光与声音；夜景只留一个光源：星星灯。对白保留原句。',
    },
    episodes,
    assetCatalogVersion: 1,
    projectAssets: ASSETS.map(asset => ({
      ...{ id: asset.id, kind: asset.kind, name: asset.name, description: asset.description, prompt: asset.prompt },
      ...{ identityId: asset.id, versionName: '基础版', evidence: quotes(whole, asset) },
      ...(asset.kind === 'character' && { role: 'lead', gender: asset.gender }),
      ...{ libraryId: asset.id, libraryName: asset.name, libraryUrl: `/api/library/assets/${asset.id}/content?version=1` },
    })),
  };
}

/**
 * One row for each picture, not for each job, which is why the id joins job and index. The first
 * picture of a job has the plain title, the second gets " 2" after it. The expiry is taken from
 * the job, so record and stored picture agree on it.
 */
const gallery = (cloud: Cloud): RecordGroup => ({
  ...{ database: 'assetLibrary', store: 'generated_results', unless: { field: 'owner', is: OWNER } },
  rows: picturesOf(cloud)
    // The picture of a conversation is shown in that conversation, not here.
    .filter(({ picture }) => picture.name !== 'chat')
    .map(({ picture, job, index, width, height }) => ({
      value: {
        ...{ id: `${job.jobId}-${index}`, jobId: job.jobId, jobProtocol: 1, index, owner: OWNER, projectId: PROJECT },
        ...{ prompt: job.prompt, ratio: job.ratio, count: job.count, steps: 6, resolution: job.resolution },
        ...{ createdAt: job.createdAt, name: `${picture.title}${index ? ` ${index + 1}` : ''}`, pending: false, accepted: true },
        ...{
          dataUrl: imageOf(picture.name, index),
          mimeType: 'image/png',
          width,
          height,
          expiresAt: job.keptUntil,
          saved: false,
        },
      },
    })),
});

/**
 * Returns texts by storage key: one for each conversation with its turns, and one index that lists
 * the conversations. Both use the same conversation id, by which an entry of the index leads to
 * its turns.
 */
function conversations({ clock }: Cloud): Record<string, string> {
  const now = clock.now();
  const texts: Record<string, string> = {};
  const threads = TALKS.map(({ id, memory = '', age, turns }) => {
    const history = turns.map(({ picture, ...turn }, index) => {
      // Undefined for a turn without a picture, and then the turn gets no image fields. A name
      // that `PICTURES` lacks has the same effect, without an error.
      const made = PICTURES.find(({ name }) => name === picture);
      // Turns are three minutes apart, and the last one starts three minutes before the
      // conversation's age. With three turns and an age of 1.4 hours, they start 9, 6 and 3
      // minutes before that moment. Rounding down keeps the time whole although the age is a
      // fraction.
      const createdAt = Math.floor(now - age * HOUR - (turns.length - index) * 180_000);
      const payload = made && {
        jobId: jobOf(made.name),
        projectId: PROJECT,
        prompt: made.prompt,
        ratio: made.ratio,
        count: 1,
        steps: 6,
      };
      // The duration grows with the answer, 6 seconds plus 30 ms for each character, so 100
      // characters give 9 seconds. `turn` no longer contains `picture`, which `image` replaces.
      return {
        ...{ id: `${id}-${index + 1}`, mode: 'chat', createdAt, durationMs: 6000 + turn.answer.length * 30, ...turn },
        ...(made && { imagePrompt: made.prompt, image: { payload, status: 'completed', urls: [imageOf(made.name)] } }),
      };
    });
    texts[storedKeys.chat(OWNER, id)] = JSON.stringify({ version: 1, memory, history });
    // The page also uses the first question as the conversation's title.
    const title = cut(turns[0]!.question, 36);
    return { id, title, projectId: PROJECT, taskId: '', documentKind: 'chat', updatedAt: Math.floor(now - age * HOUR) };
  });
  // The `map` above has already stored the turns of each conversation as a side effect. The index
  // keeps the order of `TALKS`, the latest first.
  texts[storedKeys.chatIndex(OWNER)] = JSON.stringify({ version: 1, threads, tasks: [] });
  return texts;
}

/** A board with three rows, each from a sentence to a picture to a clip. */
function board({ clock }: Cloud): RecordGroup {
  // Nodes, assets and links all begin with this id, so the short names in `links` become node ids
  // when it is put before them.
  const id = 'starlight-opening';
  // Each `name` must be in `PICTURES`, or building the board throws. It also selects the clip, and
  // the position in this list sets the row's height on the board.
  const rows = [
    { name: 'inn', text: '镜头一 · 客栈\n\n夜里，檐下的灯一盏盏亮起。她合上账本，抬头看向来客。' },
    { name: 'window', text: '镜头二 · 雪山\n\n月光先落在山脊上，再落到一扇亮着的窗。' },
    { name: 'lanterns', text: '镜头三 · 归星\n\n千盏河灯升起，其中一盏没有落回来。' },
  ];
  // Columns stand at x = 0, 410, 820 and 1230, rows at y = 0, 360 and 720. The idea's y of 360
  // puts it level with the middle row.
  const nodes = [
    {
      ...{ id: `${id}-idea`, type: 'text', name: '片头 15 秒', x: 0, y: 360 },
      text: '星光旅行 · 片头\n\n三个镜头，每个五秒。\n越往后，画面里的灯越多，人越小。\n最后一盏灯变成片名里的那颗星。',
    },
    ...rows.flatMap(({ name, text }, row) => {
      const picture = PICTURES.find(one => one.name === name)!;
      const at = { y: row * 360 };
      const made = { prompt: picture.prompt, ratio: picture.ratio, count: 1 };
      // The clip carries the same prompt and ratio as the picture it follows; only the address of
      // the result differs.
      return [
        { id: `${id}-${name}-text`, type: 'text', name: `镜头${'一二三'[row]}`, x: 410, ...at, text },
        {
          id: `${id}-${name}-image`,
          type: 'image',
          name: picture.title,
          x: 820,
          ...at,
          asset: `${id}-${name}-image`,
          resultUrl: imageOf(name),
          ...made,
        },
        {
          id: `${id}-${name}-video`,
          type: 'video',
          name: `${picture.title} · 成片`,
          x: 1230,
          ...at,
          asset: `${id}-${name}-video`,
          resultUrl: videoOf(name),
          ...made,
        },
      ];
    }),
  ];
  // Three pairs for each row, so nine links in all. `flatMap` removes just one level of nesting
  // and leaves the pairs whole. Renaming a node's suffix above requires the same change here,
  // because nothing checks that both ends of a link exist.
  const links = rows.flatMap(({ name }) => [
    ['idea', `${name}-text`],
    [`${name}-text`, `${name}-image`],
    [`${name}-image`, `${name}-video`],
  ]);
  const document = {
    ...{ version: 1, id, projectId: PROJECT, name: '片头 · 从一句话到一段视频', updatedAt: Math.floor(clock.now() - HOUR) },
    ...{ view: { x: 36, y: 48, z: 0.56 }, grid: true, nodes },
    edges: links.map(([from, to], index) => ({ id: `${id}-link-${index + 1}`, from: `${id}-${from}`, to: `${id}-${to}` })),
  };
  // The record and its `unless` condition must use the identical text, so it is built once.
  const scope = `account:${encodeURIComponent(OWNER)}`;
  return {
    ...{ database: 'creativeCanvas', store: 'boards', unless: { field: 'scope', is: scope } },
    rows: [{ value: { key: recordKeys.canvas(OWNER, id), scope, document } }],
  };
}

/** Returns null if the account has no sample production, or if none of its pictures exist. */
export function browserRecords(cloud: Cloud, username: string): BrowserRecords | null {
  // Gallery, conversations and board all point to pictures in the cloud, so without any picture
  // they would show broken links.
  if (username !== OWNER || !picturesOf(cloud).length) return null;
  // This row names its key beside the value, whereas the rows of the gallery and the board consist
  // of a value alone, the board's with its key inside.
  const draft: RecordGroup = {
    ...{ database: 'novelDrafts', store: 'drafts' },
    rows: [{ key: recordKeys.novelDraft(OWNER, PROJECT), value: { revision: 1, legacyRaw: null, value: scriptDraft() } }],
  };
  // Takes every library asset of the account, including those that don't belong to the sample
  // production.
  const files = [...cloud.state.table<CloudAsset>('assets').values()]
    .filter(asset => asset.username === OWNER)
    .map(({ id }) => id);
  return { texts: [conversations(cloud)], rows: [draft, gallery(cloud), board(cloud)], files };
}
