// The account and project that the composer's content belongs to, and the fixed text that is added to the end of each prompt.
import { authState } from '../account/state.ts';
import { element } from '../elements.ts';
import { currentGenerationProjectId, projectWorkspaceEnabled } from '../project.ts';
import { Store } from '../store.ts';
import { composer, type ProjectEditorDraft, type ProjectScope } from './state.ts';

class ProjectEditor extends Store {
  /** True once the page knows its project. Changes of the project that are announced earlier are ignored. */
  readonly projectEditorInitialized: boolean = false;
  readonly projectEditorScope: ProjectScope | null = null;
  /** The project's draft is being read. */
  readonly projectEditorRestoring: boolean = false;
  /** Drafts by key, as last read or written. A draft is missing until its stored version has been read. */
  readonly projectEditorDrafts: Map<string, ProjectEditorDraft> = new Map();
  readonly projectEditorSaveTimer: ReturnType<typeof setTimeout> | null = null;
  /** Settles when the writes of drafts have ended. Rejects only if the last write has failed. */
  readonly projectDraftWrites: Promise<unknown> | undefined = undefined;
  /** The projects whose draft is only in memory because its last write failed, by the draft's key. */
  readonly unsavedProjects: Map<string, ProjectScope> = new Map();
}
export const projectEditor = new ProjectEditor();

/** Returns the composer's account and project, or null while projects are off or nobody is signed in. */
export function projectEditorScope(): ProjectScope | null {
  const owner = authState.authenticated ? authState.user?.username : '';
  return projectWorkspaceEnabled() && owner ? { owner, projectId: currentGenerationProjectId() } : null;
}

/** Whether `scope` is still the composer's account and project. To be checked after every wait. */
export function projectEditorScopeMatches(scope: ProjectScope | null | undefined): boolean {
  const now = projectEditorScope();
  return scope ? now?.owner === scope.owner && now.projectId === scope.projectId : now === null;
}

export const fixedPromptInput = () => element('fixedPromptInput');

export function currentFixedPrompt(): string {
  const field = fixedPromptInput();
  if (field) composer.set({ fixedPrompt: field.value });
  return composer.fixedPrompt || '';
}

/** What a task sends: the prompt, and the fixed prompt on a line of its own. */
export const promptForRequest = (mainPrompt: string, fixedPrompt: string = currentFixedPrompt()): string =>
  [mainPrompt, fixedPrompt]
    .map(text => String(text ?? '').trim())
    .filter(Boolean)
    .join('\n');

export function stripFixedPromptFromEnd(prompt: string, fixedPrompt: string): string {
  const whole = String(prompt ?? '').trim();
  const fixed = String(fixedPrompt ?? '').trim();
  return fixed && whole.endsWith(fixed) ? whole.slice(0, -fixed.length).trim() : whole;
}
