// Reads and writes a large draft in a worker, so that the page can still react to typing.
import { type Commit, commitDraft, openDrafts } from './commit.ts';

const drafts = openDrafts();

self.addEventListener('message', async ({ data }: MessageEvent<Commit>) => self.postMessage(await commitDraft(drafts, data)));
