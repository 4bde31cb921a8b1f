// The two forms of the Skill library: an entry's text, and the user's note on it.
import type { ComponentChildren, VNode } from 'preact';
import { useEffect, useRef } from 'preact/hooks';
import { Button } from '../design/button.tsx';
import { Field } from '../design/field.tsx';
import { Select } from '../design/select.tsx';
import { namesOf, type SkillType, TYPE_NAMES } from './entries.ts';
import { SKILL_FILE_HELP } from './file-import.ts';
import { LONGEST_NAME, type NoteForm, type SkillEditor, type SkillLibrary } from './library.ts';

/**
 * `as const` keeps the values as the two literal types. As plain strings they could not index
 * `TYPE_NAMES` or serve as options of `Select<SkillType>`.
 */
export const TYPE_OPTIONS = (['skill', 'template'] as const).map(value => ({ value, label: TYPE_NAMES[value] }));

interface FormProps {
  library: SkillLibrary;
  title: string;
  /** The label of the save button. */
  saves: string;
  /**
   * The result is ignored, so this may return a promise. Closing the form after a successful save
   * is left to the library.
   */
  save(): unknown;
  /** The CSS selector of the button that gets the focus when the form is cancelled. */
  opener: string;
  /**
   * Shown in the footer, before the two buttons.
   */
  foot?: ComponentChildren;
  children: ComponentChildren;
}

/**
 * The frame that both forms share: title, fields, footer, focus and cancelling. It holds no field
 * values, since these live in `library.form` and change through `library.enter`.
 */
function Form({ library, title, saves, save, opener, foot, children }: FormProps): VNode {
  const { root, session } = library.host;
  const form = useRef<HTMLFormElement>(null);
  // An import opens the form while its fields are still disabled, and they can take the focus only afterwards.
  useEffect(() => {
    // Runs after the first drawing and whenever `busy` changes. A focus that is already inside the
    // form stays where it is, so a user in the text field isn't thrown back to the name.
    if (!session.busy && !form.current?.contains(document.activeElement))
      form.current?.querySelector<HTMLElement>('.input')?.focus();
  }, [session.busy]);
  // `canLeave` asks only if something was changed, and also says no if the library has left the
  // page meanwhile. The message is set in the same turn as `discard`, before the timer there
  // resumes a sync that was put off.
  const cancel = async () => {
    if (!(await library.canLeave())) return;
    library.discard();
    session.message('');
    root.querySelector<HTMLElement>(opener)?.focus();
  };
  // Without `preventDefault` the browser would submit the form itself and load a page. The
  // `required` fields let blanks through, so `entryToSave` checks the trimmed values again.
  const submit = (event: Event) => {
    event.preventDefault();
    void save();
  };
  return (
    <form ref={form} class="skill-form" onSubmit={submit}>
      <h3 class="one-line">{title}</h3>
      {children}
      <footer class="row">
        {foot}
        <Button class="end" data-mutation="" disabled={session.busy} onClick={() => void cancel()}>
          取消
        </Button>
        <Button kind="primary" type="submit" data-mutation="" disabled={session.busy}>
          {saves}
        </Button>
      </footer>
    </form>
  );
}

/**
 * Draws the form for a new, an imported or an existing entry. The type can be chosen until the
 * editor has an id, because the id begins with the type. That happens when an existing entry is
 * opened, or at the first try to save that passes the check of name and text.
 */
export function Editor({ library, editor }: { library: SkillLibrary; editor: SkillEditor }): VNode {
  const { entry, fields, skillPackage, lost } = editor;
  const { busy } = library.host.session;
  // Lost files were taken out before the editor opened, so they are neither counted nor listed
  // here. A package of `SKILL.md` and `assets/a.pdf` reads as 2 files followed by both paths. The
  // line may be cut on the screen, so its `title` repeats the whole text.
  const paths = skillPackage?.files.map(({ path }) => path);
  const contents = paths ? `完整文件包 · ${paths.length} 个文件：${paths.join('、')}` : '单份文本';
  return (
    <Form
      library={library}
      title={entry ? `编辑 ${TYPE_NAMES[fields.type]}` : '新建 Skill / 提示词模板'}
      saves="保存到个人库"
      save={() => library.save(editor)}
      opener=".skill-new"
      foot={
        <>
          <span class="hint number skill-length">{fields.text.length.toLocaleString()} 字符</span>
          <span class="hint one-line skill-contents" title={contents}>
            {contents}
          </span>
        </>
      }
    >
      <div class="skill-names">
        <Field label="名称">
          <input
            class="input"
            name="name"
            data-mutation=""
            required
            autocomplete="off"
            maxLength={LONGEST_NAME}
            placeholder="例如：网文改编助手"
            disabled={busy}
            value={fields.name}
            onInput={event => library.enter({ name: event.currentTarget.value })}
          />
        </Field>
        <Field label="类型">
          <Select<SkillType>
            label="保存类型"
            options={TYPE_OPTIONS}
            value={fields.type}
            disabled={busy || editor.id !== ''}
            onChange={type => library.enter({ type })}
          />
        </Field>
      </div>
      <Field label="内容">
        <textarea
          class="input"
          data-mutation=""
          required
          rows={12}
          placeholder="粘贴 Skill 指令或提示词模板正文…"
          aria-label="Skill 内容"
          disabled={busy}
          value={fields.text}
          onInput={event => library.enter({ text: event.currentTarget.value })}
        />
      </Field>
      {lost.length > 0 && (
        <p class="notice">
          文件包中有 {lost.length} 个文件已从本机丢失：{namesOf(lost)}。可以照常保存，保存后不再包含；需要时请从原文件重新导入。
        </p>
      )}
      <p class="hint">{SKILL_FILE_HELP} Skill 在此作为文字指令保存，不执行其中的脚本。</p>
    </Form>
  );
}

/**
 * The note may be left empty, because saving an empty one clears it. Its limit of 1000 equals the
 * length to which `personalSkillAsset` cuts the note for the cloud. The id is escaped because it
 * stands inside a quoted CSS selector, where a quotation mark would end the string.
 */
export function Note({ library, note }: { library: SkillLibrary; note: NoteForm }): VNode {
  return (
    <Form
      library={library}
      title={`备注 · ${note.entry.name}`}
      saves="保存备注"
      save={() => library.saveNote(note)}
      opener={`[data-skill="${CSS.escape(note.entry.id)}"] .skill-note-button`}
    >
      <Field label="我的备注">
        <textarea
          class="input"
          data-mutation=""
          rows={3}
          maxLength={1000}
          placeholder="例如：适合古装短片，先准备人物参考图"
          aria-label="Skill 备注"
          disabled={library.host.session.busy}
          value={note.fields.text}
          onInput={event => library.enter({ text: event.currentTarget.value })}
        />
      </Field>
      <p class="hint">备注随个人库自动同步，管理员可查看；不会加入生成提示词。留空保存可清除备注。</p>
    </Form>
  );
}
