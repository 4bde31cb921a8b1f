// Puts the canvas page together and starts it. Only one of the user's actions runs at a time.
import './page.css';
import '../stage/stage.css';
import { render } from 'preact';
import { messageOf } from '../../../rules/failure.ts';
import { notice } from '../../../rules/notice.ts';
import { own } from '../../../rules/records.ts';
import { createActions } from '../../kit/action.ts';
import { toast as showToast } from '../../kit/design/toast.tsx';
import { withUserMessage } from '../../kit/request.ts';
import { Editor } from '../board/editor.ts';
import { BoardStore } from '../board/store.ts';
import { createJobs } from '../jobs/index.ts';
import { createCanvasReverse } from '../jobs/reverse-prompt.tsx';
import { createCanvasPanels } from '../panels/index.tsx';
import { Library } from '../panels/library.tsx';
import { Sidebar } from '../panels/sidebar.tsx';
import { CardBoxes } from '../stage/card-boxes.ts';
import { installContextMenu } from '../stage/context-menu.tsx';
import { createDrawing } from '../stage/drawing.tsx';
import { installDropAndPaste } from '../stage/files.ts';
import { closest, type InputHost } from '../stage/input.ts';
import { installKeys } from '../stage/keys.ts';
import { createCanvasMotion } from '../stage/motion.ts';
import { installPointer } from '../stage/pointer.ts';
import { EmptyHint, SelectionBar, ToolBar, ZoomBar } from '../stage/toolbars.tsx';
import { createView } from '../stage/view.ts';
import { pageActions } from './actions.ts';
import { elements } from './elements.ts';
import { Header, StartFailure } from './header.tsx';
import { installLifecycle } from './lifecycle.ts';
import { assertProject, belongs, canShareProject, createProjectTransfers, enter, libraryTitle, PROJECT_ID } from './project.ts';
import { boardInAddress, createScreens } from './screens.ts';

const NOTICE_MS = 4500;
/** In a window up to this width, the list of cards covers the board. */
const NARROW = '(max-width: 640px)';

/**
 * Closes the message shown last, so that a new one replaces it and they don't pile up.
 */
let closeNotice: (() => void) | undefined;

function toast(text: string, kind: 'info' | 'fail' = 'info'): void {
  closeNotice?.();
  closeNotice = showToast(text, { kind, ms: NOTICE_MS });
}

const textOf = (error: unknown, fallback: string) => notice.text(messageOf(withUserMessage(error), fallback));

/** Drawing can move the focus, and the focus handlers ask for another drawing. It then runs after the first, not inside it. */
function notReentrant(draw: () => void): () => void {
  // A call made while `draw` runs only leaves a mark here. However many there are, they lead to
  // one more pass: three requests during the first drawing give two drawings in all, not four.
  let state: 'idle' | 'drawing' | 'asked again' = 'idle';
  // Asked through a function because TypeScript would otherwise take `state` to be 'drawing'
  // still, after the assignment in the loop, and reject the comparison.
  const isAskedAgain = () => state === 'asked again';
  return () => {
    if (state !== 'idle') {
      state = 'asked again';
      return;
    }
    // If `draw` throws, the state must still return to idle. Otherwise each later call would just
    // set the mark and nothing would be drawn again.
    try {
      do {
        state = 'drawing';
        draw();
      } while (isAskedAgain());
    } finally {
      state = 'idle';
    }
  };
}

/**
 * Builds the parts, draws them behind the loading message, signs in, opens the board named in the
 * address and only then accepts actions. Several closures here use constants declared further
 * down, such as `pointer`, `panels`, `menu` and `screens`. They may be created early but must not
 * be called before those declarations have run.
 */
export async function startCanvasPage(): Promise<void> {
  let started = false;
  const redraw = notReentrant(draw);
  const drawStatus = notReentrant(drawHeaderAndLibrary);
  // Once the session has ended, errors of work still under way are dropped, as the closing message
  // already covers the page.
  const report = (error: unknown) => void (store.ended || toast(textOf(error, '操作未完成，请重试'), 'fail'));
  const actions = createActions({ report });
  const isIdle = () => started && !store.ended && !actions.busy;
  // Work that comes while another action runs is dropped, not queued.
  const run = (work: () => unknown) => void (isIdle() && actions.run(work));
  // Wider than the test in `run`: a pointer gesture counts too. Job results and restarts wait for
  // both, while `run` looks only at actions.
  const busy = (): boolean => actions.busy || pointer.inGesture;
  const placePanels = () => panels.follow();

  const store: BoardStore = new BoardStore({
    projectId: PROJECT_ID,
    belongs,
    onChange: drawStatus,
    onSaveFailure: message => toast(message, 'fail'),
  });
  const cards = new CardBoxes(() => {
    drawing.drawEdges();
    placePanels();
  });
  const view = createView({
    store,
    cards,
    onGrid: drawStatus,
    onMove: placePanels,
    // Wrapped in a function because `panels` doesn't exist yet when the view is created.
    onResize: () => panels.position(),
    onZoom: () => render(<ZoomBar zoom={view.current.z} onZoom={view.zoom} />, elements.zoomBar),
  });
  const focusText = (id: string) => cards.elementOf(id)?.querySelector('textarea')?.focus({ preventScroll: true });
  const editor = new Editor(store, {
    boxOf: cards.boxOf,
    center: view.center,
    centerOn: view.centerOn,
    focusText,
    redraw,
    toast,
  });

  const shared = { store, editor, cards, run, toast, report, redraw, assertProject: () => assertProject(store) };
  const jobs = createJobs({ ...shared, busy, apply: (job, results) => editor.apply(job, results) });
  const reverse = createCanvasReverse(shared);
  const transfers = createProjectTransfers(store, editor, toast);
  const isSuspended = (): boolean => screens.isLibrary || menu.isOpen || editor.linkSource !== '';
  const panels = createCanvasPanels({ ...shared, ...transfers, view, jobs, reverse, canShareProject, isSuspended });
  const drawing = createDrawing({ ...shared, jobs, configBody: panels.configBody });
  const motion = createCanvasMotion(cards, jobs);
  const screens = createScreens({ ...shared, jobs, view, stopPlaying: drawing.stopPlaying });

  // Input for the board is refused before the start is complete, during an action, after the
  // session's end and while the library is shown.
  const input: InputHost = { ...shared, view, drawing, placePanels, takesInput: () => isIdle() && !screens.isLibrary };
  const pointer = installPointer(input);
  const menu = installContextMenu(input, pointer);
  installKeys(input, pointer);
  installDropAndPaste(input);

  function drawHeaderAndLibrary(): void {
    render(<Header store={store} sharesProject={canShareProject()} onRename={screens.rename} />, elements.header);
    // The library is drawn only while it is shown, though this function runs at every change of
    // the store.
    if (!screens.isLibrary) return;
    const onOpen = (id: string) => run(() => screens.openBoard(id));
    const onDelete = (id: string) => run(() => screens.deleteBoard(id));
    render(<Library title={libraryTitle()} boards={store.summaries} onOpen={onOpen} onDelete={onDelete} />, elements.library);
  }

  function chooseInSidebar(id: string): void {
    // The list would hide the card that was just chosen, so it is closed first.
    if (matchMedia(NARROW).matches) elements.app.classList.remove('sidebar-toggled');
    // If a link has been started, the choice completes it with this card instead of moving to the
    // card.
    run(() => (editor.linkSource ? editor.connect(id) : editor.focusNode(id)));
  }

  function draw(): void {
    drawStatus();
    drawing.render();
    motion.sync(editor.nodes);
    elements.viewport.dataset.tool = editor.tool;
    render(<Sidebar store={store} editor={editor} onChoose={chooseInSidebar} />, elements.sidebar);
    render(<ToolBar editor={editor} />, elements.toolBar);
    render(editor.nodes.length ? <SelectionBar editor={editor} /> : <EmptyHint />, elements.hints);
    panels.refresh();
  }

  // On equal names the panels' action wins, because it is spread last.
  const table = { ...pageActions(input, screens, transfers), ...panels.actions };
  // One listener serves all buttons, also those drawn later. Disabled ones are passed over by the
  // selector.
  elements.app.addEventListener('click', event => {
    const name = closest(event.target, '[data-action]:not(:disabled)')?.getAttribute('data-action');
    const action = name && own(table, name);
    if (action) run(action);
  });

  // An address that names the open board does nothing. With board "a" open, "a" is ignored, "b"
  // opens b, and an address without a board shows the library.
  window.addEventListener('hashchange', () => {
    const id = boardInAddress();
    if (!id && !screens.isLibrary) run(screens.showLibrary);
    else if (id && (screens.isLibrary || id !== store.board?.id)) run(() => screens.openBoard(id));
  });

  function pausePage(): void {
    menu.close();
    drawing.stopPlaying();
  }

  // The store has already been ended when this runs, so `report` stays silent from here on.
  // Dialogs are sought in the whole document, as `inert` reaches only what lies inside the app
  // element.
  function onEnd(): void {
    reverse.stop();
    editor.reset();
    redraw();
    for (const dialog of document.querySelectorAll('.canvas-dialog')) dialog.remove();
    elements.app.inert = true;
    elements.loading.hidden = false;
    elements.loading.textContent = '登录已结束，请返回首页重新登录';
  }
  installLifecycle({ store, jobs, busy, pausePage, onEnd });

  try {
    redraw();
    await store.connect(await enter());
    // The session can end during each wait. `onEnd` has then put up its message, and going on
    // would hide it and make the page usable again.
    if (store.ended) return;
    // An id that isn't among the account's boards is no failure: the page starts without opening
    // it.
    const named = store.summaries.find(({ id }) => id === boardInAddress());
    // A board that can't be saved now still opens, so that the user can export it.
    if (named) await screens.openBoard(named.id).catch(error => (store.board ? undefined : Promise.reject(error)));
    if (store.ended) return;
    redraw();
    started = true;
    elements.app.inert = false;
    elements.loading.hidden = true;
  } catch (error) {
    if (store.ended) return;
    elements.loading.replaceChildren();
    render(<StartFailure message={textOf(error, '画布加载失败')} />, elements.loading);
  }
}
