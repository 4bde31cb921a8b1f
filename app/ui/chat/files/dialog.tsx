// The dialog for a conversation's files. It shows the list, or a preview of one file.
import type { VNode } from 'preact';
import { useEffect, useMemo } from 'preact/hooks';
import { Failure } from '../../../rules/failure.ts';
import { cut } from '../../../rules/text.ts';
import { saveProjectMedia } from '../../kit/assets/project-exchange.tsx';
import { Button } from '../../kit/design/button.tsx';
import { DialogClose, type OpenDialog, openDialog } from '../../kit/design/dialog.tsx';
import { offerDownload } from '../../kit/media/save-file.ts';
import { failureText } from '../assistant/host.ts';
import type { ChatFiles } from './chat-files.ts';
import { Thumbnail } from './chips.tsx';
import { sizeText } from './labels.ts';
import { CHAT_FILE_HELP } from './read.ts';
import type { StoredChatFile } from './store.ts';

/**
 * The notice in `Content` states this number in words, so the two must change together.
 */
const PREVIEW_LENGTH = 150_000;
const LIMITS = '。文档 5 MB、PDF/图片 20 MB、音频 30 MB、视频 200 MB；视频抽样画面，音轨可另行转录。';

function Original({ file }: { file: StoredChatFile }): VNode {
  // The address is kept as long as the blob is the same. A new one at each drawing would change
  // `src` and make a player load again from the start.
  const address = useMemo(() => URL.createObjectURL(file.blob), [file.blob]);
  // Releases the address when it is replaced or the preview closes; until then the browser keeps
  // the blob reachable.
  useEffect(() => () => URL.revokeObjectURL(address), [address]);
  if (file.kind === 'image') return <img src={address} alt={file.name} />;
  // Documents do not get here, because `Content` shows the original only for other kinds.
  const Player = file.kind === 'video' ? 'video' : 'audio';
  return <Player src={address} controls preload="metadata" />;
}

/**
 * A document is shown by its text and frames. Other kinds show the original, followed by the text
 * if there is one, such as a transcript.
 */
function Content({ file }: { file: StoredChatFile }): VNode {
  const { text = '', kind, frames = [] } = file;
  // A text of exactly 150,000 characters is complete and gets no notice; one more character adds
  // it.
  const more = text.length > PREVIEW_LENGTH ? '\n… 预览显示前 15 万字符，完整内容已保留，可下载原文件。' : '';
  return (
    <div class="file-content">
      {kind !== 'document' && <Original file={file} />}
      {text && <pre>{cut(text, PREVIEW_LENGTH).trimStart() + more}</pre>}
      {kind === 'document' && frames.map(frame => <img key={frame.label} src={frame.dataUrl} alt={frame.label} />)}
    </div>
  );
}

/**
 * One dialog serves both views. `present` chooses the view by setting `file`, and `body` draws it
 * from the current state, so a new message or list appears after an update without opening the
 * dialog again.
 */
export class FilesDialog {
  private dialog: OpenDialog | null = null;
  /** The file in the preview. Null while the list is shown. */
  private file: StoredChatFile | null = null;
  /**
   * Belongs to the view on the screen: `present` clears it, and `say` replaces it.
   */
  private message = { text: '', failed: false };

  constructor(private readonly files: ChatFiles) {}

  async show(): Promise<void> {
    this.files.host.guard();
    await this.files.refresh();
    this.present(null);
  }

  /**
   * Reads the record from the store, so it also works when the list has not been loaded or is out
   * of date.
   */
  async preview(id: string): Promise<void> {
    this.files.host.guard();
    const file = await this.files.store.get(id);
    if (!file) throw new Failure('这份文件已从本机资料中移除');
    this.present(file);
  }

  close(): void {
    // The field is not cleared here; the `onClose` handler given to the dialog does that.
    this.dialog?.close();
  }

  private present(file: StoredChatFile | null): void {
    // Work that finishes after the conversation has left the screen must not open a dialog over
    // another view.
    if (!this.files.host.shown) return;
    this.file = file;
    // Without this reset, the next call would update a closed dialog instead of opening a new one.
    const onClose = () => {
      this.dialog = null;
    };
    // Must come before `body`, which draws the message; otherwise an old status would appear in
    // the new view.
    this.message = { text: '', failed: false };
    const body = this.body();
    if (this.dialog) this.dialog.update(body);
    else this.dialog = openDialog({ id: 'chatFiles', label: '共享文件', class: 'chat-files', unsaved: false, body, onClose });
    // The button that the user has clicked is gone, and the focus with it.
    const { element } = this.dialog;
    // Focus that is still inside the dialog is left alone.
    if (!element.contains(document.activeElement)) element.querySelector('button')?.focus();
  }

  private body(): VNode {
    return this.file ? this.previewOf(this.file) : this.list();
  }

  /**
   * If the dialog has been closed meanwhile, a failure goes to the conversation's status line,
   * while progress and success messages are dropped.
   */
  private say(text: string, failed = false): void {
    this.message = { text, failed };
    if (this.dialog) this.dialog.update(this.body());
    else if (failed) this.files.host.status(text, true);
  }

  /**
   * Catches rejected promises only, so `work` should be an async function: an error thrown
   * directly would pass by.
   */
  private attempt(work: () => Promise<unknown>): void {
    work().catch(error => this.say(failureText(error), true));
  }

  /** Reads the stored record again first: the one on the screen may be out of date. */
  private withFile(id: string, work: (file: StoredChatFile) => unknown): void {
    // The async wrapper turns an error from `guard` or from a synchronous `work` into a rejection,
    // which `attempt` then shows.
    this.attempt(async () => {
      this.files.host.guard();
      const file = await this.files.store.get(id);
      if (!file) throw new Failure('文件已移除');
      await work(file);
    });
  }

  /**
   * An arrow function in a field, like the next two, because it is handed to `withFile` on its own
   * and would otherwise lose `this`. If the user keeps the file, the view stays as it is.
   */
  private readonly remove = async ({ id }: StoredChatFile) => {
    if (await this.files.remove(id)) await this.show();
  };

  private readonly transcribe = async (file: StoredChatFile) => {
    // Opens the preview by id, since the record at hand dates from before the transcription. This
    // also clears the progress message.
    if (await this.files.transcribe(file, () => this.say('正在转录声音…'))) await this.preview(file.id);
  };

  private readonly saveToProject = async ({ id, name, blob }: StoredChatFile) => {
    const { owner, linkedProjectId: projectId } = this.files.host;
    // The asset's id is derived from the file's id, so saving the same file again uses the same
    // id.
    await saveProjectMedia({ owner, projectId, blob, name, id: `chat-file-${id}` });
    this.say('已存入项目素材');
  };

  /**
   * `undefined` leaves the attribute out, so styles can test for its presence. The status role
   * lets screen readers announce a new message.
   */
  private statusLine(): VNode {
    return (
      <p class="hint status" role="status" data-failed={this.message.failed || undefined}>
        {this.message.text}
      </p>
    );
  }

  private list(): VNode {
    const { inTask } = this.files;
    // Sorts a copy, oldest first, and leaves the order of the shared list unchanged.
    const files = this.files.files.toSorted((a, b) => a.createdAt - b.createdAt);
    // This key differs from the preview's, so switching views builds a new sheet instead of
    // reusing elements of the old one.
    return (
      <div key="list" class="sheet">
        <header>
          <h2>{inTask ? '任务共享资料' : '对话资料'}</h2>
          <p class="hint">保存在本机 · 发送时按问题选取相关内容</p>
          <DialogClose label="关闭资料" onPress={() => this.close()} />
        </header>
        {!files.length && <p class="blank">点击输入框旁的 ＋，或拖入文件。</p>}
        <ul class="file-list">
          {files.map(file => (
            <li key={file.id} class="chip">
              <button type="button" title={file.name} onClick={() => this.attempt(() => this.preview(file.id))}>
                <Thumbnail file={file} />
                <b class="one-line">{file.name}</b>
                <span class="hint one-line">{`${sizeText(file.size)} · ${file.reading}`}</span>
              </button>
              <Button
                kind="quiet"
                size="s"
                class="removes"
                aria-label={`移除 ${file.name}`}
                onClick={() => this.withFile(file.id, this.remove)}
              >
                移除
              </Button>
            </li>
          ))}
        </ul>
        <p class="hint">{CHAT_FILE_HELP + LIMITS}</p>
        {this.statusLine()}
      </div>
    );
  }

  private previewOf(file: StoredChatFile): VNode {
    const { id, kind } = file;
    // Only kinds with sound can be transcribed, and the button disappears once a transcript
    // exists.
    const mayTranscribe = (kind === 'audio' || kind === 'video') && !file.transcribed;
    // Needs a linked project, and is offered for images and audio only.
    const maySave = this.files.host.linkedProjectId !== '' && (kind === 'image' || kind === 'audio');
    // The buttons pass the id through `withFile`, so each action works on the record as stored at
    // the moment of the click.
    return (
      <div key={id} class="sheet">
        <header>
          <h2>{file.name}</h2>
          <p class="hint">{file.reading}</p>
          <DialogClose label="关闭文件预览" onPress={() => this.close()} />
        </header>
        <div class="row">
          <Button icon="arrow-left" onClick={() => this.attempt(() => this.show())}>
            所有资料
          </Button>
          <Button class="end" onClick={() => this.withFile(id, ({ blob, name }) => offerDownload(blob, name))}>
            下载原文件
          </Button>
          {maySave && <Button onClick={() => this.withFile(id, this.saveToProject)}>存入项目素材</Button>}
          {mayTranscribe && (
            <Button kind="primary" busy={this.files.transcribing} onClick={() => this.withFile(id, this.transcribe)}>
              转录声音
            </Button>
          )}
        </div>
        {this.statusLine()}
        <Content file={file} />
      </div>
    );
  }
}
