// Lets the user choose a prompt for a model request: one of the account's own Skills, the built-in rules or a file. Remembers the
// account's favourites and recent choices.
import './picker.css';
import { render, type VNode } from 'preact';
import { Failure } from '../../../../rules/failure.ts';
import { promptRows } from '../../../../rules/library-items.ts';
import { PROMPT_FILE_ACCEPT, TEMPLATE_LIMIT } from '../../../../rules/prompt-files.ts';
import { objectOf, stringOf } from '../../../../rules/records.ts';
import { united } from '../../../../rules/script/asset-identity.ts';
import { storedKeys } from '../../../../rules/stored-keys.ts';
import { cut } from '../../../../rules/text.ts';
import { createActions } from '../../../kit/action.ts';
import { library } from '../../../kit/assets/project-exchange.tsx';
import { FileButton } from '../../../kit/design/file-button.tsx';
import { Button } from '../../../kit/design/button.tsx';
import { Icon } from '../../../kit/design/icon.tsx';
import { Filter } from '../../../kit/design/tabs.tsx';
import { choosePromptFile } from '../../../kit/prompt-import/picker.tsx';
import { capture, latestRunOnly, type Scope, type Turn } from '../../../kit/scope.ts';
import { stored } from '../../../kit/stored.ts';
import { DEFAULT_SHOT_RULES } from '../../core/settings.ts';
import type { SkillRef } from '../../core/types.ts';
import type { AssetHost } from '../host.ts';
import { DialogHead, failed, NO_STATUS, type PanelDialog, panelDialog, StatusLine } from '../parts.tsx';

const RECENT_AT_MOST = 30;
const TABS = [
  { value: 'all', label: '全部' },
  { value: 'favorites', label: '★ 收藏' },
  { value: 'recent', label: '最近使用' },
] as const;

type Stage = 'shots' | 'assets';

/**
 * The text is the prompt itself, which goes to apply; the note is only shown and searched.
 */
interface Row extends SkillRef {
  text: string;
  note?: string;
}

interface Preferences {
  favorites: string[];
  recent: string[];
}

interface SkillPickerOptions {
  /** Saves the choice. If this fails, the picker shows the error and stays open. */
  apply(stage: Stage, text: string, selected: SkillRef): Promise<unknown>;
  dialogId?: string;
  title?: string;
  /** Offers only the account's own Skills, not the built-in rules, the saved text or a file. */
  libraryOnly?: boolean;
  /**
   * Counted as string length. A text of exactly this length still passes.
   */
  maxCharacters?: number;
  /** Shows the picker inside this element instead of as a dialog. */
  mount?: HTMLElement;
}

/** One opening of the picker. Results that arrive for an earlier opening are ignored. */
interface Opening {
  stage: Stage;
  text: string;
  selected: SkillRef | undefined;
  /**
   * Fixed when the picker opens, so that favourites and recent choices are written under the same
   * account they were read from.
   */
  owner: string;
  scope: Scope;
  /**
   * The turn ends when the picker closes or opens again, while the scope follows the account, the
   * draft and the step. Work that waited must ask both before it touches anything.
   */
  turn: Turn;
  preferences: Preferences;
  skills: Row[];
  tab: (typeof TABS)[number]['value'];
  search: string;
}

/**
 * Stored text that can't be parsed gives two empty lists, and list entries that aren't strings are
 * dropped, so the rest of the picker can rely on arrays of strings.
 */
function readPreferences(owner: string): Preferences {
  const ids = (list: unknown) => (Array.isArray(list) ? list.filter(id => typeof id === 'string') : []);
  try {
    const { favorites, recent } = objectOf(JSON.parse(stored(storedKeys.studioSkillPicker(owner)).get()));
    return { favorites: ids(favorites), recent: ids(recent) };
  } catch {
    return { favorites: [], recent: [] };
  }
}

/**
 * Changes the opening's own preferences object and then writes all of it. A change to one list
 * therefore keeps the other, and the next redraw already sees the new values.
 */
function savePreferences(opening: Opening, change: Partial<Preferences>): void {
  Object.assign(opening.preferences, change);
  stored(storedKeys.studioSkillPicker(opening.owner)).set(JSON.stringify(opening.preferences));
}

/**
 * For assets the default text is empty, so an empty text without a choice counts as the default
 * there.
 */
const defaultRules = (stage: Stage): Row => ({
  id: 'default',
  name: '默认规则',
  text: stage === 'assets' ? '' : DEFAULT_SHOT_RULES,
});

/**
 * Adds a row for the text in use when no other row stands for it. With the text 每镜五秒 and no
 * choice, the result is the default rules and a row named 已保存的提示词. A library Skill whose text has
 * changed since it was chosen also gets this row, so the text in use stays available.
 */
function ownRows({ stage, text, selected, skills }: Opening): Row[] {
  const inLibrary = skills.some(skill => skill.id === selected?.id && skill.text === text);
  const saved = text && selected?.id !== 'default' && !inLibrary;
  return [defaultRules(stage), ...(saved ? [{ id: 'saved', name: selected?.name || '已保存的提示词', text }] : [])];
}

/**
 * The search applies before the tab, and an empty search matches every row. The recent tab follows
 * the order of the stored ids, not that of the rows, and skips ids that have no row, such as those
 * of imported files.
 */
function shownRows(rows: Row[], { tab, search, preferences }: Opening): Row[] {
  const wanted = search.toLocaleLowerCase();
  const found = rows.filter(row => [row.name, row.note ?? ''].some(text => text.toLocaleLowerCase().includes(wanted)));
  if (tab === 'recent') return preferences.recent.flatMap(id => found.filter(row => row.id === id));
  return tab === 'favorites' ? found.filter(row => preferences.favorites.includes(row.id)) : found;
}

/**
 * Offers the same interface as a panel dialog, so the picker needn't know which of the two it has.
 * While closed it renders null, which removes the content from the mount element but leaves the
 * element itself.
 */
function inlineSection(mount: HTMLElement, view: () => VNode | undefined, label: string, onClose: () => void): PanelDialog {
  let isOpen = false;
  const redraw = () =>
    render(
      isOpen ? (
        <section class="skill-picker" aria-label={label}>
          {view()}
        </section>
      ) : null,
      mount,
    );
  // The flag must change before the redraw, or the section would be drawn again instead of
  // removed.
  const close = () => {
    isOpen = false;
    redraw();
    onClose();
  };
  return {
    get isOpen() {
      return isOpen;
    },
    element: mount,
    open() {
      isOpen = true;
      redraw();
    },
    close,
    finish: close,
    redraw,
  };
}

/**
 * One picker serves many openings in turn. Each call of open makes a fresh Opening, the view draws
 * from it, and a pressed row or an imported file goes through choose to the caller's apply. The
 * current opening and the status line are shared by all of these steps, so late results must check
 * their turn before they write.
 */
export function createStudioSkillPicker(host: AssetHost, options: SkillPickerOptions) {
  const { dialogId = 'studioSkillDialog', title, libraryOnly = false, maxCharacters = TEMPLATE_LIMIT, mount } = options;
  const openings = latestRunOnly();
  let opening: Opening | undefined;
  let status = NO_STATUS;

  const working = createActions({
    // The dialog is declared further down, so it may only be read inside this function, which runs
    // later.
    onChange: () => dialog.redraw(),
    report(error) {
      status = failed(error);
    },
  });
  const label = title ?? '选择 Skill';
  const body = () => opening && view(opening);
  const dialog = mount
    ? inlineSection(mount, body, label, openings.end)
    : panelDialog(body, {
        id: dialogId,
        label,
        class: 'wide single skill-picker',
        busy: () => working.busy,
        unsaved: false,
        onClose: openings.end,
      });

  // The library's Skills come last. They are empty until the list has loaded, but the built-in
  // rows can already be used.
  const rowsOf = (mine: Opening) => [...(libraryOnly ? [] : ownRows(mine)), ...mine.skills];

  // Opens the picker first and loads the library afterwards. A locked host makes the call return
  // without opening anything. If the library can't be read, the error goes to the status line and
  // the other rows remain.
  async function open(stage: Stage, text: string, selected?: SkillRef): Promise<void> {
    host.guard();
    if (host.locked()) return;
    const owner = host.owner();
    const scope = capture(
      host.owner,
      () => host.draft()?.id,
      () => host.view.step,
    );
    const turn = openings.begin();
    const mine: Opening = {
      stage,
      text,
      // Without a choice, the default rules count as chosen if their text is in use.
      selected: selected ?? (text === defaultRules(stage).text ? defaultRules(stage) : undefined),
      owner,
      scope,
      turn,
      preferences: readPreferences(owner),
      skills: [],
      tab: 'all',
      search: '',
    };
    opening = mine;
    status = { text: '正在读取个人 Skill 库…' };
    dialog.open();
    // The search field exists only once the dialog has been drawn.
    dialog.element?.querySelector('input')?.focus();
    try {
      const items = promptRows(await library().list());
      // A newer opening may own the status by now, so an outdated result leaves without a redraw.
      if (!turn.current() || !scope.current()) return;
      mine.skills = items.map(item => ({
        id: item.id,
        name: item.name,
        text: item.prompt ?? '',
        note: stringOf(item['skillNote']),
      }));
      status = { text: `${rowsOf(mine).length} 项可选` };
    } catch (error) {
      if (turn.current()) status = failed(error);
    }
    dialog.redraw();
  }

  // Throws instead of returning a flag, so that a choice stops at once and the message reaches the
  // status line through the action's report.
  function check({ turn, scope }: Opening): void {
    host.guard();
    if (!turn.current() || !scope.current() || host.locked()) throw new Failure('制作步骤或草稿已变化，请重新选择');
  }

  // The order matters: the choice is remembered only after apply has succeeded. If a check or
  // apply fails, the recent list stays as it was and the picker stays open.
  async function choose(mine: Opening, { id, name, text }: Row): Promise<void> {
    check(mine);
    if (text.length > maxCharacters) throw new Failure(`所选提示词超过 ${maxCharacters} 字，请先在个人库精简`);
    if (text.includes('【本站Skill')) throw new Failure('此历史本站 Skill 已停用，请改用个人导入的 Skill。');
    await options.apply(mine.stage, text, { id, name });
    // With 30 ids stored, a new one makes 31, and the cut drops the last.
    savePreferences(mine, { recent: united([id], mine.preferences.recent).slice(0, RECENT_AT_MOST) });
    // The user may have closed the picker or opened it again during the save, and finishing then
    // would close the newer opening.
    if (mine.turn.current()) dialog.finish();
  }

  // The draft or step can change while the file is being read, so the check runs as the reader's
  // guard and again afterwards. If no prompt comes back, nothing is applied and the picker stays
  // open.
  async function importFile(mine: Opening, file: File): Promise<void> {
    const chosen = await choosePromptFile(file, { maxCharacters, guard: () => check(mine) });
    check(mine);
    // A random id keeps two imports of the same file apart.
    if (chosen) await choose(mine, { id: `file:${crypto.randomUUID()}`, name: cut(chosen.name, 300), text: chosen.content });
  }

  function view(mine: Opening): VNode {
    const { favorites } = mine.preferences;
    const rows = shownRows(rowsOf(mine), mine);
    // Changes the opening in place, so the tab and the search last until the picker is opened
    // again.
    const set = (change: Partial<Opening>) => {
      Object.assign(mine, change);
      dialog.redraw();
    };
    const star = (id: string) => {
      // Builds a new list: a favourite is taken out, and another id is added at the end.
      savePreferences(mine, { favorites: favorites.includes(id) ? favorites.filter(other => other !== id) : [...favorites, id] });
      dialog.redraw();
    };
    return (
      <>
        <DialogHead title={title ?? '选择 Skill / 提示词'} closeLabel="关闭" disabled={working.busy} onClose={dialog.close} />
        <div class="row skill-tools">
          <label class="search">
            <Icon name="search" />
            <input
              class="input"
              type="search"
              placeholder="搜索名称或备注"
              aria-label="搜索 Skill"
              value={mine.search}
              onInput={event => set({ search: event.currentTarget.value })}
            />
          </label>
          <Filter label="Skill 分类" value={mine.tab} choices={TABS} onChange={tab => set({ tab })} />
        </div>
        <ul class="skill-rows">
          {rows.map(row => (
            <li key={row.id}>
              <button
                type="button"
                aria-pressed={row.id === mine.selected?.id}
                onClick={() => working.run(() => choose(mine, row))}
              >
                <span class="one-line" title={row.name}>
                  {row.name}
                </span>
                {row.note && <span class="hint one-line">{row.note}</span>}
              </button>
              <Button
                kind="quiet"
                class="only-icon star"
                aria-label={`收藏 ${row.name}`}
                aria-pressed={favorites.includes(row.id)}
                onClick={() => star(row.id)}
              >
                {favorites.includes(row.id) ? '★' : '☆'}
              </Button>
            </li>
          ))}
          {!rows.length && <li class="list-empty">暂无匹配的 Skill，可导入提示词文件或在个人 Skill 库中添加。</li>}
        </ul>
        <footer>
          <StatusLine status={status} />
          {!libraryOnly && (
            <FileButton
              icon="upload"
              accept={PROMPT_FILE_ACCEPT}
              disabled={working.busy}
              onFiles={file => working.run(() => importFile(mine, file))}
            >
              导入提示词文件
            </FileButton>
          )}
        </footer>
      </>
    );
  }

  return {
    open,
    close: dialog.finish,
    destroy: dialog.finish,
    // A getter, so that callers read the present state and not the one at creation.
    get isOpen() {
      return dialog.isOpen;
    },
  };
}
