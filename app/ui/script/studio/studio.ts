// The script studio: puts its features and plug-ins together, and gives the page one object to talk to.
import type { OpenDialog } from '../../kit/design/dialog.tsx';
import { studioSettings } from '../core/settings.ts';
import type { StudioEpisode } from '../core/types.ts';
import { createStudioCompletion } from './completion.ts';
import type { StudioContext, StudioController, StudioHost, StudioPlugins } from './contract.ts';
import { createStudioShotEditor, type ShotEditor } from './dialogs/shot-editor.tsx';
import { createSourceImport } from './dialogs/source-import.tsx';
import { createStudioStreamRecovery } from './dialogs/stream-review.tsx';
import { openTextDialog } from './dialogs/text-dialog.tsx';
import { BatchImport } from './episodes/batch-import.ts';
import { createEpisodeFlows, type EpisodeFlows } from './episodes/flows.ts';
import { recoverEpisode } from './episodes/older-split.ts';
import { PartitionPanel } from './episodes/partition.ts';
import { createNavigation, type Navigation } from './navigation.ts';
import { createViewMemory } from './remembered-view.ts';
import { createDescribe, type Describe } from './runner/describe.ts';
import { createResume } from './runner/resume.ts';
import { createRuns, type Runs } from './runner/runs.ts';
import { startTask, stopAdaptation, stopAllTasks } from './runner/tasks.ts';
import { StudioSession } from './session.ts';
import { createStudioOptions } from './views/choice.tsx';

/** What the studio's own views work with. */
interface StudioFeatures {
  session: StudioSession;
  navigation: Navigation;
  runs: Runs;
  describe: Describe;
  flows: EpisodeFlows;
  partition: PartitionPanel;
  batchImport: BatchImport;
  shotEditor: ShotEditor;
  previewShotRules(): void;
  previewShot(title: string, text: string): void;
  preservedSource(): boolean;
  openPreservedSource(): void;
}

/**
 * The object the page gets is the plug-ins' context, the page's controller and the views' features
 * in one. `plugins` is declared again so that a caller sees its own concrete plug-in types instead
 * of the general ones.
 */
export interface Studio<Plugins extends StudioPlugins = StudioPlugins> extends StudioContext, StudioController, StudioFeatures {
  readonly plugins: Plugins;
}

/**
 * One factory for each plug-in name, and its result must have the type declared under that name. A
 * factory receives nothing but the context, so whatever a plug-in needs from the studio has to be
 * reachable through it.
 */
type PluginFactories<Plugins> = { [Name in keyof Plugins]: (context: StudioContext) => Plugins[Name] };

/**
 * Builds the session first, then the features that share it, then the context, and the plug-ins
 * last, because their factories take the finished context. Until the loop near the end has run,
 * `plugins` is an empty object. Code above it may therefore use a plug-in only inside functions
 * that are called later.
 */
export function createScriptStudio<Plugins extends StudioPlugins>(
  host: StudioHost,
  factories: PluginFactories<Plugins>,
): Studio<Plugins> {
  const session = new StudioSession(host);
  // Both are objects that the session keeps for life and changes in place, so these references
  // stay current. Plain values such as `closed` and `processing` must be read from the session
  // each time, because a copy would go stale.
  const { view, plugins } = session;
  /** Wraps an operation as an event handler. If the operation fails, the user sees why. */
  const handler =
    <Args extends unknown[]>(operation: (...args: Args) => unknown) =>
    (...args: Args) =>
      session.attempt(() => operation(...args));

  const rememberView = createViewMemory(session);
  const sourceImport = createSourceImport(session);
  // Wrapped once and kept, because `removeEventListener` in `close()` needs the very function that
  // was added. A second `handler(...)` call would make a different function, and the listener
  // would stay on the window.
  const receiveTransfer = handler(sourceImport.receiveTransfer);
  const navigation = createNavigation(session, receiveTransfer);
  const completion = createStudioCompletion({ ...host, currentStep: () => view.step });
  const streamReview = createStudioStreamRecovery(session);
  const runs = createRuns(session, { navigation, completion, openReview: streamReview.open });
  const describe = createDescribe(session, { navigation, completion });
  const flows = createEpisodeFlows(session);
  const partition = new PartitionPanel(session);
  const shotEditor = createStudioShotEditor(session);
  const batchImport = new BatchImport(session);
  const options = createStudioOptions();
  // The text dialog opened last by `previewShotRules` or `previewShot`, kept so that `close()` can
  // close it together with the studio.
  let preview: OpenDialog | undefined;

  // Shows the screenplay at once only if the user is still on this episode and the workbench is in
  // intake mode. Otherwise the view stays where it is, and the notice carries `go` for later.
  // Episodes are compared as objects, so a copy with the same id counts as another episode.
  function completeAdaptation(episode: StudioEpisode): void {
    const go = () => navigation.showScreenplay(episode);
    if (episode === session.episode() && plugins.workbench.intakeMode()) go();
    else
      completion.notify({
        kind: 'adaptation',
        detail: `${episode.title} · 已保存到本项目，可审阅后制作分镜`,
        forceNotice: true,
        go,
      });
  }

  // The host comes first so that the entries below replace its own. `draft` and `locked` must come
  // from the session, which also binds shared assets and takes running tasks into account.
  // Spreading copies own properties only, so a host written as a class would lose its prototype
  // methods here.
  const context: StudioContext = {
    ...host,
    view,
    plugins,
    draft: () => session.draft(),
    episode: () => session.episode(),
    locked: () => session.locked(),
    blocked: () => session.blocked(),
    processing: () => session.processing,
    hasWork: () => session.hasWork(),
    closed: () => session.closed,
    adaptationMode: () => session.adaptationMode(),
    state: () => session.state(),
    message: (text, error) => session.message(text, error),
    attempt: work => session.attempt(work),

    start: (work, scope) => startTask(session, work, scope),
    taskOf: scope => session.tasks.get(scope),
    stopAdaptation: () => stopAdaptation(session),
    completeAdaptation: handler(completeAdaptation),

    switchStep: handler(navigation.switchStep),
    selectEpisode: handler(navigation.selectEpisode),
    selectCategory: handler(navigation.selectCategory),
    selectAssetScope: handler(navigation.selectAssetScope),
    addEpisode: handler(navigation.addEpisode),
    deleteEpisode: handler(flows.deleteEpisode),
    openEpisode: handler(navigation.openEpisode),
    showScreenplay: handler(navigation.showScreenplay),
    openAiSource: handler(navigation.openAiSource),
    openAi: handler(navigation.openAi),
    prepareAi: navigation.prepareAi,
    openManual: handler(navigation.openManual),
    exitImport: navigation.exitImport,
    applyManual: flows.applyManual,
    observeOptions: options.observe,
  };

  const features: StudioFeatures = {
    session,
    navigation,
    runs,
    describe,
    flows,
    partition,
    shotEditor,
    batchImport,
    previewShotRules: handler(() => {
      // `openDraft()` throws when no project is open or the draft must not be changed. The
      // surrounding handler turns that into a message, so no dialog opens then.
      const { rules, shotSkill } = studioSettings(session.openDraft());
      const heading = { title: '分镜提示词', titleId: 'studioShotPreviewTitle', name: shotSkill?.name || '当前分镜提示词' };
      preview = openTextDialog({ id: 'studioShotPreviewDialog', ...heading, closeLabel: '关闭分镜提示词', text: rules });
    }),
    previewShot(title, text) {
      preview = openTextDialog({ id: 'studioBatchPreviewDialog', title, closeLabel: '关闭分镜预览', text });
    },
    preservedSource: sourceImport.preservedSource,
    openPreservedSource: handler(sourceImport.openPreservedSource),
  };

  // A function, not a list, because the plug-ins don't exist yet on this line. `close()` and
  // `unsaved()` both go through it, so an editor added here is covered by both.
  const editors = () => [plugins.adaptation, shotEditor, sourceImport, plugins.manual, plugins.template, plugins.assets];
  const controller: StudioController = {
    // Runs before the page draws. The order matters: the activity box is matched to the step,
    // filter and episode, so it follows `navigation.settle()`. Without a draft, on an inactive
    // page or after closing, nothing is touched.
    beforeRender() {
      const draft = session.draft();
      if (!draft || !host.active() || session.closed) return;
      navigation.settle();
      rememberView(draft);
      partition.settle();
      session.settleActivity();
      plugins.assets.update();
    },
    showStatus: (text, error) => session.showStatus(text, error),
    activity: () => session.activity(),
    receiveTransfer,
    resumePending: createResume(session, { runs, describe }),
    recoverEpisode: episode => recoverEpisode(session, { navigation, completion }, episode),
    recoverAdaptation: episode => plugins.adaptation.recover(episode),
    prepareRestart: restart => plugins.workbench.prepareRestart(restart),
    // In adaptation mode a model is needed until the episode has an adaptation request, and also
    // when there is no episode. The assets step needs one in any case. The shots step with manual
    // splitting gives false while `aiOpen` is false, and true once it is set. The remaining cases
    // give false.
    requiresModel() {
      if (session.adaptationMode()) return !session.episode()?.adaptation?.request;
      return view.step === 'assets' || (view.step === 'shots' && (view.aiOpen || !session.splitsManually()));
    },
    step: () => view.step,
    task() {
      if (session.adaptationMode()) return 'adapt';
      if (view.step === 'assets') return 'extract';
      return view.step === 'shots' ? 'split' : undefined;
    },
    purpose() {
      if (view.step === 'assets') return 'assets';
      return view.step === 'shots' ? 'storyboard' : 'reasoning';
    },
    // Stays true between two tasks of a run over all asset kinds, because `hasWork()` also looks
    // at `allExtraction`.
    running: () => session.hasWork(),
    stop: () => stopAllTasks(session),
    close() {
      if (session.closed) return;
      // Set before the tasks are stopped, because the session drops messages and renders once it
      // is closed. Stopping first would let the ending tasks still write to the page.
      session.closed = true;
      stopAllTasks(session);
      window.removeEventListener('popstate', receiveTransfer);
      for (const part of [streamReview, preview, plugins.workbench, completion, partition, options, ...editors()]) part?.close();
    },
    // A partition preview that has not been dealt with counts as unsaved, as does a busy stream
    // review.
    unsaved: () => streamReview.busy() || partition.preview !== undefined || editors().some(editor => editor.unsaved()),
  };

  // Each plug-in is added to the session's own object, which the context already refers to;
  // assigning a new object would leave the context with an empty one. The factories run in key
  // order, so a factory can't use a later plug-in while it runs.
  for (const name in factories) Object.assign(plugins, { [name]: factories[name](context) });
  window.addEventListener('popstate', receiveTransfer);
  return { ...context, ...features, ...controller, plugins: plugins as Plugins };
}
