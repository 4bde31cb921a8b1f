// The attachments in the composer and under a question, and the button that adds files.
import type { VNode } from 'preact';
import { useRef } from 'preact/hooks';
import { Button, IconButton } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import type { Attachment } from '../assistant/conversation.ts';
import type { ChatFiles } from './chat-files.ts';
import { chipFacts, fileLabel } from './labels.ts';
import { CHAT_FILE_ACCEPT } from './read.ts';
import type { StoredChatFile } from './store.ts';

/**
 * Takes an id because that is what a stored file and a sent attachment have in common.
 */
type OnPreview = (id: string) => void;

/**
 * Shows the file's first frame or, failing that, an icon. The play sign is added only on top of a
 * picture, so a video without a usable frame gets the plain file icon.
 */
export function Thumbnail({ file }: { file: StoredChatFile }): VNode {
  const frame = file.frames?.[0]?.dataUrl ?? '';
  // Only data URLs of these three image types are used as a source. An empty string or another
  // type, such as GIF, falls back to the icon.
  const hasPicture = /^data:image\/(?:jpeg|png|webp);/.test(frame);
  return (
    <span class="picture">
      {hasPicture ? <img src={frame} alt="" /> : <Icon name={file.kind === 'audio' ? 'music' : 'file-text'} />}
      {hasPicture && file.kind === 'video' && <Icon name="play" />}
    </span>
  );
}

/**
 * The list stays in the page when nothing is selected and is only hidden. `locked` blocks removal
 * but not the preview.
 */
export function Chips({ files, locked, onPreview }: { files: ChatFiles; locked: boolean; onPreview: OnPreview }): VNode {
  // `selected` is a getter that searches the list at each access, so it is read once per drawing.
  const { selected } = files;
  return (
    <ul class="chips" aria-label="本次消息附件" hidden={!selected.length}>
      {selected.map(file => (
        <li key={file.id} class="chip">
          <button type="button" title={`${file.name}\n${file.reading}`} onClick={() => onPreview(file.id)}>
            <Thumbnail file={file} />
            <b class="one-line">{fileLabel(file)}</b>
            <span class="hint one-line">{chipFacts(file)}</span>
          </button>
          <IconButton
            icon="x"
            size="s"
            label={`从本次消息移除 ${file.name}`}
            title="从本次消息移除，仍保存在资料中"
            disabled={locked}
            onClick={() => files.host.attempt(() => files.deselect(file.id))}
          />
        </li>
      ))}
    </ul>
  );
}

/**
 * The visible button opens a hidden file input, since the browser's own control cannot be styled
 * like the other buttons.
 */
export function AddFiles({ files, locked }: { files: ChatFiles; locked: boolean }): VNode {
  const picker = useRef<HTMLInputElement>(null);
  const take = (input: HTMLInputElement) => {
    // The files must be copied before the input is cleared, because clearing empties its list.
    // Without the clearing, choosing the same file again would fire no change event.
    const chosen = [...(input.files ?? [])];
    input.value = '';
    // The result is not awaited, as `import` reports failures through the host's status. An empty
    // choice is stopped here; `import` would report it as a success.
    if (chosen.length) void files.import(chosen);
  };
  return (
    <>
      <IconButton
        icon="plus"
        label="添加文件"
        title="添加文件 · 可拖入或粘贴"
        disabled={locked || files.importing}
        onClick={() => picker.current?.click()}
      />
      <input
        ref={picker}
        type="file"
        hidden
        multiple
        accept={CHAT_FILE_ACCEPT}
        onChange={event => take(event.currentTarget)}
        onCancel={() => files.host.status('已取消选择文件')}
      />
    </>
  );
}

/**
 * Draws from the attachments saved with the turn, not from the stored files. The names therefore
 * remain visible after a file has been removed.
 */
export function SentFiles({ attachments, onPreview }: { attachments: Attachment[]; onPreview: OnPreview }): VNode {
  return (
    <div class="files">
      {attachments.map(file => (
        <Button key={file.id} size="s" title={file.name} aria-label={`预览 ${file.name}`} onClick={() => onPreview(file.id)}>
          <span class="one-line">{`▧ ${fileLabel(file)}`}</span>
        </Button>
      ))}
    </div>
  );
}
