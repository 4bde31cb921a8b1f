// Reads and writes a large draft away from the page's thread, which meanwhile goes on taking keystrokes.
import { type Commit, commitDraft, openDrafts } from './commit.ts';

const drafts = openDrafts();

self.addEventListener('message', async ({ data }: MessageEvent<Commit>) => self.postMessage(await commitDraft(drafts, data)));
