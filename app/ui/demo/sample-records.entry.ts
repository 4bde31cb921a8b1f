// Writes the sample records that pages keep in the browser's own stores. The host page does this when it first sees an account.
import type { BrowserRecords, RecordGroup } from '../../rules/browser-records.ts';
import { databases } from '../../rules/databases.ts';
import { storedKeys } from '../../rules/stored-keys.ts';
import { announceLibraryChange } from '../kit/assets/library-signal.ts';
import { database } from '../kit/database.ts';
import { localMode } from '../kit/desktop.ts';
import { workspaceMessage, type PageMessage } from '../kit/page/frame-client.ts';
import { readAccount } from '../kit/projects/project-page.ts';
import { request } from '../kit/request.ts';
import { stored } from '../kit/stored.ts';

type Rows = Record<string, object>;

/** Skips a group if the user already has such records, so that their own work isn't mixed with samples. */
async function addRows({ database: name, store, unless, rows }: RecordGroup): Promise<void> {
  await database<Rows>(databases[name]).run([store], 'readwrite', async tx => {
    if (unless) {
      const known = await tx.all(store);
      if (known.some(record => Reflect.get(record, unless.field) === unless.is)) return;
    }
    for (const { key, value } of rows) if (!key || !(await tx.get(store, key))) await tx.put(store, value, key);
  });
}

function addTexts(texts: Record<string, string>): void {
  const entries = Object.entries(texts).map(([key, text]) => ({ place: stored(key), text }));
  if (entries.some(({ place }) => place.get())) return;
  for (const { place, text } of entries) place.set(text);
}

/** Copies the sample works from the cloud to this computer. Their projects must exist first: reading the list creates them. */
async function addFiles(ids: string[], owner: string): Promise<void> {
  await request('/api/library/projects', { owner });
  await request('/api/desktop-local/migrate', { method: 'POST', json: { ids }, owner, timeoutMs: 120_000 });
  announceLibraryChange();
}

async function addSamples(owner: string): Promise<void> {
  const done = stored(storedKeys.sampleRecords(owner));
  if (!owner || done.get()) return;
  const { records } = await request<{ records: BrowserRecords | null }>('/api/demo/records', { owner });
  for (const group of records?.rows ?? []) await addRows(group);
  records?.texts.forEach(addTexts);
  done.set('1');
  if (records && localMode()) await addFiles(records.files, owner);
}

/** The latest call of `add`. Calls run one after another, because the host and a page may report the same account together. */
let last: Promise<void> = Promise.resolve();
const add = (owner: string) => {
  last = last.then(() => addSamples(owner)).catch(error => console.warn('The sample records could not be added.', error));
};

window.addEventListener('message', event => {
  const message = workspaceMessage<PageMessage>(event);
  if (message?.type === 'owner' && typeof message.owner === 'string') add(message.owner);
});
readAccount().then(add, () => {});
