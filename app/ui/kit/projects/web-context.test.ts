/*
 * Runs `WebProjectContext` against a fake server whose projects live in one array, starting with
 * only a canvas. Setting the owner and refreshing must add the account's project, rewrite the
 * address and announce the ready state.
 */
import { expect, test, vi } from 'vitest';
import { sha256 } from '../../../rules/bytes.ts';
import type { LocalProject } from '../contracts/projects.ts';
import { WebProjectContext } from './web-context.ts';

test("the web edition creates the account's own project if it doesn't exist yet, and opens it", async () => {
  const projects: LocalProject[] = [{ id: 'sheet', name: '画布', projectKind: 'canvas' }];
  vi.stubGlobal('DaveduWebVideo', {});
  vi.stubGlobal('fetch', async (_path: string, { body }: { body?: string }) => {
    if (body) projects.push(JSON.parse(body));
    return Response.json({ ok: true, projects, project: projects.at(-1) });
  });
  const navigate = vi.fn(() => true);
  vi.stubGlobal('RozudovuWorkspace', { navigate });
  const states: unknown[] = [];
  window.addEventListener('web-video:workspace-state', event => states.push((event as CustomEvent).detail));
  // The address names a canvas, which the context passes over. '#home' isn't a kept view, so it
  // becomes '#generate', and `next` is dropped.
  history.replaceState(null, '', '/video?project=sheet&next=assets#home');

  const context = new WebProjectContext();
  await context.setOwner('林');
  await context.refresh();
  const id = `web-video-${await sha256('林')}`;
  expect(projects.slice(1)).toEqual([{ id, name: '网页版视频' }]);
  expect(location.search + location.hash).toBe(`?project=${id}#generate`);
  expect(states.at(-1)).toEqual({ ready: true, error: '', loading: false, owner: '林' });
  context.open();
  expect(navigate).toHaveBeenCalledWith('/video#projects');
});
