// The asset library's Skill tab. Skills belong to the account, so switching the project doesn't change the list.
import './text-tabs.css';
import { onPageEvent } from '../../../../rules/events.ts';
import { Failure } from '../../../../rules/failure.ts';
import { promptRows } from '../../../../rules/library-items.ts';
import { assetPages } from '../../../kit/assets/asset-pages.ts';
import { LibrarySession } from '../../../kit/assets/library-session.ts';
import { onLibraryChange } from '../../../kit/assets/library-signal.ts';
import type { LibraryAsset } from '../../../kit/contracts/projects.ts';
import { addRestartCheck, isDiscarding } from '../../../kit/page/restart.ts';
import { publish } from '../../../kit/publish.ts';
import { mountSkillLibrary, type SkillLibraryView } from '../../../kit/skills/view.tsx';
import { SAVED_FILES } from '../../../kit/trash.ts';
import { assetLibraryType } from '../helpers.ts';

/** Caches the list of the library, because it is read after every change, and its Skills may be many megabytes. */
const savedFiles = assetPages();

interface SkillTab {
  session: LibrarySession;
  view: SkillLibraryView;
  show(): Promise<void>;
  markStale(): void;
}

function say(text: string, error = false): void {
  const line = document.getElementById('projectSkillStatus');
  if (!line) return;
  line.textContent = text;
  line.dataset.error = String(error);
}

function showCount(text: string): void {
  const count = document.querySelector('[data-skill-count]');
  if (count) count.textContent = text;
}

function mount(owner: string, root: HTMLElement): SkillTab {
  let assets: LibraryAsset[] = [];
  let isStale = true;
  const session: LibrarySession = new LibrarySession({
    owner,
    endedText: '账号已切换，请重新打开资产库',
    otherAccount: found => (found === 'desktop' ? '本机账号已变化，请重新打开资产库' : '个人库账号不匹配'),
    draw() {
      root.ariaBusy = String(session.busy);
      say(session.status.text, session.status.error);
      view.render();
    },
  });
  async function refresh(): Promise<void> {
    const reply = await savedFiles.firstPage(owner, false, headers => session.request(SAVED_FILES, { headers }));
    if (!Array.isArray(reply.assets)) throw new Failure('个人库列表不完整，请刷新重试');
    assets = reply.assets;
    isStale = false;
    showCount(String(promptRows(assets).length));
    session.message('');
  }
  const view = mountSkillLibrary({ root, session, refresh, getAssets: () => assets, formClosed: () => void show() });
  // Read the list first: the sync also reads it, but only after the cloud has answered.
  const read = async () => {
    await refresh();
    await view.sync();
  };
  // The asset library calls this every time it draws. Reading each time would clear the last message, and would disable a form
  // while the user types in it.
  const show = async () => {
    if (isStale && !view.isEditing() && !root.closest('[hidden]')) await session.run(read, '正在读取个人库…');
  };
  const markStale = () => {
    isStale = true;
  };
  // Leaving the tab marks the list as out of date, so coming back reads and syncs it again.
  const watch = new IntersectionObserver(seen => (seen.at(-1)?.isIntersecting ? void show() : markStale()));
  watch.observe(root);
  session.signal.addEventListener('abort', () => watch.disconnect());
  return { session, view, show, markStale };
}

export function installSkillTab(): void {
  let tab: SkillTab | null = null;
  const account = () => window.DaveduProjects?.owner() ?? '';

  function reset(): void {
    tab?.session.end();
    tab = null;
    document.getElementById('projectSkillLibrary')?.removeAttribute('aria-busy');
    say('');
    showCount('');
  }

  function followAccount(): void {
    if (tab && tab.session.owner !== account()) reset();
  }

  async function show(): Promise<void> {
    followAccount();
    const root = document.getElementById('projectSkillLibrary');
    if (!account()) return say('请先登录后打开个人 Skill 库', true);
    if (!root) return;
    tab ??= mount(account(), root);
    await tab.show();
  }

  publish('DaveduProjectSkills', { show, isBusy: () => tab?.session.busy === true });
  onPageEvent(window, 'davedu:project-change', followAccount);
  onPageEvent(window, 'workspace:session-end', reset);
  onLibraryChange(() => {
    tab?.markStale();
    if (assetLibraryType() === 'skill') void show();
  });
  window.addEventListener('beforeunload', event => {
    if (!isDiscarding() && (tab?.session.busy || tab?.view.isDirty())) event.preventDefault();
  });
  addRestartCheck(({ discardUnsaved }) => {
    if (tab?.session.busy || (tab?.view.isDirty() && !discardUnsaved))
      throw new Failure('个人 Skill 库仍有操作或未保存内容，请完成操作，或选择放弃未保存内容并更新。');
    return true;
  });
}
