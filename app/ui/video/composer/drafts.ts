// To whom the composer's content belongs: the account and project that it is written for, and the fixed text that every
// request of a project ends with.
import { Failure } from '../../../rules/failure.ts';
import { saveProjectEditorDraft } from '../drawing.ts';
import { $ } from '../elements.ts';
import { authState } from '../account/state.ts';
import { type ProjectScope, composer } from './content.ts';
import { currentGenerationProjectId, projectWorkspaceEnabled } from '../tasks/project-scope.ts';

/** The account and project of the composer; none while projects are off or nobody is signed in. */
export function projectEditorScope(): ProjectScope | null {
  const owner = authState.authenticated ? authState.user?.username : '';
  return projectWorkspaceEnabled() && owner ? { owner, projectId: currentGenerationProjectId() } : null;
}

/** Whether work that took `scope` before a wait still has a home. */
export function projectEditorScopeMatches(scope: ProjectScope | null | undefined): boolean {
  const now = projectEditorScope();
  return scope ? now?.owner === scope.owner && now.projectId === scope.projectId : now === null;
}

/** The project that a generation or an upload belongs to; refuses when projects are on and another or none is open. */
export function requireGenerationProject(projectId?: string): string {
  if (!projectWorkspaceEnabled())
    return (
      projectId || String(window.rozudovuLibrary?.currentProject() ?? new URLSearchParams(location.search).get('project') ?? '')
    );
  const current = String(window.DaveduProjects?.requireCurrent().id ?? '');
  if (projectId && projectId !== current) throw new Failure('请打开该任务所属项目后操作；项目已删除时不能重新生成');
  return current;
}

const SAVE_DELAY_MS = 200;

/** A burst of edits is saved once, when it is over. */
export function scheduleProjectEditorSave(): void {
  if (!projectWorkspaceEnabled() || composer.projectEditorRestoring) return;
  clearTimeout(composer.projectEditorSaveTimer ?? undefined);
  const projectEditorSaveTimer = setTimeout(() => {
    composer.set({ projectEditorSaveTimer: null });
    saveProjectEditorDraft();
  }, SAVE_DELAY_MS);
  composer.set({ projectEditorSaveTimer });
}

export const fixedPromptInput = () => $<HTMLTextAreaElement>('#fixedPromptInput');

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

/** The prompt that the user wrote, out of one that was sent. */
export function stripFixedPromptFromEnd(prompt: string, fixedPrompt: string): string {
  const whole = String(prompt ?? '').trim();
  const fixed = String(fixedPrompt ?? '').trim();
  return fixed && whole.endsWith(fixed) ? whole.slice(0, -fixed.length).trim() : whole;
}
