/*
 * Checks how addresses and projects are matched: which rail entry an address selects, whether it
 * counts as inside a project, and which address opens another project from the present page. The
 * functions under test are called directly with made-up addresses and pages.
 */
import { expect, test } from 'vitest';
import { destination } from './project-chooser.tsx';
import { isProjectSurface, selectedEntry } from './rail-entries.ts';

test.each([
  // address, selected entry, whether the address is inside a project
  ['/#projects', 'projects', false],
  ['/?next=generate#projects', 'video', false],
  ['/?project=p1', 'projectHome', false],
  ['/?project=p1#home', 'projectHome', true],
  ['/?project=p1#generate', 'video', true],
  ['/?project=p1#assets', 'assets', true],
  ['/#models', 'models', false],
  ['/canvas.html?project=p1', 'canvas', true],
  ['/canvas?project=p1&legacy=1', 'canvas', false],
  ['/image.html?project=p1#assets', 'image', true],
  ['/novel-script/?project=p1', 'novelScript', true],
  ['/auto-edit/music?project=p1', 'editing', true],
  ['/team.html', 'team', false],
  ['/admin', 'admin', false],
  ['/billing?project=p1', '', false],
])('the address %s selects the entry "%s"', (address, entry, inside) => {
  const url = new URL(address, location.origin);
  // `selectedEntry` is told that a project is open in every row, so a bare home address gives
  // `projectHome` even where the second result is false.
  expect([selectedEntry(url, true), isProjectSurface(url)]).toEqual([entry, inside]);
});

test('a chosen project opens on the same kind of page if possible, and a canvas project always as a canvas', () => {
  const studio = { id: 'p1', name: '长安夜行录' };
  const canvas = { id: 'c1', name: '灯会', projectKind: 'canvas' };
  const from = (path: string, project: typeof studio, view = '') => {
    // Has just what `projectView` reads. Without a view the id is empty, so the page is judged by
    // its path instead of as the studio.
    const body = { id: view && 'studioRoot', dataset: { studioView: view } };
    const page = { document: { body }, location: new URL(path, location.origin) } as unknown as Window;
    return { window: page, project, owner: 'linxi', projects: {} as never };
  };
  const other = { id: 'p2', name: '雪山来信' };
  expect(destination(from('/chat.html?project=p1&thread=7', studio), other)).toBe('/chat.html?project=p2');
  expect(destination(from('/', studio, 'generate'), other)).toBe('/?project=p2#generate');
  expect(destination(from('/', studio, 'models'), other)).toBe('/?project=p2#home');
  // The canvas page can't show a project of the other kind, so this goes to the home view.
  expect(destination(from('/canvas.html?project=c1', canvas), other)).toBe('/?project=p2#home');
  expect(destination(from('/chat.html?project=p1', studio), canvas)).toBe('/canvas.html?project=c1');
});
