// A worker that saves what the user types. Each save reads and writes the whole draft, which could delay typing in the page.
import { type Commit, commitDraft, openDrafts } from './commit.ts';

const drafts = openDrafts();

self.addEventListener('message', async ({ data }: MessageEvent<Commit>) => self.postMessage(await commitDraft(drafts, data)));
