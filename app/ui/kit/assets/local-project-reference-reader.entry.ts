// Reads what only the browser stores about an account's projects: drafts, pending changes, storyboards, video queues, batches and
// scripts. The main process runs this module in its window before it removes a file, and holds the library's write queue until it
// has the result. So nothing here may send a request: it could wait for that queue. With an incomplete list, a file could look
// unused. So a record that can't be read is reported as `unreadable`, and then all files of its project count as used.
import { databases, recordKeys } from '../../../rules/databases.ts';
import { isObject, objectOf, stringOf } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { database } from '../database.ts';

export interface ProjectReferenceDocument {
  project: { id: string; name: string };
  value: unknown;
  filesOnly?: boolean;
  unreadable?: boolean;
}

type Family = 'draft' | 'assets' | 'storyboard' | 'series' | 'batch';

const SCOPE = /^[\w-]{1,180}$/;
const FAMILIES: readonly { family: Family; prefix: string; rest: RegExp }[] = [
  { family: 'draft', prefix: 'rozudovu-workflow-v1:', rest: /^[\w-]{1,180}:draft$/ },
  { family: 'assets', prefix: 'rozudovu-script-assets-v1:', rest: /^(?:project:[\w-]{1,180})?$/ },
  { family: 'storyboard', prefix: 'workflow-storyboard-v1:', rest: SCOPE },
  { family: 'series', prefix: 'workflow-series-v1:', rest: SCOPE },
  { family: 'batch', prefix: 'davedu-batch-v1:', rest: SCOPE },
];

interface Entry {
  family: Family;
  /** A project's id, or that of one of its episodes. Empty for the script assets that belong to no project. */
  scope: string;
  /** Undefined if the entry is damaged. */
  value: unknown;
}

function parsed(text: string | null): unknown {
  try {
    return JSON.parse(text ?? 'null');
  } catch {
    return undefined;
  }
}

function entriesOf(owner: string): Entry[] {
  const found: Entry[] = [];
  for (const key of Object.keys(localStorage)) {
    for (const { family, prefix, rest: form } of FAMILIES) {
      const own = prefix + (family === 'batch' ? encodeURIComponent(owner) : owner);
      if (key !== own && !key.startsWith(`${own}:`)) continue;
      const rest = key.slice(own.length + 1);
      const scope = rest.replace(/^project:|:draft$/g, '');
      if (form.test(rest)) found.push({ family, scope, value: parsed(localStorage.getItem(key)) });
    }
  }
  return found;
}

/** The video queues. Their database belongs to another page, so this code must neither create nor upgrade it. */
async function readRuns(): Promise<unknown[]> {
  const { name } = databases.workflowVideo;
  if (!(await indexedDB.databases()).some(found => found.name === name)) return [];
  const db = await new Promise<IDBDatabase>((resolve, reject) => {
    const request = indexedDB.open(name);
    request.onupgradeneeded = () => {
      request.transaction?.abort();
      reject(new Error('队列数据库已变化'));
    };
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
  try {
    if (!db.objectStoreNames.contains('runs')) throw new Error('队列记录无法读取');
    return await new Promise<unknown[]>((resolve, reject) => {
      const transaction = db.transaction('runs', 'readonly');
      const request = transaction.objectStore('runs').getAll();
      transaction.oncomplete = () => resolve(request.result);
      transaction.onabort = () => reject(transaction.error ?? new Error('队列记录无法读取'));
    });
  } finally {
    db.close();
  }
}

/** The fields of a script's asset that name files. `imageKey` names a generated picture, which may not be in the library yet. */
interface ScriptImage {
  libraryId?: string;
  imageKey?: string;
}

interface ScriptAsset extends ScriptImage {
  voiceId?: string;
  previousImage?: ScriptImage;
}

interface Script {
  projectAssets?: ScriptAsset[];
  /** Only older drafts have assets here. */
  episodes?: { assets?: ScriptAsset[] }[];
}

interface MadePicture {
  id: string;
  sourceAsset?: { studioKey?: string };
}

/** The ids of the pictures and voices that a script shows, and of the pictures that the user can restore. */
function scriptFiles({ projectAssets = [], episodes = [] }: Script, made: readonly MadePicture[]): string[] {
  const assets = [...projectAssets, ...episodes.flatMap(({ assets = [] }) => assets)];
  const images: ScriptImage[] = assets.flatMap(asset => [asset, asset.previousImage ?? {}]);
  const jobs = new Set(images.flatMap(({ imageKey }) => imageKey ?? []));
  const pictures = made.filter(({ sourceAsset }) => jobs.has(sourceAsset?.studioKey ?? ''));
  const inLibrary = [...images.map(({ libraryId }) => libraryId), ...assets.map(({ voiceId }) => voiceId)];
  return [...inLibrary.flatMap(id => id || []), ...pictures.map(({ id }) => id)];
}

/** The pictures that the image page has made, also those that only its journal has. */
async function readMadePictures(owner: string): Promise<MadePicture[]> {
  const images = database<{ generated_results: MadePicture }>(databases.assetLibrary);
  const stored = (await images.exists())
    ? await images.run(['generated_results'], 'readonly', tx => tx.all('generated_results'))
    : [];
  return [...stored, ...(JSON.parse(localStorage.getItem(storedKeys.imageJobs(owner)) ?? '[]') as MadePicture[])];
}

/** The scripts of the script workbench. Their restore points don't count. */
async function readScripts(owner: string): Promise<ProjectReferenceDocument[]> {
  const drafts = database<{ drafts: { value: Script } }>(databases.novelDrafts);
  const stored = (await drafts.exists()) ? await drafts.run(['drafts'], 'readonly', tx => tx.keys('drafts')) : [];
  const documents: ProjectReferenceDocument[] = [];
  let made: Promise<MadePicture[]> | undefined;
  // Older versions stored the scripts in `localStorage`, under the same keys.
  for (const key of new Set([...stored.map(String), ...Object.keys(localStorage)])) {
    const id = /,"([\w-]+)"\]$/.exec(key)?.[1] ?? '';
    if (key !== recordKeys.novelDraft(owner, id)) continue;
    const project = { id, name: `项目 ${id}` };
    try {
      // One transaction for each script: a damaged record would end a common one.
      const row = stored.includes(key)
        ? await drafts.run(['drafts'], 'readonly', tx => tx.get('drafts', key))
        : { value: JSON.parse(localStorage.getItem(key) ?? 'null') };
      made ??= readMadePictures(owner);
      documents.push({ project, value: { assetIds: scriptFiles(objectOf(row).value as Script, await made) }, filesOnly: true });
    } catch {
      documents.push({ project, value: {}, filesOnly: true, unreadable: true });
    }
  }
  return documents;
}

export async function readProjectReferenceDocuments(owner: string): Promise<ProjectReferenceDocument[]> {
  if (typeof owner !== 'string' || !owner) throw new Error('账号无效');
  const entries = entriesOf(owner);

  const names = new Map<string, string>();
  for (const { family, scope, value } of entries) {
    if (family !== 'series') continue;
    const series = objectOf(value);
    const name = stringOf(series['projectName']) || stringOf(series['name']);
    if (name) names.set(scope, name);
    const episodes = series['episodes'];
    for (const episode of Array.isArray(episodes) ? episodes : []) {
      const { id, name } = objectOf(episode);
      if (name) names.set(`${scope}--episode-${stringOf(id)}`, stringOf(name));
    }
  }

  const documents = await readScripts(owner);
  const add = (scope: string, value: unknown, more: Partial<ProjectReferenceDocument> = {}) => {
    if (!value) return;
    const record = objectOf(value);
    const id = scope.split('--episode-')[0] || 'standalone-script-assets';
    const own = stringOf(record['projectName']) || stringOf(objectOf(record['project'])['name']) || names.get(id);
    const name = own || (scope ? `项目 ${id}` : '独立剧本资产工作台');
    const episode = scope === id ? '' : names.get(scope);
    documents.push({ project: { id, name: episode ? `${name} · ${episode}` : name }, value, ...more });
  };
  for (const { family, scope, value } of entries) {
    if (family === 'series') continue;
    if (value === undefined) add(scope, {}, { filesOnly: true, unreadable: true });
    else if (family === 'batch') add(scope, { shots: objectOf(value)['shots'] }, { filesOnly: true });
    else if (family === 'draft') {
      const record = objectOf(value);
      add(scope, record['value'] ?? value);
      add(scope, objectOf(record['pending'])['value']);
    } else add(scope, value);
  }
  for (const run of await readRuns()) {
    if (!isObject(run) || run['owner'] !== owner || typeof run['projectId'] !== 'string') continue;
    const { projectId } = run;
    if (run['projectName']) names.set(projectId, stringOf(run['projectName']));
    add(run['episodeId'] ? `${projectId}--episode-${stringOf(run['episodeId'])}` : projectId, run);
  }
  return documents;
}
