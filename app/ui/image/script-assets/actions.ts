// The actions on a whole draft: read a script into it, send its selected assets to the composer, clear it, export it.
import { databases } from '../../../rules/databases.ts';
import { Failure } from '../../../rules/failure.ts';
import { MAX_PROMPT } from '../../../rules/script/asset-prompts.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { database } from '../../kit/database.ts';
import { offerDownload } from '../../kit/media/save-file.ts';
import { readScriptFile } from '../../kit/script-file.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import { stored } from '../../kit/stored.ts';
import { freshDraft, isExtracted, isPending } from './draft.ts';
import { imageAssetPrompt } from './prompts.ts';
import type { Ticket, Workspace } from './workspace.ts';

/**
 * Runs one action on the draft while editing is blocked, and does nothing if the workspace is busy
 * or blocked already. The flag is set before the first await, so a second click can't start
 * another action.
 */
async function withEditingBlocked(workspace: Workspace, action: (ticket: Ticket) => Promise<void>): Promise<void> {
  if (workspace.busy || workspace.editingBlocked) return;
  workspace.editingBlocked = true;
  workspace.redraw();
  await workspace.attempt(async ticket => {
    try {
      ticket.guard();
      await action(ticket);
    } finally {
      // Also runs when the user declines or the action fails; otherwise the draft would stay
      // locked.
      workspace.editingBlocked = false;
    }
  });
}

export const readScript = (workspace: Workspace, file: File): Promise<void> =>
  withEditingBlocked(workspace, async ({ guard }) => {
    const text = await readScriptFile(file, { maxCharacters: Infinity });
    // Reading the file and waiting for the dialog both take time, so the ticket is checked after
    // each of them, before the draft is touched.
    guard();
    // An empty draft, or one with the same text, is replaced without a question.
    const replaces = workspace.draft.text !== '' && workspace.draft.text !== text;
    if (replaces && !(await siteConfirm('替换当前剧本正文？已有提取结果先保留，重新推理完成后才替换。'))) return;
    guard();
    // Only the text and the file name change. The assets already extracted stay in the draft, as
    // the dialog promises.
    workspace.replace({ ...workspace.draft, text, fileName: file.name });
    workspace.say('剧本已读取，点击“推理提取资产”开始分析。');
  });

/** Asks the user, and then clears the draft. Returns true if it was cleared. */
export async function clearDraft(workspace: Workspace): Promise<boolean> {
  if (isPending(workspace.draft)) return false;
  // withEditingBlocked returns nothing and may skip the action, so the result is passed out
  // through this variable. It stays false if the user declines or the project has changed.
  let cleared = false;
  await withEditingBlocked(workspace, async ticket => {
    const agreed = await siteConfirm({
      variant: 'danger',
      title: '清空并开始下一份？',
      description: '清空当前提取草稿的剧本正文、资产清单、单项提示词、分类提示词和统一画面风格。',
      note: '其他剧本草稿、自由生图内容、已生成图片和已保存文件保留。需要备份时，可先在“草稿与旧资料”中导出当前清单。',
      confirmText: '清空并开始下一份',
    });
    if (!agreed) return;
    if (!ticket.current()) return workspace.say('项目已切换，请在当前项目重新操作', true);
    workspace.replace(freshDraft());
    workspace.stopAsked = false;
    workspace.show('all');
    workspace.say('已清空，可以上传或粘贴下一份剧本。');
    cleared = true;
  });
  return cleared;
}

/**
 * Sends the selected assets of all categories, including those the list's filter hides.
 */
export const sendSelected = (workspace: Workspace, onSent: () => void): Promise<void> =>
  workspace.attempt(async ({ guard }) => {
    guard();
    const { draft } = workspace;
    if (!isExtracted(draft)) throw new Failure('请先完成当前剧本提取');
    const entries = draft.assets
      .filter(({ selected }) => selected)
      .map(asset => ({ name: asset.name, kind: asset.kind, prompt: imageAssetPrompt(asset, draft.style, draft.imagePrompts) }));
    // The complete prompts are checked before anything is sent, so a single one that is too long
    // stops the whole batch and is named in the message.
    const tooLong = entries.find(({ prompt }) => prompt.length > MAX_PROMPT);
    if (tooLong) throw new Failure(`“${tooLong.name}”的完整提示词超过 ${MAX_PROMPT} 字，请缩短分类提示词、画风或单项内容`);
    // `onSent` is called only if the composer reports that it took the assets.
    if (await workspace.composer.useAssets(entries)) onSent();
  });

// ---- Exports. They also work after another page has changed the draft

const download = (value: unknown, name: string) =>
  offerDownload(new Blob([JSON.stringify(value, null, 2)], { type: 'application/json' }), name);

/**
 * In a conflict the last known stored content is exported as it is, under `raw`, instead of this
 * page's draft.
 */
export const exportDraft = ({ conflict, lastKnown, draft }: Workspace): void =>
  download(conflict ? { raw: lastKnown } : draft, '剧本资产清单.json');

const oldDrafts = database<{ drafts: { key: string } }>(databases.scriptDrafts);

export const exportOldDrafts = (workspace: Workspace): Promise<void> =>
  workspace.attempt(async ticket => {
    const { owner, projectId } = workspace.composer.context();
    // Dropping the closing bracket turns the pair into a prefix: for `u` and `p` it is `["u","p"`.
    // The key `["u","p",3]` starts with it, but `["u","p2",3]` doesn't, because the quotation mark
    // is part of the prefix.
    const keyStart = JSON.stringify([owner, projectId]).slice(0, -1);
    // Opening an IndexedDB database that doesn't exist creates it, so its existence is checked
    // first.
    const rows = (await oldDrafts.exists()) ? await oldDrafts.run(['drafts'], 'readonly', tx => tx.all('drafts')) : [];
    const found: object[] = rows.filter(({ key }) => String(key).startsWith(keyStart));
    const key = storedKeys.projectScriptAssets(owner, projectId);
    const value = stored(key).get();
    if (value) found.push({ key, value });
    if (!found.length) throw new Failure('当前项目没有本地旧资产草稿');
    // The old drafts belong to the project read at the start, so nothing is downloaded if the
    // ticket is no longer current.
    if (!ticket.current()) return;
    download(found, '旧资产草稿备份.json');
    workspace.say('已导出旧资产草稿，未迁移或覆盖当前内容。');
  });
