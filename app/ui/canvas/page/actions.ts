// What the page's buttons do, by the name in their `data-action`.
import { openPage } from '../../kit/page/frame-client.ts';
import { KINDS, type NodeType } from '../board/document.ts';
import { ZOOM } from '../board/geometry.ts';
import { chooseMedia, pickFiles } from '../stage/files.ts';
import type { InputHost } from '../stage/input.ts';
import { openHelp } from '../stage/toolbars.tsx';
import { elements } from './elements.ts';
import { homeAddress, type ProjectTransfers } from './project.ts';
import type { Screens } from './screens.ts';

/**
 * Each entry is called by the click listener in page.tsx, through `run`, so one that returns a
 * promise stays under way until it settles and its failure is reported there. A card type's name
 * is itself an action: `data-action="text"` adds a text card.
 */
export function pageActions(host: InputHost, screens: Screens, transfers: ProjectTransfers): Record<string, () => unknown> {
  const { store, editor, view } = host;
  const adding = (Object.keys(KINDS) as NodeType[]).map(type => [type, () => editor.addNode(type)]);
  const remove = () => editor.removeSelection();
  const duplicate = () => editor.duplicate();
  const group = () => editor.groupSelection();
  return {
    ...Object.fromEntries(adding),
    async home() {
      // Saving comes first. If it fails, the error ends the action here and the user stays on the
      // page with the unsaved board.
      await store.save();
      host.drawing.stopPlaying();
      openPage(homeAddress());
    },
    'project-assets': transfers.importProjectAsset,
    boards: screens.showLibrary,
    new: () => screens.openBoard(),
    export: screens.exportFile,
    // The file arrives in a callback, so the import asks for an action of its own with `host.run`.
    import: () => pickFiles(elements.importInput, ([file]) => host.run(() => screens.importFile(file))),
    upload: () => chooseMedia(host),
    select: () => editor.setTool('select'),
    hand: () => editor.setTool('hand'),
    link: () => editor.setTool('link'),
    undo: () => editor.history('undo'),
    redo: () => editor.history('redo'),
    delete: remove,
    'selection-delete': remove,
    duplicate,
    'selection-duplicate': duplicate,
    group,
    'toolbar-group': group,
    ungroup: () => editor.ungroupSelection(),
    fit: view.fit,
    reset: () => view.zoom(1),
    'zoom-in': () => view.zoom(view.current.z * ZOOM.step),
    'zoom-out': () => view.zoom(view.current.z / ZOOM.step),
    grid: view.toggleGrid,
    help: openHelp,
    // On narrow windows, `chooseInSidebar` in page.tsx takes this class away again once a card is
    // chosen.
    sidebar: () => elements.app.classList.toggle('sidebar-toggled'),
  };
}
