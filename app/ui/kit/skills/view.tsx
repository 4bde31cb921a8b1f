// The view of the Skill library. The works center and the asset library both show it.
import './skills.css';
import { render, type VNode } from 'preact';
import { useRef } from 'preact/hooks';
import { cut } from '../../../rules/text.ts';
import { Button, type ButtonProps, IconButton } from '../design/button.tsx';
import { Icon } from '../design/icon.tsx';
import { Blank } from '../design/marks.tsx';
import { OPENS_MENU, openMenu } from '../design/menu.tsx';
import { Select } from '../design/select.tsx';
import { isSiteSkill, type SkillEntry, type SkillLibraryHost, type SkillType, TYPE_NAMES, typeOf } from './entries.ts';
import { SKILL_FILE_ACCEPT, SKILL_FILE_HELP } from './file-import.ts';
import { Editor, Note, TYPE_OPTIONS } from './forms.tsx';
import { SkillLibrary } from './library.ts';
import { WholeText } from '../design/whole-text.tsx';

/**
 * The limit that `Card` passes to `cut` for the excerpt. On cards with an excerpt, `WholeText`
 * still gets the full prompt.
 */
const EXCERPT = 130;

/**
 * Draws one of two cards. An entry for which `isSiteSkill` holds shows no prompt text and offers
 * only the note and removal. Other entries get the full row of buttons, with the use button only
 * if the host provides `apply`.
 */
function Card({ library, entry }: { library: SkillLibrary; entry: SkillEntry }): VNode {
  // An entry without a prompt counts as an empty text, so its length shows as 0 and `cut` still
  // gets a string.
  const { name, prompt = '', skillNote, skillPackage } = entry;
  const isRetired = isSiteSkill(entry);
  // Shared by the card's buttons and the menu's trigger. `busy` is read while drawing, so a card
  // shows the state of its last draw.
  const action = { kind: 'quiet', size: 's', 'data-mutation': '', disabled: library.host.session.busy } as const;
  // `more` comes after `action` and can override it: the use button's `kind: undefined` replaces
  // 'quiet'. `onClick` comes last, so `more` can't replace it. The handler doesn't wait for a
  // promise that `press` returns.
  const button = (label: string, press: () => unknown, more?: ButtonProps) => (
    <Button {...action} {...more} onClick={() => void press()}>
      {label}
    </Button>
  );
  const note = button('备注', () => library.editNote(entry), { class: 'skill-note-button' });
  // The only item of the menu. A retired card has no menu and calls the same `library.remove` from
  // its own button.
  const removal = { label: '删除', icon: 'trash-2', removes: true, choose: () => void library.remove(entry) } as const;
  return (
    <article class="card skill-card" data-skill={entry.id}>
      <header>
        <span class="skill-letter" aria-hidden="true">
          {typeOf(entry) === 'skill' ? 'S' : 'T'}
        </span>
        <h4 class="one-line" title={name}>
          {name}
        </h4>
        <p class="hint number one-line" title={isRetired ? '本站专用 · 正文不公开 · 不可导出' : undefined}>
          {isRetired
            ? '历史本站引用 · 已停用'
            : `${TYPE_NAMES[typeOf(entry)]} · ${prompt.length.toLocaleString()} 字符 · 个人保存`}
        </p>
      </header>
      {!isRetired && <p class="skill-excerpt">{cut(prompt, EXCERPT)}</p>}
      {skillNote && (
        <p class="skill-note one-line" title={skillNote}>
          {skillNote}
        </p>
      )}
      {isRetired ? (
        <footer>
          {note}
          {button('移除', () => library.remove(entry), { class: 'removes' })}
        </footer>
      ) : (
        <>
          <footer>
            {library.host.apply &&
              button(skillPackage ? '使用主文' : '使用', () => library.use(entry), { kind: undefined, class: 'skill-use' })}
            {note}
            {button('复制', () => library.copy(entry))}
            {button('编辑', () => library.edit(entry))}
            {button('下载', () => library.download(entry))}
            <IconButton
              {...action}
              {...OPENS_MENU}
              icon="ellipsis"
              label="更多"
              onClick={event => openMenu(event.currentTarget, [removal])}
            />
          </footer>
          <WholeText label="查看完整内容" text={prompt} />
        </>
      )}
    </article>
  );
}

/** Empties the picker. Otherwise the same files couldn't be chosen again. */
function takeFiles(picker: HTMLInputElement): File[] {
  // Copy before clearing, because setting the value to an empty text also empties the picker's own
  // list. A null `files` gives an empty array.
  const files = [...(picker.files ?? [])];
  picker.value = '';
  return files;
}

/**
 * `count` is the number of entries left after filtering, not the size of the library. The two
 * import buttons only click the hidden inputs through their refs; the import starts in the
 * `onChange` of those inputs.
 */
function Toolbar({ library, count }: { library: SkillLibrary; count: number }): VNode {
  const filePicker = useRef<HTMLInputElement>(null);
  const folderPicker = useRef<HTMLInputElement>(null);
  // Only the buttons take these props. The search field and the type filter stay usable while the
  // session is busy.
  const action = { 'data-mutation': '', disabled: library.host.session.busy };
  // Makes the browser's dialog choose a folder; the input then holds the files inside it,
  // including those in subfolders.
  const ofFolder = { webkitdirectory: true };
  return (
    <div class="row skill-toolbar">
      <div class="search">
        <Icon name="search" />
        <input
          class="input"
          type="search"
          placeholder="搜索名称、备注或内容"
          aria-label="搜索 Skill"
          value={library.search}
          onInput={event => library.filter({ search: event.currentTarget.value })}
        />
      </div>
      <Select<SkillType | ''>
        label="Skill 类型筛选"
        options={[{ value: '', label: '全部类型' }, ...TYPE_OPTIONS]}
        value={library.type}
        onChange={type => library.filter({ type })}
      />
      <span class="muted number">{count.toLocaleString()} 份</span>
      <Button {...action} kind="primary" class="end skill-new" onClick={() => library.create()}>
        ＋ 新建
      </Button>
      <Button {...action} title={SKILL_FILE_HELP} onClick={() => filePicker.current?.click()}>
        导入文件
      </Button>
      <Button {...action} onClick={() => folderPicker.current?.click()}>
        导入文件夹
      </Button>
      <Button {...action} kind="quiet" onClick={() => void library.reload()}>
        刷新
      </Button>
      <input
        ref={filePicker}
        type="file"
        hidden
        accept={SKILL_FILE_ACCEPT}
        onChange={event => {
          // The input isn't `multiple`, so there is at most one file. With an empty list `file` is
          // undefined and nothing is imported.
          const [file] = takeFiles(event.currentTarget);
          if (file) void library.importFile(file);
        }}
      />
      <input
        ref={folderPicker}
        type="file"
        hidden
        {...ofFolder}
        onChange={event => {
          const files = takeFiles(event.currentTarget);
          // A folder without files gives an empty array, which must not start an import.
          if (files.length) void library.importFolder(files);
        }}
      />
    </div>
  );
}

/**
 * Calls `shown()` once per draw, so the number in the toolbar and the cards below it can't
 * disagree.
 */
function List({ library }: { library: SkillLibrary }): VNode {
  const entries = library.shown();
  // Only its truthiness counts; it picks the message for an empty list. A search of two spaces
  // with no type trims to an empty text, so the invitation to add a first Skill appears. With a
  // type chosen, the same search reports no match.
  const isFiltered = library.search.trim() || library.type;
  return (
    <>
      <Toolbar library={library} count={entries.length} />
      {entries.length ? (
        <div class="skill-cards">
          {entries.map(entry => (
            <Card key={entry.id} library={library} entry={entry} />
          ))}
        </div>
      ) : isFiltered ? (
        <Blank title="没有匹配的内容">换个关键词或类型试试。</Blank>
      ) : (
        <Blank title="把常用的创作方法收在这里">新建一份 Skill，或导入 Markdown、TXT、JSON、YAML 等文本文件。</Blank>
      )}
    </>
  );
}

/**
 * `library.form` decides what is below the header: null shows the list, otherwise the editor or
 * the note form replaces it. Search text and type are kept in `library`, so they outlast the
 * list's removal from the page.
 */
function Library({ library }: { library: SkillLibrary }): VNode {
  const { form, syncStatus } = library;
  return (
    <div class="skill-library">
      <header>
        <h3>我的 Skill 与提示词模板</h3>
        <p class="hint">保存到库后自动同步至平台，管理员可查看和下载正文、备注及文件包。打开个人库时也会同步已保存内容。</p>
        <p class="hint skill-sync" role="status" data-error={syncStatus.failed}>
          {syncStatus.text}
        </p>
      </header>
      {!form && <List library={library} />}
      {form?.kind === 'editor' && <Editor library={library} editor={form} />}
      {form?.kind === 'note' && <Note library={library} note={form} />}
    </div>
  );
}

export interface SkillLibraryView {
  /**
   * Does nothing once the root has left the page or the session is aborted.
   */
  render(): void;
  /** Call this inside the host's `session.run`. */
  sync(): Promise<void>;
  /**
   * Await the answer: the promise itself is truthy even if it resolves to false.
   */
  canLeave(): Promise<boolean>;
  isDirty(): boolean;
  /** A form is open, changed or not. */
  isEditing(): boolean;
  discard(): void;
  /** Puts the focus into the search field, but only the first time. */
  focus(): void;
}

/**
 * Creates one library for the host's root and returns the handle to it. Nothing is drawn here; the
 * root stays as it is until the host calls `render` or the library calls `draw`.
 */
export function mountSkillLibrary(host: SkillLibraryHost): SkillLibraryView {
  const { root, session } = host;
  const draw = () => {
    // Work that finishes late may still call `draw`. Without this check it would fill the root
    // again after the abort has emptied it.
    if (root.isConnected && !session.signal.aborted) render(<Library library={library} />, root);
  };
  // `draw` reads this constant, so it must not run before the constructor has returned; it would
  // throw a ReferenceError.
  const library = new SkillLibrary(host, draw);
  // Rendering null unmounts the components and empties the root.
  session.signal.addEventListener('abort', () => render(null, root));
  let wasFocused = false;
  return {
    render: draw,
    sync: () => library.sync(),
    canLeave: () => library.canLeave(),
    isDirty: () => library.isDirty(),
    isEditing: () => library.form !== null,
    discard: () => library.discard(),
    focus() {
      if (!wasFocused) root.querySelector<HTMLElement>('[type="search"]')?.focus();
      // Set even when no search field was found, for example while a form replaces the list. The
      // first call counts either way.
      wasFocused = true;
    },
  };
}
