// Each project has its own draft in the composer. It is saved after edits and when the user leaves the project, and restored when
// they come back. A stored draft is read before it is overwritten, so that both the stored content and new input are kept.
import { recordKeys } from '../../../rules/databases.ts';
import { onPageEvent } from '../../../rules/events.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { shared } from '../../../rules/queue.ts';
import { own } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { isDiscarding } from '../../kit/page/restart.ts';
import { authState } from '../account/state.ts';
import { makeUniqueName } from '../assets/helpers.ts';
import { forgetAssets, loadAssets } from '../assets/store.ts';
import { editor, element } from '../elements.ts';
import { clearUserVideoHistoryState } from '../history/state.ts';
import { finishModal } from '../modals.tsx';
import { modelResolutionFor } from '../models/checks.ts';
import { selectedDerodoModel } from '../models/chosen.ts';
import { applyModelResolution, collectAdvancedOptions, renderDurations, setAdvancedOptions } from '../models/selects.ts';
import { videoModels } from '../models/state.ts';
import { editedTask } from '../player/state.ts';
import { projectWorkspaceEnabled } from '../project.ts';
import { setStatus } from '../status-line.ts';
import { storageGet, storageSet } from '../storage.ts';
import { taskReferenceTokens } from '../tasks/images.ts';
import type { ReferenceImageItem, ReferenceMediaItem } from '../tasks/record.ts';
import { taskSelection } from '../tasks/selection.ts';
import { readDraft, writeDraft } from './draft-store.ts';
import { currentFixedPrompt, fixedPromptInput, projectEditor, projectEditorScope, projectEditorScopeMatches } from './drafts.ts';
import { whenCompositionEnds, clearUndoHistory } from './editor.ts';
import { cancelPromptAssetScan } from './library-references.ts';
import { hideMention } from './mention.tsx';
import { exportPrompt, restorePromptHtmlInto } from './prompt-text.ts';
import { composer, type ProjectEditorDraft, type ProjectScope, promptEdits } from './state.ts';

const keyOf = ({ owner, projectId }: ProjectScope) => recordKeys.projectEditor(owner, projectId);
const isSame = (a: ProjectScope | null | undefined, b: ProjectScope | null | undefined) =>
  a?.owner === b?.owner && a?.projectId === b?.projectId;

const drafts = () => projectEditor.projectEditorDrafts;
/** What was entered in projects that are no longer open and whose stored draft hasn't been read yet. */
const unmergedDrafts = new Map<string, ProjectEditorDraft>();

// ---- The composer as a draft

type Controls = Pick<ProjectEditorDraft, 'ratio' | 'model' | 'resolution' | 'duration' | 'count' | 'options'>;

/** The draft's choices, kept until the list of models is loaded. When the page opens, the list may arrive after the draft. */
let pendingChoices: Controls | null = null;

export function controls(): Controls {
  if (pendingChoices) return pendingChoices;
  const model = selectedDerodoModel();
  return {
    ratio: videoModels.selectedRatio,
    model,
    resolution: modelResolutionFor(model),
    duration: element('duration')?.value ?? '',
    count: element('count')?.value ?? '',
    options: collectAdvancedOptions(),
  };
}

const copies = <T extends object>(items: readonly T[]): T[] =>
  items.map(item => Object.fromEntries(Object.entries(item).filter(([, value]) => typeof value !== 'function')) as T);

const readComposer = (scope: ProjectScope): ProjectEditorDraft => ({
  key: keyOf(scope),
  owner: scope.owner,
  projectId: scope.projectId,
  prompt: exportPrompt(),
  fixedPrompt: currentFixedPrompt(),
  images: copies(composer.images),
  media: copies(composer.referenceMedia),
  ...controls(),
  updatedAt: Date.now(),
});

const isEmpty = ({ prompt, fixedPrompt, images, media }: ProjectEditorDraft) =>
  !prompt && !fixedPrompt.trim() && !images.length && !media.length;

/** Returns the composer's content as a draft. While a batch shows its shots there, returns the user's own content instead. */
export function captureProjectEditorDraft(scope = projectEditor.projectEditorScope): ProjectEditorDraft | null {
  if (!scope?.owner || !scope.projectId || projectEditor.projectEditorRestoring) return null;
  const held = composer.batchComposerDraft;
  return held?.draft && isSame(held.scope, scope) ? held.draft : readComposer(scope);
}

/** Joins two drafts. If both have a picture of the same name, the second draft's picture is renamed, also in the prompt. */
export function joinDrafts(first: ProjectEditorDraft, second: ProjectEditorDraft): ProjectEditorDraft {
  const used = new Set(first.images.map(({ name }) => name));
  const images = second.images.map(image => ({ ...image, name: makeUniqueName(image.name, used) }));
  let prompt = '';
  let done = 0;
  for (const { item, start, end } of taskReferenceTokens(second.prompt, second.images, second.media)) {
    if (!item) continue;
    const renamed = images[second.images.indexOf(item as ReferenceImageItem)] ?? item;
    prompt += `${second.prompt.slice(done, start)}@${renamed.name}`;
    done = end;
  }
  prompt += second.prompt.slice(done);
  const texts = (one: string, other: string) => [...new Set([one, other])].filter(text => text.trim()).join('\n');
  return {
    ...first,
    prompt: [first.prompt, prompt].filter(Boolean).join('\n'),
    fixedPrompt: texts(first.fixedPrompt, second.fixedPrompt),
    images: [...first.images, ...images],
    media: [...first.media, ...second.media],
    updatedAt: second.updatedAt,
  };
}

// ---- A draft in the composer

const permanentAddress = (address: string | undefined) => (/^blob:/i.test(address ?? '') ? '' : (address ?? ''));

/** Makes new blob addresses, because the old ones ended with their page. An upload that was running counts as failed. */
export function revive<T extends ReferenceImageItem | ReferenceMediaItem>(item: T): T {
  const file = item.originalFile;
  const address = file ? URL.createObjectURL(file) : '';
  const isClip = 'type' in item && item.type === 'video';
  return {
    ...item,
    url: permanentAddress(item.url),
    preview: address || permanentAddress(item.preview),
    localPreview: (isClip && address) || permanentAddress(item.localPreview),
    status: item.status === 'uploading' ? 'failed' : item.status,
  };
}

const revived = (draft: ProjectEditorDraft): ProjectEditorDraft => ({
  ...draft,
  images: draft.images.map(revive),
  media: draft.media.map(revive),
});

export function choose(choices: Controls): void {
  const select = element('derodoModel');
  const offers = [...(select?.options ?? [])].some(({ value }) => value && value === choices.model);
  if (select && offers) {
    select.value = choices.model;
    // Without this, the next refresh of the list would select the previous model again.
    storageSet(storedKeys.videoModel, choices.model);
  }
  const model = selectedDerodoModel();
  if (own(videoModels.modelVariants, choices.model)?.some(({ resolution }) => resolution === choices.resolution))
    storageSet(storedKeys.videoResolution(choices.model), choices.resolution);
  applyModelResolution(model);
  // Set the ratio after the model, because drawing checks the ratio against the chosen model.
  videoModels.set({ selectedRatio: choices.ratio || '16:9' });
  renderDurations(model);
  for (const id of ['duration', 'count'] as const) {
    const field = element(id);
    if (field && [...field.options].some(({ value }) => value === choices[id])) field.value = choices[id];
  }
  setAdvancedOptions(choices.options);
  const isComing =
    !videoModels.modelCatalogEntries?.length || own(videoModels.modelCapabilities, choices.model)?.catalogStatus === 'loading';
  const { ratio, model: id, resolution, duration, count, options } = choices;
  pendingChoices = isComing ? { ratio, model: id, resolution, duration, count, options } : null;
}

function showText(prompt: string): void {
  const root = editor();
  if (!root) return;
  const focused = document.activeElement;
  restorePromptHtmlInto(root, prompt, composer.images, composer.referenceMedia);
  if (focused instanceof HTMLElement && focused !== document.body) focused.focus({ preventScroll: true });
  clearUndoHistory();
}

function show(draft: ProjectEditorDraft): void {
  composer.set({ images: draft.images, referenceMedia: draft.media, fixedPrompt: draft.fixedPrompt });
  const field = fixedPromptInput();
  if (field) field.value = draft.fixedPrompt;
  showText(draft.prompt);
}

// ---- Saving

/** Registers a write, so that a restart of the program waits for it. A failure is shown on the status line. */
function trackWrite(scope: ProjectScope, written: Promise<void>): Promise<void> {
  const { unsavedProjects, projectDraftWrites } = projectEditor;
  const key = keyOf(scope);
  const all = Promise.allSettled([written, projectDraftWrites]).then(([{ status }]) => {
    // Saving also fails if the stored draft can't be read. Then there may be nothing in memory that could be lost.
    const isInMemory = drafts().has(key) || unmergedDrafts.has(key);
    if (status === 'rejected' && isInMemory) unsavedProjects.set(key, scope);
    else unsavedProjects.delete(key);
    return written;
  });
  projectEditor.set({ projectDraftWrites: all });
  return all.catch(error => {
    if (projectEditorScopeMatches(scope)) setStatus(messageOf(error), true);
  });
}

function storeDraft(draft: ProjectEditorDraft): Promise<void> {
  drafts().set(draft.key, draft);
  return writeDraft(draft);
}

/** Settles when the draft is on the disk. A failure is shown on the status line. */
export function saveProjectEditorDraft(scope = projectEditor.projectEditorScope): Promise<void> {
  const draft = captureProjectEditorDraft(scope);
  if (!draft || !scope) return Promise.resolve();
  return trackWrite(scope, drafts().has(draft.key) ? storeDraft(draft) : loadStoredDraft(scope).catch(unsaved));
}

/** Writes the drafts again whose last write failed, and rejects if one of them fails again. */
export async function saveUnsavedProjects(): Promise<void> {
  const { unsavedProjects } = projectEditor;
  for (const [key, scope] of unsavedProjects) {
    const draft = drafts().get(key);
    void trackWrite(scope, draft ? writeDraft(draft) : loadStoredDraft(scope).catch(unsaved));
  }
  await Promise.allSettled([projectEditor.projectDraftWrites]);
  if (unsavedProjects.size) unsaved();
}

const SAVE_DELAY_MS = 200;

/** Several quick edits are saved once, after the last of them. */
export function scheduleProjectEditorSave(): void {
  if (!projectWorkspaceEnabled() || projectEditor.projectEditorRestoring) return;
  clearTimeout(projectEditor.projectEditorSaveTimer ?? undefined);
  const projectEditorSaveTimer = setTimeout(() => {
    projectEditor.set({ projectEditorSaveTimer: null });
    saveProjectEditorDraft();
  }, SAVE_DELAY_MS);
  projectEditor.set({ projectEditorSaveTimer });
}

function unsaved(error?: unknown): never {
  throw new Failure('项目草稿暂时无法保存，请保留当前窗口后重试', { cause: error });
}

// ---- Reading

const once = shared<void>();
/** True once the user has made a choice in this project. The stored choices are then no longer applied. */
let chosen = false;

/** Reads a project's stored draft and adds what has been entered by then. Rejects if the draft can't be read. */
const loadStoredDraft = (scope: ProjectScope): Promise<void> =>
  once(keyOf(scope), async () => {
    const key = keyOf(scope);
    const stored = await readDraft(scope.owner, scope.projectId);
    const inView = () => isSame(projectEditor.projectEditorScope, scope);
    if (inView()) await whenCompositionEnds();
    if (!inView()) {
      const typed = unmergedDrafts.get(key);
      unmergedDrafts.delete(key);
      if (typed) await storeDraft(stored ? joinDrafts(stored, typed) : typed);
      return;
    }
    const typed = readComposer(scope);
    if (stored) {
      show(isEmpty(typed) ? revived(stored) : joinDrafts(revived(stored), typed));
      if (!chosen) choose(stored);
    }
    const whole = readComposer(scope);
    drafts().set(key, whole);
    if (!isEmpty(typed)) await storeDraft(whole);
  });

// ---- Changing the project

/** Saves the composer's content for the project that the user is leaving. */
function saveBeforeLeaving(scope: ProjectScope | null | undefined): void {
  const user = authState.authenticated ? authState.user?.username : '';
  if (!scope?.owner || !scope.projectId || scope.owner !== user) return;
  if (drafts().has(keyOf(scope))) {
    void saveProjectEditorDraft(scope);
    return;
  }
  const typed = readComposer(scope);
  if (isEmpty(typed)) return;
  unmergedDrafts.set(typed.key, typed);
  void trackWrite(scope, loadStoredDraft(scope).catch(unsaved));
}

/** Removes the previous project's content from the composer and the dialogs. */
function emptyPage(): void {
  clearTimeout(projectEditor.projectEditorSaveTimer ?? undefined);
  cancelPromptAssetScan();
  forgetAssets();
  taskSelection.set({ selectedTaskKeys: new Set() });
  projectEditor.set({ projectEditorSaveTimer: null });
  composer.set({ images: [], referenceMedia: [], fixedPrompt: '' });
  // Close the dialogs first: the one for changing a prompt keeps its text.
  for (const id of ['editPromptModal', 'downloadModal', 'videoModal', 'userVideoHistoryModal', 'previewModal']) finishModal(id);
  editedTask.set({ activeEditTask: null, editImages: [], editMedia: [] });
  pendingChoices = null;
  chosen = false;
  editor()?.replaceChildren();
  clearUndoHistory();
  // Each project has its own text area. In a shared one, the browser's redo would write one project's text into another.
  const field = fixedPromptInput();
  if (field) {
    const hadFocus = document.activeElement === field;
    field.replaceWith(Object.assign(field.cloneNode(), { value: '' }));
    if (hadFocus) fixedPromptInput()?.focus({ preventScroll: true });
  }
  clearUserVideoHistoryState();
  hideMention();
}

function resetStatusAndScroll(): void {
  setStatus('');
  for (const scrolled of document.querySelectorAll('#taskList, .say, .shelf'))
    Object.assign(scrolled, { scrollTop: 0, scrollLeft: 0 });
}

/** Counts how often the user has switched to another project. */
let revision = 0;

/** Shows the open project's draft in the composer. If the user switches quickly several times, only the last project is shown. */
export async function switchProjectEditor(): Promise<void> {
  if (!projectWorkspaceEnabled()) return;
  const next = projectEditorScope();
  if (isSame(next, projectEditor.projectEditorScope)) return;
  window.DaveduBatchRunner?.releaseComposer();
  const mine = ++revision;
  saveBeforeLeaving(projectEditor.projectEditorScope);
  if (projectEditor.projectEditorScope?.projectId) resetStatusAndScroll();
  projectEditor.set({ projectEditorScope: next, projectEditorRestoring: true });
  emptyPage();
  try {
    if (next?.owner && next.projectId) await enter(next);
  } catch (error) {
    if (projectEditorScopeMatches(next)) setStatus(messageOf(error), true);
  }
  if (revision !== mine) return;
  projectEditor.set({ projectEditorRestoring: false });
  void loadAssets();
}

async function enter(scope: ProjectScope): Promise<void> {
  const key = keyOf(scope);
  const known = drafts().get(key);
  if (known) {
    show(revived(known));
    choose(known);
    return;
  }
  const typed = unmergedDrafts.get(key);
  unmergedDrafts.delete(key);
  if (typed) show(revived(typed));
  await loadStoredDraft(scope);
}

export function followProjectChanges(): void {
  window.addEventListener('pagehide', () => {
    if (isDiscarding()) return;
    void saveProjectEditorDraft();
    saveUnsavedProjects().catch(() => {});
  });
  for (const store of [composer, promptEdits]) store.onChange(scheduleProjectEditorSave);
  const follow = () => {
    if (projectEditor.projectEditorInitialized) void switchProjectEditor();
  };
  onPageEvent(window, 'davedu:project-change', follow);
  // Signing out has emptied the composer, so the draft is restored when the same account signs in again.
  onPageEvent(window, 'rozudovu:account-updated', follow);
  onPageEvent(window, 'rozudovu:models-updated', () => {
    if (pendingChoices) choose(pendingChoices);
  });
  element('studioGenerateView')?.addEventListener('change', event => {
    scheduleProjectEditorSave();
    if (event.target instanceof HTMLSelectElement) {
      chosen = true;
      pendingChoices = null;
    }
  });
}

// ---- The fixed prompt

export function bindFixedPromptInput(): void {
  const field = fixedPromptInput();
  if (!field) return;
  composer.set({ fixedPrompt: projectWorkspaceEnabled() ? '' : storageGet(storedKeys.fixedPromptText) });
  field.value = composer.fixedPrompt;
  // The field itself is replaced when the project changes.
  field.parentElement?.addEventListener('input', () => {
    const text = currentFixedPrompt();
    if (projectWorkspaceEnabled()) void saveProjectEditorDraft();
    else storageSet(storedKeys.fixedPromptText, text);
  });
}
