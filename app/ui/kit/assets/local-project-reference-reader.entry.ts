// Reads what only the browser stores about an account's projects: drafts, pending changes, storyboards and video queues. The main
// process runs this module in its window before it removes a file, and holds the library's write queue until it has the result.
// So nothing here may send a request: it could wait for that queue. If one entry can't be read, the whole reading fails: with an
// incomplete list, a file could look unused.
import { databases } from '../../../rules/databases.ts';
import { isObject, objectOf, stringOf } from '../../../rules/records.ts';

export interface ProjectReferenceDocument {
  project: { id: string; name: string };
  value: unknown;
}

type Family = 'draft' | 'assets' | 'storyboard' | 'series';

const SCOPE = /^[\w-]{1,180}$/;
const FAMILIES: readonly { family: Family; prefix: string; rest: RegExp }[] = [
  { family: 'draft', prefix: 'rozudovu-workflow-v1:', rest: /^[\w-]{1,180}:(?:draft|config)$/ },
  { family: 'assets', prefix: 'rozudovu-script-assets-v1:', rest: /^(?:project:[\w-]{1,180})?$/ },
  { family: 'storyboard', prefix: 'workflow-storyboard-v1:', rest: SCOPE },
  { family: 'series', prefix: 'workflow-series-v1:', rest: SCOPE },
];

interface Entry {
  family: Family;
  /** The key after the owner. */
  rest: string;
  value: unknown;
}

function entriesOf(owner: string): Entry[] {
  const found: Entry[] = [];
  for (let index = 0; index < localStorage.length; index++) {
    const key = localStorage.key(index) ?? '';
    for (const { family, prefix, rest: form } of FAMILIES) {
      const own = prefix + owner;
      if (key !== own && !key.startsWith(`${own}:`)) continue;
      const rest = key.slice(own.length + 1);
      if (form.test(rest)) found.push({ family, rest, value: JSON.parse(localStorage.getItem(key) ?? 'null') });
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

export async function readProjectReferenceDocuments(owner: string): Promise<ProjectReferenceDocument[]> {
  if (typeof owner !== 'string' || !owner) throw new Error('账号无效');
  const entries = entriesOf(owner);

  const names = new Map<string, string>();
  for (const { family, rest, value } of entries) {
    if (family !== 'series') continue;
    const series = objectOf(value);
    const name = stringOf(series['projectName']) || stringOf(series['name']);
    if (name) names.set(rest, name);
    const episodes = series['episodes'];
    for (const episode of Array.isArray(episodes) ? episodes : []) {
      const { id, name } = objectOf(episode);
      if (name) names.set(`${rest}--episode-${stringOf(id)}`, stringOf(name));
    }
  }

  const documents: ProjectReferenceDocument[] = [];
  const add = (scope: string, value: unknown) => {
    if (!value) return;
    const record = objectOf(value);
    const id = scope.split('--episode-')[0] || 'standalone-script-assets';
    const own = stringOf(record['projectName']) || stringOf(objectOf(record['project'])['name']) || names.get(id);
    const name = own || (scope ? `项目 ${id}` : '独立剧本资产工作台');
    const episode = scope === id ? '' : names.get(scope);
    documents.push({ project: { id, name: episode ? `${name} · ${episode}` : name }, value });
  };
  for (const { family, rest, value } of entries) {
    if (family === 'draft' && rest.endsWith(':draft')) {
      const scope = rest.slice(0, -':draft'.length);
      const record = objectOf(value);
      add(scope, record['value'] ?? value);
      add(scope, objectOf(record['pending'])['value']);
    } else if (family === 'assets') add(rest.replace(/^project:/, ''), value);
    else if (family === 'storyboard') add(rest, value);
  }
  for (const run of await readRuns()) {
    if (!isObject(run) || run['owner'] !== owner || typeof run['projectId'] !== 'string') continue;
    const { projectId } = run;
    if (run['projectName']) names.set(projectId, stringOf(run['projectName']));
    add(run['episodeId'] ? `${projectId}--episode-${stringOf(run['episodeId'])}` : projectId, run);
  }
  return documents;
}
