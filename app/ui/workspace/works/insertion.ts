// Appends a Skill to the prompt of the page from which the works center was opened, as if the user had typed it there.
import { Failure } from '../../../rules/failure.ts';

const EDITORS = [
  '#editor[contenteditable]:not([contenteditable="false"])',
  '#imagePrompt',
  '[data-assistant-field="draft"]',
  '#novelInstructions',
  '#studioAssetPrompt',
  '#studioShotPrompt',
].join();

/** Where the works center was opened. */
export interface Origin {
  trigger: Element | null;
  /** The project of the trigger's page at that time. */
  project: string;
}

export const pageOf = (trigger: Element | null) => trigger?.ownerDocument.defaultView ?? null;

const isVisible = (element: Element) => element.checkVisibility({ visibilityProperty: true });
/** Checks the tag, because `instanceof` doesn't work for an element of another frame. */
const isField = (element: HTMLElement): element is HTMLTextAreaElement => element.matches('textarea, input');

function findEditor({ trigger, project }: Origin, owner: string): HTMLElement {
  const page = pageOf(trigger);
  const projects = page?.DaveduProjects;
  if (!page || !trigger?.isConnected || projects?.owner() !== owner || !project || projects.id() !== project)
    throw new Failure('项目或页面已变化，请从创作项目重新打开个人库后使用，也可以复制内容。');
  const isLeft = page.frameElement && (!isVisible(page.frameElement) || page.RozudovuWorkspace?.isActive() === false);
  if (isLeft) throw new Failure('当前创作页面已变化，请重新打开个人库。');
  const editor = [...page.document.querySelectorAll<HTMLElement>(EDITORS)].find(
    element => isVisible(element) && !element.matches(':disabled, [readonly]'),
  );
  const block = trigger.closest('[data-studio-prompt]');
  if (block && !block.contains(editor ?? null)) throw new Failure('制作步骤已变化，请从对应步骤重新打开 Skill 库。');
  if (!editor) throw new Failure('当前页面没有可用编辑区，请先打开创作工具，或复制内容使用。');
  return editor;
}

export function appendSkill(origin: Origin, owner: string, text: string): void {
  const editor = findEditor(origin, owner);
  const page = editor.ownerDocument;
  page.defaultView?.DaveduBatchRunner?.useComposer();
  if (isField(editor)) {
    const { value, maxLength } = editor;
    const whole = value + (value.trim() ? '\n\n' : '') + text;
    if (maxLength > 0 && whole.length > maxLength)
      throw new Failure(`追加后超过当前编辑区的 ${maxLength} 字符上限，请先精简内容或复制使用。`);
    editor.value = whole;
  } else if (editor.textContent.trim()) editor.append(page.createElement('br'), page.createElement('br'), text);
  else editor.replaceChildren(text);
  const { Event: PageEvent } = page.defaultView ?? window;
  for (const name of ['input', 'change']) editor.dispatchEvent(new PageEvent(name, { bubbles: true }));
}
