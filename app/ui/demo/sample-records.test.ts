// The simulated cloud writes the sample records and pages read them, so this test reads them with the pages' own code.
import { expect, test } from 'vitest';
import { createCloud } from '../../../cloud/index.ts';
import { client } from '../../../cloud/test-client.ts';
import type { BrowserRecords } from '../../rules/browser-records.ts';
import { storedKeys } from '../../rules/stored-keys.ts';
import { type CanvasBoard, isMediaType } from '../canvas/board/document.ts';
import { resultPreviewUrl } from '../canvas/board/result-media.ts';
import { imageAddress } from '../chat/images/store.ts';
import { studioBatchPayload } from '../script/assets/handoff/payload.ts';
import { parseNovelBackup } from '../script/draft/backup.ts';

test('the pages can read the sample records, and the pictures and clips in them exist', async () => {
  const cloud = createCloud({ sampleWorks: true });
  const demo = await client(cloud, 'demo');
  const { records }: { records: BrowserRecords } = (await demo.get('/api/demo/records')).body;
  // Takes the values of the first group for a store. A missing group makes this throw, which fails
  // the test.
  const valuesIn = <Value>(store: string) =>
    records.rows.find(group => group.store === store)!.rows.map(row => row.value as Value);
  // Gathers the media addresses from the draft, the generated results, the board and the chats.
  // They are all requested together near the end.
  const addresses: string[] = [];

  const draft = valuesIn<{ value: object }>('drafts')[0]!.value;
  // The stored draft is wrapped as a backup so that it passes through the parser. The owner and
  // project are the same in the wrapper and in the arguments.
  const read = parseNovelBackup(
    JSON.stringify({ format: 'davedu-novel-backup-v2', owner: 'demo', projectId: 'demo-starlight', draft }),
    'demo',
    'demo-starlight',
  );
  // The third episode has no shot list at all, which is why the handover below takes only the
  // first two.
  expect(read.episodes.map(episode => episode.shots?.length)).toEqual([5, 4, undefined]);
  addresses.push(...read.projectAssets!.map(asset => asset.libraryUrl!));
  const library = (await demo.get('/api/library/assets')).body.assets;
  const handedOver = studioBatchPayload(read, read.episodes.slice(0, 2), library, { owner: 'demo', projectId: 'demo-starlight' });
  // 9 matches the 5 + 4 shots counted above, so a shot without a selected asset would lower the
  // number.
  expect(handedOver.shots.filter(shot => shot.selection.length)).toHaveLength(9);

  addresses.push(...valuesIn<{ dataUrl: string }>('generated_results').map(({ dataUrl }) => dataUrl));

  const board = valuesIn<{ document: CanvasBoard }>('boards')[0]!.document;
  const ids = board.nodes.map(({ id }) => id);
  // An edge to a node that isn't on the board would fail here.
  expect(board.edges.every(({ from, to }) => ids.includes(from) && ids.includes(to))).toBe(true);
  for (const node of board.nodes) if (isMediaType(node.type)) addresses.push(resultPreviewUrl(node, cloud.hosts.cloud, true));

  const texts = records.texts[0]!;
  const { threads } = JSON.parse(texts[storedKeys.chatIndex('demo')]!) as { threads: { id: string }[] };
  // The index supplies the thread ids, and each id leads to the key of its conversation. A listed
  // thread without a stored conversation makes `JSON.parse` throw.
  const history = threads.flatMap(({ id }) => JSON.parse(texts[storedKeys.chat('demo', id)]!).history);
  addresses.push(...history.flatMap(({ image }) => image?.urls.map(imageAddress) ?? []));

  const statuses = await Promise.all(addresses.map(async address => (await demo.get(address)).status));
  // Comparing whole lists shows the position of an address that failed, not just that one did.
  expect(statuses).toEqual(addresses.map(() => 200));
  // Read last, so the balance must still be 500 after all the requests above.
  expect((await demo.get('/auth/me')).body.user.credits).toBe(500);
  await cloud.close();
}, 60_000);
