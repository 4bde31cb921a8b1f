// The parts of the asset library around its cards: heading, tabs, filters and footer. The logic is in panel.tsx.
import type { ComponentChildren, VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { Search } from '../../kit/design/field.tsx';
import type { IconName } from '../../kit/design/icon.tsx';
import { type Choice, Tabs } from '../../kit/design/tabs.tsx';
import type { AssetMediaType, LibraryTab } from './helpers.ts';

/**
 * The texts and file filter of one kind of media. `tip` and `hint` share a single line above the
 * grid, and its title repeats both in case the line is cut off.
 */
interface TypeWords {
  label: string;
  icon: IconName;
  /**
   * Used as the `accept` of both file inputs. Browsers treat it as a suggestion that the user can
   * override, so `take` may still receive other files.
   */
  accept: string;
  look: string;
  tip: string;
  hint: string;
}

/**
 * Text and skill tabs have no entry here. Code that starts from a `LibraryTab` must rule them out
 * before it reads a field.
 */
export const TYPE_WORDS: Record<AssetMediaType, TypeWords> = {
  image: {
    label: '图片',
    icon: 'image',
    accept: 'image/*,.png,.jpg,.jpeg,.webp,.gif,.avif,.bmp,.svg',
    look: '预览',
    tip: '提示词出现同名图片时，会自动加入参考图。',
    hint: '单击选择 · Ctrl / ⌘ 多选 · 拖动框选 · 双击预览图片',
  },
  audio: {
    label: '音频',
    icon: 'music',
    accept: 'audio/*,.mp3,.wav,.m4a,.aac,.ogg,.flac,.opus',
    look: '试听',
    tip: '提示词出现同名音频时，会自动加入参考音频。',
    hint: '单击选择 · Ctrl / ⌘ 多选 · 拖动框选 · 点击播放试听',
  },
  video: {
    label: '视频',
    icon: 'film',
    accept: 'video/mp4,video/webm,video/quicktime,.mp4,.webm,.mov,.m4v',
    look: '预览',
    tip: '上传用于参考的视频，在生成视频的提示词中输入 @ 选择调用。单个视频不超过 48 MB。',
    hint: '单击选择 · Ctrl / ⌘ 多选 · 拖动框选 · 点击视频播放，可全屏预览',
  },
};

/**
 * Links a tab to the grid that it controls: the grid's `aria-labelledby` uses the same id, such as
 * `asset-tab-image`.
 */
const tabId = (type: AssetMediaType) => `asset-tab-${type}`;

/**
 * The 28 values that `choose` can receive: everything, A to Z, and `#` for names that start with
 * something else. The button whose value equals `initial` is shown as pressed.
 */
const LETTERS = ['all', ...'ABCDEFGHIJKLMNOPQRSTUVWXYZ', '#'];
const letterTitle = (letter: string) =>
  letter === 'all' ? '全部素材' : letter === '#' ? '数字或其他字符开头' : `${letter} · 中文按拼音首字母`;

/**
 * The view keeps no state of its own. Values come in here, and what the user does goes out through
 * `actions`.
 */
interface LibraryViewProps {
  tab: LibraryTab;
  counts: Record<AssetMediaType, number>;
  /**
   * Pictures or clips left after filtering. Zero also gives the grid the class `empty`.
   */
  shown: number;
  selected: number;
  initial: string;
  /**
   * Unlike `isSearching`, this also affects removal: while it is true, the button needs a
   * selection.
   */
  isFiltered: boolean;
  isSearching: boolean;
  /** True while the library is being changed. */
  busy: boolean;
  /**
   * Locks the tabs, but not the upload buttons, which depend on `busy` alone.
   */
  duplicating: boolean;
  isLocal: boolean;
  /**
   * The complete text of the removal button, chosen by the caller.
   */
  removal: string;
  actions: {
    open(tab: LibraryTab): void;
    /**
     * True asks for a whole folder, false for single files.
     */
    pick(folder: boolean): void;
    /**
     * Gets the input element itself, so the receiver reads the files from it.
     */
    take(input: HTMLInputElement): void;
    search(): void;
    choose(initial: string): void;
    clear(): void;
    remove(): void;
  };
  children: ComponentChildren;
}

function Filters({ tab, initial, isFiltered, isSearching, actions }: LibraryViewProps): VNode {
  // The cast holds because `LibraryView` renders the filters only for media tabs. On a text or
  // skill tab the lookup would give undefined and this line would throw.
  const { label } = TYPE_WORDS[tab as AssetMediaType];
  return (
    <div class="filters">
      <Search id="assetSearchInput" label={`搜索${label}名称或原始文件名`} onChange={actions.search} />
      <div
        id="assetInitialFilters"
        class="letters"
        role="group"
        aria-label="按名称首字母筛选，中文按拼音首字母"
        data-initial="all"
      >
        {LETTERS.map(letter => (
          <button
            key={letter}
            type="button"
            title={letterTitle(letter)}
            aria-pressed={letter === initial}
            onClick={() => actions.choose(letter)}
          >
            {letter === 'all' ? '全部' : letter}
          </button>
        ))}
      </div>
      <Button kind="quiet" size="s" disabled={!isFiltered && !isSearching} onClick={actions.clear}>
        清空筛选
      </Button>
    </div>
  );
}

function Toolbar({ tab, counts, busy, duplicating, actions }: LibraryViewProps): VNode {
  // Null on the text and skill tabs, which leaves out the upload buttons. The comparison also
  // narrows `tab` to a key of `TYPE_WORDS`.
  const words = tab === 'text' || tab === 'skill' ? null : TYPE_WORDS[tab];
  const disabled = busy || duplicating;
  // The three media tabs come first and are always there. `as const` keeps the values as literal
  // types, so that they can index `TYPE_WORDS` and `counts`.
  const choices: Choice<LibraryTab>[] = (['image', 'audio', 'video'] as const).map(value => ({
    id: tabId(value),
    value,
    disabled,
    label: (
      <>
        {TYPE_WORDS[value].label}资产 <span class="number">{counts[value]}</span>
      </>
    ),
  }));
  // These tabs exist only where their features are installed.
  if (window.DaveduProjectTexts) choices.push({ id: 'assetTextTab', value: 'text', label: '剧本文本', disabled });
  if (window.DaveduProjectSkills) {
    // The number is left empty here, whereas the media tabs take theirs from `counts`.
    const label = (
      <>
        Skill <span class="number" data-skill-count />
      </>
    );
    choices.push({ id: 'assetSkillTab', value: 'skill', label, disabled });
  }
  return (
    <div class="studio-assets-toolbar">
      <div id="assetTypeTabs" data-type="image">
        <Tabs label="资产类型" value={tab} choices={choices} onChange={actions.open} />
      </div>
      <div class="studio-assets-actions">
        {words && (
          <>
            <Button kind="primary" icon={words.icon} id="uploadAssetsBtn" disabled={busy} onClick={() => actions.pick(false)}>
              上传{words.label}
            </Button>
            <Button id="uploadAssetFolderBtn" disabled={busy} onClick={() => actions.pick(true)}>
              上传文件夹
            </Button>
          </>
        )}
        <a class="btn quiet" id="studioAssetsReturn" href="#home" data-studio-view="home">
          <span>返回项目首页</span>
        </a>
      </div>
    </div>
  );
}

/**
 * Puts the whole library together. Heading, file inputs and filters exist only on media tabs, but
 * the grid, the footer and the two project panels are rendered on every tab and merely hidden, so
 * their elements can be found by id at any time.
 */
export function LibraryView(props: LibraryViewProps): VNode {
  const { tab, counts, shown, selected, busy, isFiltered, isLocal, removal, actions } = props;
  const words = tab === 'text' || tab === 'skill' ? null : TYPE_WORDS[tab];
  // Counts the current kind before filtering. With 40 pictures, 3 of them shown and none selected,
  // the removal button is disabled if `isFiltered` is true and enabled if it is false. A total of
  // 0 disables it in both cases.
  const total = words ? counts[tab as AssetMediaType] : 0;
  // Shared by the two hidden inputs. It is built on every tab, hence the optional `accept`,
  // although the inputs are rendered only when `words` exists.
  const picker = { type: 'file', accept: words?.accept, multiple: true, hidden: true, disabled: busy } as const;
  // Spread into the second input only. The attribute makes the browser offer folders and hand over
  // the files inside the chosen one.
  const folder = { webkitdirectory: true };
  return (
    <>
      <header class="about">
        <small class="muted">ASSET LIBRARY</small>
        <h2 id="studioAssetsTitle">资产库</h2>
        <p class="muted">项目图片、音频、视频与个人 Skill，一处收好，随时用于创作。</p>
      </header>
      <header class="head">
        {words && (
          <>
            <h2>我的创作素材</h2>
            <span class="muted number one-line">{total} 个素材 · 按名称引用到提示词</span>
          </>
        )}
      </header>
      <Toolbar {...props} />
      {words && (
        <>
          <input {...picker} id="assetFileInput" onChange={event => actions.take(event.currentTarget)} />
          <input {...picker} {...folder} id="assetFolderInput" onChange={event => actions.take(event.currentTarget)} />
          <Filters {...props} />
          <div class="tips">
            <p class="one-line" title={`${words.tip}\n${words.hint}`}>
              <span>{words.tip}</span>
              <span>{words.hint}</span>
            </p>
            <span class="number" aria-live="polite">
              找到 {shown} 个 / 共 {total} 个
            </span>
          </div>
        </>
      )}
      {/* Other tabs only hide the grid, because the drag selection is bound to this element. */}
      <div
        id="assetGrid"
        class={`${tab} ${shown ? '' : 'empty'}`.trim()}
        role="tabpanel"
        aria-labelledby={tabId(tab as AssetMediaType)}
        hidden={!words}
      >
        {props.children}
        <div id="assetSelectionBox" hidden />
      </div>
      <footer class="foot" hidden={!words}>
        <span class="number">{selected ? `已选择 ${selected} 个${words?.label}` : `未选择${words?.label}`}</span>
        <p id="assetMessage" class="one-line" role="status" />
        <Button
          kind="quiet"
          class="removes"
          id="deleteAssetsBtn"
          disabled={busy || !total || (isFiltered && !selected)}
          title={isLocal ? '从资产库移出；本地原文件仍可在“作品中心”中查看或移入回收站' : undefined}
          onClick={actions.remove}
        >
          {removal}
        </Button>
      </footer>
      <section id="projectTextPanel" hidden={tab !== 'text'} />
      <section id="projectSkillPanel" hidden={tab !== 'skill'}>
        <p id="projectSkillStatus" role="status" />
        <div id="projectSkillLibrary" />
      </section>
    </>
  );
}
