// The fixed elements of canvas.html, and the pictures that several of its parts show.
import type { IconName } from '../../kit/design/icon.tsx';
import type { NodeType } from '../board/document.ts';

export const MASCOT = '/playful-davedu.svg';

/**
 * The Record type makes the compiler demand an icon for each card type that is added.
 */
export const TYPE_ICONS: Record<NodeType, IconName> = {
  text: 'type',
  image: 'image',
  video: 'video',
  audio: 'audio-lines',
  config: 'settings-2',
};

/**
 * The id goes into the selector unescaped, so it must be valid there as it stands. `Found` is only
 * the caller's word: nothing checks that the element is of that type.
 */
function byId<Found extends Element = HTMLElement>(id: string): Found {
  const element = document.querySelector<Found>(`#${id}`);
  if (!element) throw new Error(`The canvas page has no element ${id}.`);
  return element;
}

/**
 * Looked up once, when this module is first imported, so the markup must be there by then. A
 * missing id fails the import itself, before `startCanvasPage` could show a message.
 */
export const elements = {
  app: byId('canvasApp'),
  loading: byId('canvasLoading'),
  library: byId('canvasLibrary'),
  header: byId('canvasHeader'),
  sidebar: byId('nodeSidebar'),
  viewport: byId('viewport'),
  grid: byId('boardGrid'),
  world: byId('world'),
  groups: byId('groups'),
  links: byId<SVGElement>('links'),
  liftedLinks: byId<SVGElement>('liftedLinks'),
  carriedLinks: byId<SVGElement>('carriedLinks'),
  cards: byId('cards'),
  selectionBox: byId('selectionBox'),
  hints: byId('boardHints'),
  toolBar: byId('toolBar'),
  zoomBar: byId('zoomBar'),
  panels: byId('nodePanels'),
  menu: byId('canvasMenu'),
  effects: byId('canvasEffects'),
  mediaInput: byId<HTMLInputElement>('mediaInput'),
  importInput: byId<HTMLInputElement>('importInput'),
  nodeUploadInput: byId<HTMLInputElement>('nodeUploadInput'),
  nodeRefInput: byId<HTMLInputElement>('nodeRefInput'),
};
