// Adds the mode for a script's assets to a page that has the image composer.
import './script-assets.css';
import { render } from 'preact';
import { onPageEvent } from '../../../rules/events.ts';
import { Failure } from '../../../rules/failure.ts';
import type { DaveduImageComposer } from '../../kit/contracts/image.ts';
import type { RestartOptions } from '../../kit/contracts/page.ts';
import { addRestartCheck, allowPageUpdateWhen } from '../../kit/page/restart.ts';
import { sendSelected } from './actions.ts';
import { AssetList } from './asset-list.tsx';
import { setScriptInAddress, handoffReceiver } from './handoff.ts';
import { ExtractionModels } from './models.ts';
import { openPromptDialog, type PromptDialog } from './prompt-dialog.tsx';
import { ExtractionRuns } from './runs.ts';
import { ScriptPanel } from './script-panel.tsx';
import { Workspace } from './workspace.ts';

interface Places {
  /** Filled here, and shown in assets mode. */
  assets: HTMLElement;
  /**
   * Hidden only in assets mode. Any other mode, even an undefined one, shows it.
   */
  free: HTMLElement;
}

/**
 * Builds one workspace, with its models and runs, that lasts as long as the page. The listeners
 * and the first draw come before the wait for the projects, so the panel is already visible while
 * no draft is open yet.
 */
export async function startScriptAssets(composer: DaveduImageComposer, places: Places): Promise<void> {
  const modeButtons = document.querySelectorAll<HTMLElement>('[data-image-mode]');
  let isStale = false;
  let prompts: PromptDialog | undefined;
  // Several changes in one step lead to one draw: the first call queues it, and the others find
  // the flag set.
  const workspace = new Workspace(composer, () => {
    if (!isStale) queueMicrotask(draw);
    isStale = true;
  });
  const models = new ExtractionModels(workspace);
  const runs = new ExtractionRuns(workspace, models);

  function setMode(mode: string | undefined): void {
    places.assets.hidden = mode !== 'assets';
    places.free.hidden = mode === 'assets';
    for (const button of modeButtons) button.setAttribute('aria-pressed', String(button.dataset.imageMode === mode));
    if (mode !== 'assets') return;
    const before = workspace.scope;
    workspace.followScope();
    // While an extraction runs on the same draft, its models are left alone. A newly opened draft
    // loads them even if the old run hasn't ended.
    if (!workspace.busy || workspace.scope !== before) void models.load();
  }

  // The address must change first, because followScope takes the script's id from it to find the
  // draft.
  function pickScript(id: string): void {
    setScriptInAddress(id);
    setMode('assets');
  }

  function editPrompts(): void {
    // The dialog is remembered so that prepareRestart can ask it for unsaved edits.
    if (!workspace.busy && !workspace.editingBlocked) void workspace.attempt(() => (prompts = openPromptDialog(workspace)));
  }

  function draw(): void {
    // Cleared before rendering, so that a change made during the render queues another draw.
    isStale = false;
    const send = () => void sendSelected(workspace, () => setMode('free'));
    render(
      <>
        <ScriptPanel workspace={workspace} models={models} runs={runs} onPickScript={pickScript} />
        <AssetList workspace={workspace} onEditPrompts={editPrompts} onSend={send} />
      </>,
      places.assets,
    );
  }

  const receiveHandoff = handoffReceiver(workspace, () => setMode('assets'));
  function follow(showAssets: boolean): void {
    if (showAssets) setMode('assets');
    else workspace.followScope();
    void receiveHandoff();
  }
  const followAddress = () => follow(location.hash === '#assets');

  const isWorking = () => workspace.busy || workspace.editingBlocked || models.state.loading;
  const hasContent = () => workspace.draft.text !== '' || workspace.draft.assets.length > 0;
  // Running work blocks a restart even if the user agrees to discard. Otherwise the draft is saved
  // first, and a save that fails throws and so blocks the restart too.
  function prepareRestart({ discardUnsaved }: RestartOptions): true {
    if (isWorking() || (!discardUnsaved && prompts?.hasEdits()))
      throw new Failure('剧本资产仍在处理或编辑，请完成操作，或选择放弃未保存内容并更新。');
    if (discardUnsaved) return true;
    if (workspace.scope) workspace.save();
    else if (hasContent()) throw new Failure('剧本资产尚未保存，请先保存到项目后再更新。');
    return true;
  }

  // Read once, here. If the page has no such check, the comparison with true fails and no update
  // is allowed.
  const isComposerIdle = window.DaveduUiUpdatePage;
  allowPageUpdateWhen(() => !isWorking() && !hasContent() && isComposerIdle?.() === true);
  addRestartCheck(prepareRestart);
  for (const button of modeButtons) button.addEventListener('click', () => setMode(button.dataset.imageMode));
  onPageEvent(window, 'davedu:project-change', () => follow(!places.assets.hidden));
  onPageEvent(window, 'workspace:session-end', () => workspace.leave());
  window.addEventListener('popstate', followAddress);
  draw();
  // If the list of projects can't be read, the project bar shows that itself.
  await window.DaveduProjects?.ready().catch(() => undefined);
  followAddress();
}
