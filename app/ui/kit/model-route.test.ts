/*
 * Checks where `modelRoutes` writes a new model, using a simulated service that holds one set of
 * settings and one route. `service` answers readings and records every other request in `writes`,
 * so a test can tell exactly what was sent. Locks are replaced by a queue within the page.
 */
import { beforeAll, expect, test } from 'vitest';
import { serial } from '../../rules/queue.ts';
import { modelRoutes, type RouteCall } from './model-route.ts';

beforeAll(() => {
  const inTurn = serial();
  Object.assign(navigator, {
    locks: { request: (_name: string, _options: object, work: () => Promise<unknown>) => inTurn(work) },
  });
});

const PLACE = { purpose: 'storyboard', task: 'split', projectId: 'p' };
const OWN = { source: 'custom', endpoint: 'https://own.test', model: 'a' };

function service(primary: object) {
  const settings = { selectionSource: 'inherit', endpoint: 'https://general.test', model: 'a' };
  const writes: unknown[] = [];
  const call: RouteCall = async (path, body) => {
    // A copy, because readings keep this object. Otherwise saving `b` would also change
    // `expected`, and the second change would go unnoticed.
    if (!body) return { settings: { ...settings } };
    if (body.action === 'creative-route-read') return { primary, backup: { ...OWN, keyConfigured: true } };
    writes.push([path, body]);
    if (typeof body.modelId === 'string') settings.model = body.modelId;
    return {};
  };
  return { routes: modelRoutes(call, '不完整'), writes };
}

test('when two windows change the model at the same time, the second one writes nothing', async () => {
  const { routes, writes } = service({ source: 'inherit' });
  const expected = await routes.read(PLACE);
  const change = (id: string) =>
    routes.change({ lock: 'l', expected, changedText: '已变化', save: found => routes.saveModel(found, id) });
  // The second change expects `a` but finds `b` under the lock, so it fails before saving.
  const [first, second] = await Promise.allSettled([change('b'), change('c')]);
  expect(first).toMatchObject({ value: { profile: { model: 'b' } } });
  expect(second).toMatchObject({ reason: { message: '已变化' } });
  // The settings are inherited, so the model is saved under `reasoning`, not `storyboard`.
  expect(writes).toEqual([['/api/script-assets/settings?purpose=reasoning', { modelId: 'b' }]]);
});

test("a new model for a project's own route is saved in that route, and the backup keeps its stored key", async () => {
  const { routes, writes } = service(OWN);
  const reading = await routes.read(PLACE);
  await routes.list(reading);
  await routes.saveModel(reading, 'b');
  // The list is requested through the route too, since its primary entry is custom.
  expect(writes).toMatchObject([
    ['/api/script-assets/storyboard', { action: 'creative-route-models' }],
    [
      '/api/script-assets/storyboard',
      { action: 'creative-route-save', primary: { modelId: 'b' }, backup: { ...OWN, apiKey: '' } },
    ],
  ]);
});
