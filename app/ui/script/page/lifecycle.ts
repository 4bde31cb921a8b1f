// Starts the page, and stops its work when another window changes the draft, the session ends or the page closes. Also prepares
// the page for a restart of the program.
import { recordKeys } from '../../../rules/databases.ts';
import { onPageEvent } from '../../../rules/events.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { isDiscarding, onRestart } from '../../kit/page/restart.ts';
import { enterProject, readAccount } from '../../kit/projects/project-page.ts';
import { RequestFailure, withUserMessage } from '../../kit/request.ts';
import { stored } from '../../kit/stored.ts';
import { validateSharedAssets } from '../core/catalog.ts';
import { importEpisodes } from '../core/episodes.ts';
import { NovelDocument } from '../draft/document.ts';
import { bindDraft, emptyDraft, hasPending } from '../draft/draft.ts';
import type { StudioContext, StudioController } from '../studio/contract.ts';
import type { Models } from './models.ts';
import type { ScriptPage } from './page.ts';
import type { ProjectText } from './project-text.ts';

interface Parts {
  page: ScriptPage;
  studio: StudioController;
  models: Models;
  projectText: ProjectText;
}

/**
 * Fills in the account and project name. The later steps build their storage keys from `owner` and
 * `projectId`, so this must finish first.
 */
async function enter(page: ScriptPage): Promise<void> {
  // A failed request normally counts as being signed out: the owner becomes an empty string, and
  // the user is told to log in. A network failure, or an error of another kind, is thrown on, so
  // that its own message is shown.
  const owner = await readAccount().catch(error => {
    if (error instanceof RequestFailure && error.code !== 'desktop_network_error') return '';
    throw error;
  });
  if (!owner || page.dead) throw new Failure('请先返回首页登录');
  if (!page.projectId) throw new Failure('请先从创作项目首页打开网文转剧本');
  page.owner = owner;
  page.projectName = (await enterProject(owner, page.projectId)).name;
}

async function openDraft({ page, studio }: Parts): Promise<void> {
  const doc = await NovelDocument.open(recordKeys.novelDraft(page.owner, page.projectId));
  doc.onConflict = () => {
    page.conflict = true;
    studio.stop();
    page.status('另一窗口已修改此草稿，当前编辑暂停，请刷新后继续。', true);
  };
  // A stored text equal to `doc.raw` is what this document already holds, so it is no conflict.
  stored(doc.key).onChange(text => text !== doc.raw && doc.onConflict());
  // The video page removes this record when another document replaces the storyboard.
  stored(storedKeys.studioBatchReceived(page.owner, page.projectId)).onChange(page.render);

  const draft = { ...emptyDraft(), ...structuredClone(doc.value) };
  validateSharedAssets(draft);
  // An empty stored value belongs to a new project and has nothing to migrate. For an older draft,
  // the copy must be taken before `bindDraft`, so that the archived value shares no objects with
  // the draft in use.
  const migrates = Object.keys(doc.value).length > 0 && !draft.assetCatalogVersion;
  const before = migrates ? structuredClone(draft) : undefined;
  bindDraft(draft);
  // Goes to the document directly: `page.save` would throw, because the page has no document or
  // draft yet.
  if (before) await doc.save(draft, { archiveCurrent: true, archiveValue: before });
  page.doc = doc;
  page.draft = draft;
  // The wait above may have let the session end or another window write. `guard` needs both fields
  // set, or it would throw here for a good draft too.
  page.guard();

  // A draft that has a source text but no episodes gets its episodes from that text, and is saved
  // at once.
  if (draft.episodes.length || !draft.source.trim()) return;
  draft.episodes = importEpisodes(draft.source, draft.name || '第 1 集');
  draft.selected = 0;
  await page.save();
}

const ASK_FOR_STYLE = '请先设置画风，再导入网文开始改编。';
const REQUESTS_KEPT = '已保留未完成请求，可继续查询原结果。';

/** Removes the greeting when it is out of date: the style step is over, or all requests are finished. */
export function dropOldGreeting({ page, studio }: Pick<Parts, 'page' | 'studio'>, styleJustChosen: boolean): void {
  const isOld = (text: string) =>
    (text === ASK_FOR_STYLE && (styleJustChosen || studio.step() !== 'style')) ||
    (text === REQUESTS_KEPT && page.draft && !hasPending(page.draft));
  // Clear only a status line that still shows the greeting.
  if (isOld(studio.activity().text)) studio.showStatus('', false);
  // The last `false` keeps this from clearing the studio's status, which was judged separately
  // above and may be newer.
  if (isOld(page.statusLine.text)) page.status('', false, false);
}

function greeting({ page, studio }: Parts): string {
  if (page.draft && hasPending(page.draft)) return REQUESTS_KEPT;
  return studio.step() === 'style' && !page.draft?.episodes.length ? ASK_FOR_STYLE : '已恢复当前项目的制作内容。';
}

export async function startPage(parts: Parts): Promise<void> {
  const { page, studio, models, projectText } = parts;
  try {
    await enter(page);
    await openDraft(parts);
    page.load = { state: 'ready' };
    projectText.follow();
    studio.beforeRender();
    page.status(greeting(parts));
    // Not awaited, so old requests resume while the models load. A failure that comes after the
    // page has ended is dropped.
    studio.resumePending().catch(error => page.dead || page.report(error));
    // `load` reports its own failures, so a missing model list doesn't turn the whole page into
    // the error panel below.
    await models.load();
    studio.receiveTransfer();
  } catch (error) {
    page.load = { state: 'error', message: messageOf(withUserMessage(error), '项目读取失败') };
    page.report(error);
  }
}

export function followWindow({ page, studio, models }: Parts & { studio: Pick<StudioContext, 'plugins'> }): void {
  // Typed text is handed over for saving before `dead` is set; from then on, `guard` refuses
  // further changes.
  const end = () => {
    page.saveTyping();
    page.dead = true;
    models.end();
    studio.close();
  };
  onPageEvent(window, 'workspace:session-end', () => {
    end();
    page.status('登录已结束，请返回首页重新登录', true, false);
  });
  window.addEventListener('pagehide', end);
  window.addEventListener('blur', page.saveTyping);
  window.addEventListener('beforeunload', event => {
    page.saveTyping();
    const losesText = studio.plugins.manual.edited() && !isDiscarding();
    // Cancelling the event makes the browser ask before it leaves. The call above may have just
    // started a save, which `page.saving()` then reports.
    if (page.busy || studio.running() || page.saving() || losesText) event.preventDefault();
  });

  // Throws to refuse the restart, and returns true when the page is ready for it.
  onRestart(async ({ discardUnsaved }) => {
    if (page.busy || models.loading() || studio.running())
      throw new Failure('网文转剧本仍在处理，请完成或停止当前操作后再更新。');
    await studio.prepareRestart({ discardUnsaved });
    if (!discardUnsaved && studio.unsaved()) throw new Failure('网文转剧本有尚未保存的内容，请保存或取消后再更新。');
    if (!page.doc) return true;
    // When the user gives up unsaved work, a failed save must not hold up the restart. Otherwise
    // the failure is passed on.
    if (discardUnsaved) await page.flush().catch(() => {});
    else await page.save().then(page.flush);
    return true;
  });
}
