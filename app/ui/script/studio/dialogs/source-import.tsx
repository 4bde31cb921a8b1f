// "追加网文原文": the user checks a text from another page or from an older draft, and appends it as a new episode.
import type { VNode } from 'preact';
import { Failure, messageOf } from '../../../../rules/failure.ts';
import { storedKeys } from '../../../../rules/stored-keys.ts';
import { cut, isText, lineFeeds } from '../../../../rules/text.ts';
import { Button } from '../../../kit/design/button.tsx';
import { DialogClose, type OpenDialog, openDialog } from '../../../kit/design/dialog.tsx';
import { Field } from '../../../kit/design/field.tsx';
import { stored } from '../../../kit/stored.ts';
import { importStudioSource } from '../../core/episodes.ts';
import type { StudioSession } from '../session.ts';
import './dialogs.css';

const MAX_TRANSFER = 1_000_000;
const MAX_TITLE = 80;
const WAITS_FOR_STYLE = '文字已收到，选好画风后点“导入网文/剧本”即可打开。';

interface Entry {
  title: string;
  text: string;
  note: string;
  failed?: boolean;
}

/** The id of the text that another page has sent with this page's address. */
const sentText = () => new URL(location.href).searchParams.get('extract');

function readTransfer(json: string, owner: string, projectId: string): Pick<Entry, 'title' | 'text'> {
  let record: Record<string, unknown> = {};
  try {
    record = { ...JSON.parse(json) };
  } catch {
    // The checks below refuse the empty record.
  }
  const { text, name } = record;
  if (record.owner !== owner || record.projectId !== projectId || !isText(text, MAX_TRANSFER))
    throw new Failure('剧本来源或所属项目无效');
  return { title: cut(String(name || '导入剧本'), MAX_TITLE), text: lineFeeds(text) };
}

/** The next text opens in the same place, so a double click or a held Escape key would also answer that one, unread. */
function answerOnce(dialog: HTMLElement): void {
  const ignore = (event: Event, isRepeated: boolean) => {
    if (!isRepeated) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  dialog.addEventListener('click', event => ignore(event, event.detail > 1), { capture: true });
  dialog.addEventListener('keydown', event => ignore(event, event.key === 'Escape' && event.repeat), { capture: true });
}

export function createSourceImport(session: StudioSession) {
  const { host } = session;
  let dialog: OpenDialog | undefined;
  let entry: Entry = { title: '', text: '', note: '' };
  /** The ids of the sent texts that haven't been opened yet, and of those that have. The address names only the latest text. */
  const waiting = new Set<string>();
  const opened = new Set<string>();
  const recordOf = (id: string) => stored(storedKeys.projectExtract(host.owner(), host.projectId, id));

  const close = () => dialog?.close();
  function append(): void {
    if (session.locked()) return;
    try {
      host.guard();
      const episodes = importStudioSource(entry.text, entry.title.trim());
      session.change(draft => {
        draft.selected = draft.episodes.length;
        draft.episodes.push(...episodes);
        draft.mode = 'script';
        delete draft.scriptBatch;
        dialog?.finish();
        session.message('已追加网文，请划分并确认每集原文范围。');
      });
    } catch (error) {
      Object.assign(entry, { note: messageOf(error), failed: true });
      dialog?.update(body());
    }
  }

  function body(): VNode {
    const typed = (key: 'title' | 'text') => (event: { currentTarget: { value: string } }) => {
      entry[key] = event.currentTarget.value;
    };
    return (
      <>
        <header>
          <h2>追加网文原文</h2>
          <p class="hint">追加后确认原文范围，再按改编提示词生成剧本。</p>
          <DialogClose id="studioImportClose" onPress={close} />
        </header>
        <div class="content">
          <Field label="集名">
            <input
              id="studioImportTitle"
              class="input"
              maxLength={MAX_TITLE}
              placeholder="例如：第1集 · 重逢"
              value={entry.title}
              onInput={typed('title')}
            />
          </Field>
          <Field label="网文原文">
            <textarea
              id="studioImportText"
              class="input"
              rows={14}
              placeholder="粘贴网文，追加后划分并确认每集原文范围。"
              value={entry.text}
              onInput={typed('text')}
            />
          </Field>
        </div>
        <footer>
          <p id="studioImportNote" class={entry.failed ? 'hint is-error' : 'hint'} role="status">
            {entry.note}
          </p>
          <Button id="studioImportCancel" onClick={close}>
            取消
          </Button>
          <Button id="studioImportSave" kind="primary" onClick={append}>
            追加到当前项目
          </Button>
        </footer>
      </>
    );
  }

  function open(filled: Entry): void {
    entry = filled;
    const given = filled.text;
    dialog = openDialog({
      ...{ id: 'studioImportDialog', class: 'wide studio-dialog', label: '追加网文原文', body: body() },
      // The given text is still where it came from.
      unsaved: () => entry.text !== given,
      // Another text may have been sent while this one was open.
      onClose: () => queueMicrotask(() => session.attempt(receiveTransfer)),
    });
    answerOnce(dialog.element);
    dialog.element.querySelector('input')?.focus();
  }

  function clearAddress(): void {
    const address = new URL(location.href);
    address.searchParams.delete('extract');
    history.replaceState(history.state, '', address.pathname + address.search);
  }

  function noteSentText(): void {
    const id = sentText();
    if (id === null) return;
    // A step back in the history can name a text that was opened already. But the same reply can also be sent again.
    if (opened.has(id) && !recordOf(id).get()) clearAddress();
    else waiting.add(id);
  }
  // Another text can be sent while the page is still loading.
  noteSentText();

  function receiveTransfer(): void {
    noteSentText();
    const [id] = waiting;
    if (id === undefined || session.closed || !session.draft() || session.locked()) return;
    if (session.view.stylePending) {
      session.message(WAITS_FOR_STYLE);
      return;
    }
    if (dialog?.open) {
      Object.assign(entry, { note: '这是上一段文字；处理后会打开刚送来的一段。', failed: false });
      dialog.update(body());
      return;
    }
    host.guard();
    host.retract(WAITS_FOR_STYLE);
    session.render();
    waiting.delete(id);
    const record = recordOf(id);
    open({ ...readTransfer(record.get(), host.owner(), host.projectId), note: '确认后追加为网文原文，已有分集保留。' });
    opened.add(id);
    if (id === sentText()) clearAddress();
    // Free the space: the store is small, and other pages also keep drafts in it.
    record.remove();
  }

  return {
    close: () => dialog?.finish(),
    unsaved: () => dialog?.open === true && entry.text.trim() !== '',
    receiveTransfer,

    /** Returns true if the draft still has the single source text of an older version, and no episode has exactly that text. */
    preservedSource(): boolean {
      const draft = session.draft();
      return draft !== undefined && /\S/.test(draft.source) && !draft.episodes.some(episode => episode.script === draft.source);
    },

    openPreservedSource(): void {
      if (session.locked() || dialog?.open) return;
      const note = '这份旧导入原文与当前分集不同，已保留。确认后可作为新集追加。';
      open({ title: '旧导入原文', text: session.openDraft().source, note });
    },
  };
}
