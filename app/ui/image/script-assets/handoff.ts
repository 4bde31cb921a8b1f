// Takes over a script that another page has stored for extraction: saves it as a new draft, and then deletes the stored script.
import { Failure } from '../../../rules/failure.ts';
import { isObject, objectOf, stringOf } from '../../../rules/records.ts';
import { validateStudioAssets } from '../../../rules/script/studio-assets.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { isText } from '../../../rules/text.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import { stored } from '../../kit/stored.ts';
import { type ExtractedAsset, freshDraft, newWork, type ScriptAssetDraft } from './draft.ts';
import type { Workspace } from './workspace.ts';

const MAX_HANDED_PROMPT = 12_000;

/**
 * Text that isn't JSON and a failing read both end as null. handedScripts then takes it for an
 * empty list, and receive for a record without an owner, which it refuses.
 */
function storedValue(key: string): unknown {
  try {
    return JSON.parse(stored(key).get());
  } catch {
    return null;
  }
}

/** The scripts that were handed over to the current project. */
export function handedScripts(workspace: Workspace): { id: string; name: string }[] {
  const { owner, projectId } = workspace.composer.context();
  const list = workspace.scope ? storedValue(storedKeys.imageScripts(owner, projectId)) : null;
  return (Array.isArray(list) ? list : []).filter(isObject).map(({ id, name }) => ({ id: stringOf(id), name: stringOf(name) }));
}

/** Puts a script's id into the page's address. An empty id stands for the main draft. */
export function setScriptInAddress(id: string): void {
  // replaceState changes the address without loading the page or adding a history entry. Removing
  // `extract` keeps a later reload from asking for the same script again.
  const url = new URL(location.href);
  url.searchParams.delete('extract');
  if (id) url.searchParams.set('script', id);
  else url.searchParams.delete('script');
  url.hash = 'assets';
  history.replaceState(history.state, '', url);
}

/**
 * The prompt comes from the raw list and the rest from the validated one. The two are matched by
 * index, so validation has to keep the order and the number of entries.
 */
function handedAssets(list: unknown, text: string): ExtractedAsset[] {
  return validateStudioAssets(list, text).map((asset, index) => {
    const { prompt } = objectOf(Array.isArray(list) && list[index]);
    if (!isText(prompt, MAX_HANDED_PROMPT)) throw new Failure('传入的资产提示词无效');
    const { aliases = [], description = '' } = asset;
    const evidence = (asset.evidence ?? []).map(quote => {
      const offset = text.indexOf(quote);
      return { quote, offset, line: text.slice(0, offset).split('\n').length };
    });
    // With `promptEdited` set, assetPromptBody returns this prompt as it is and adds no default
    // text.
    const state = { prompt, promptEdited: true, selected: true, job: null, saved: null };
    return { ...asset, ...state, aliases, description, facts: [description], evidence };
  });
}

function handedDraft(text: string, fileName: string, studioAssets: unknown): ScriptAssetDraft {
  const draft = { ...freshDraft(), text, fileName };
  if (!studioAssets) return draft;
  const assets = handedAssets(studioAssets, text);
  // One batch of one counts as done, so currentRequest finds nothing to send. newWork copies the
  // draft's text, which makes isExtracted true until the text is edited.
  return { ...draft, assets, work: { ...newWork(draft), index: 1, total: 1, candidates: assets, done: true } };
}

/** Returns the function that looks for a script left by another page. `onTaken` is called to show the new draft. */
export function handoffReceiver(workspace: Workspace, onTaken: () => void): () => Promise<void> {
  let receiving = false;

  async function receive(id: string, isCurrent: () => boolean): Promise<void> {
    const { owner, projectId } = workspace.composer.context();
    const key = storedKeys.projectExtract(owner, projectId, id);
    const record = objectOf(storedValue(key));
    if (record.owner !== owner || record.projectId !== projectId) throw new Failure('提取文字不属于当前项目');
    const [text, name] = [stringOf(record.text), stringOf(record.name)];
    const agreed = await siteConfirm({
      variant: 'notice',
      title: '新增独立剧本资产草稿？',
      description: `${name} · ${text.length} 字`,
      note: '保留已有剧本、提示词和生图草稿。不会自动推理或生图。',
      confirmText: '新增剧本',
    });
    // The project may change while the dialog is open. Stopping here leaves the stored script and
    // the address alone, so a later call asks again.
    if (!agreed || !isCurrent()) return;

    const draft = JSON.stringify(handedDraft(text, name, record.studioAssets));
    const place = stored(storedKeys.imageScriptText(owner, projectId, id));
    const scripts = handedScripts(workspace);
    if (!scripts.some(script => script.id === id)) scripts.push({ id, name });
    // A draft that already exists under this id is kept, not overwritten. The text is written
    // before the list, so the list can't name a script whose text failed to save.
    const isKept =
      (place.get() || place.set(draft)) && stored(storedKeys.imageScripts(owner, projectId)).set(JSON.stringify(scripts));
    if (!isKept) throw new Failure('本机草稿空间不足，剧本尚未接入');
    setScriptInAddress(id);
    // The source is deleted only after both writes have succeeded. The address is already set, so
    // `onTaken` sees the new id.
    stored(key).remove();
    onTaken();
    workspace.say(
      record.studioAssets
        ? '剧本与已提取资产已接入，可编辑后选择用于生图。尚未生成图片。'
        : '已新增独立剧本草稿，点击推理提取资产开始。',
    );
  }

  return async () => {
    const id = new URLSearchParams(location.search).get('extract');
    if (!id || !workspace.scope || receiving) return;
    receiving = true;
    // `ticket.current` is passed as a function because receive must ask it after the dialog, not
    // before.
    await workspace.attempt(ticket => receive(id, ticket.current));
    receiving = false;
  };
}
