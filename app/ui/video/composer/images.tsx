// The composer's reference pictures.
import { render, type VNode } from 'preact';
import { Icon } from '../../kit/design/icon.tsx';
import { editor, element, imageList } from '../elements.ts';
import type { ReferenceImageItem } from '../tasks/record.ts';
import { keepsCaret } from './caret.ts';
import { dragged, OWN_DRAG } from './drag.ts';
import { changeComposerReferences, insertReference } from './editor.ts';
import { preview } from './image-preview.tsx';
import { reuploadImage } from './image-uploads.ts';
import { hideMention } from './mention.tsx';
import { composer } from './state.ts';
import { removeTags, showThumbnail } from './tags.ts';

const BADGES = { uploading: '上传中', ok: '上传成功', failed: '上传失败' } as const;
/**
 * The shared prefix lets handleImageUploadDrop notice that a picture has been dropped back on its
 * row, so that it isn't treated as a new file.
 */
const IMAGE_IN_DRAG = `${OWN_DRAG}image-id`;

/** The state of a picture's upload in a few words. */
const badgeOf = ({ status = 'ok', libraryReference }: ReferenceImageItem): string =>
  status === 'ok' && libraryReference ? '已关联' : BADGES[status];

export interface PictureProps {
  image: ReferenceImageItem;
  insert(image: ReferenceImageItem): void;
  retry(id: string): unknown;
  remove(id: string): void;
  /** Only the composer's editor takes pictures that are dragged. */
  draggable?: boolean;
}

/** An upload changes the picture's id. Its key stays the same, so that the picture isn't drawn as a new one. */
const keys = new WeakMap<ReferenceImageItem, string>();
export function pictureKey(image: ReferenceImageItem): string {
  // The first call fixes the key to the id of that moment. If an upload then changes the id from a
  // to b in the same object, the key stays a. The map is weak, so removed pictures don't pile up
  // in it.
  const key = keys.get(image) ?? image.id;
  keys.set(image, key);
  return key;
}

/** A reference picture with its state and its buttons, in the composer or in another list of references. */
export function Picture({ image, insert, retry, remove, draggable = false }: PictureProps): VNode {
  // A picture without a status counts as uploaded, as it does in badgeOf.
  const { id, name, status = 'ok', error } = image;
  const ok = status === 'ok';
  const badge = badgeOf(image);
  const startDrag = (event: DragEvent) => {
    // Cancels the drag, because a picture can be referred to only once its upload has succeeded.
    if (!ok) return event.preventDefault();
    // Browsers hide the data of a drag until the drop, so code that runs while the pointer moves
    // needs this shared record. The other two fields are cleared in case an earlier drag of a
    // reference left them set.
    Object.assign(dragged, { imageId: id, refName: null, refEl: null });
    if (!event.dataTransfer) return;
    event.dataTransfer.effectAllowed = 'copy';
    // For targets that don't know the picture's own type, such as a plain text field. A picture
    // called cat arrives there as [cat].
    event.dataTransfer.setData('text/plain', `[${name}]`);
    event.dataTransfer.setData(IMAGE_IN_DRAG, id);
  };
  return (
    <figure
      class={`reference ${status}`}
      draggable={ok && draggable}
      onDragStart={startDrag}
      onDragEnd={() => {
        // The event also comes after a drag that was given up, so no old id is left for the next
        // drop.
        dragged.imageId = null;
      }}
    >
      <div class="picture" title={error || badge}>
        <button type="button" class="look" aria-label={`查看 ${name}`} onClick={() => preview(image)}>
          <img alt={name} draggable={false} ref={shown => showThumbnail(shown, image)} />
        </button>
        {ok ? (
          <span class="only-read">{badge}</span>
        ) : (
          <span class="state">
            {status === 'uploading' ? <span class="turning" /> : <Icon name="triangle-alert" />}
            {status === 'uploading' ? (
              <span>{badge}</span>
            ) : (
              <button type="button" class="on-picture" title={error || badge} onClick={() => void retry(id)}>
                重试
              </button>
            )}
          </span>
        )}
        <span class="acts">
          <button
            type="button"
            class="on-picture"
            disabled={!ok}
            aria-label={`引用 ${name}`}
            onMouseDown={keepsCaret}
            onClick={() => insert(image)}
          >
            引用
          </button>
          <button type="button" class="on-picture" title="删除" aria-label={`删除 ${name}`} onClick={() => remove(id)}>
            <Icon name="x" />
          </button>
        </span>
      </div>
      <figcaption title={status === 'failed' ? `${name}：${error || badge}` : name}>
        <span class="one-line">{name}</span>
        {status === 'failed' && <span class="reason">{error || badge}</span>}
      </figcaption>
    </figure>
  );
}

export function renderImages(): void {
  const count = element('imageCount');
  if (count) count.textContent = `${composer.images.length} 张`;
  const list = imageList();
  // The count and the list are each optional, so the composer's state can change while they aren't
  // on the page.
  if (list) {
    list.classList.toggle('empty', !composer.images.length);
    const pictures = composer.images.map(image => (
      <Picture
        key={pictureKey(image)}
        image={image}
        insert={insertReference}
        retry={reuploadImage}
        remove={removeImage}
        draggable
      />
    ));
    // The placeholder goes through the same render call as the pictures, so Preact swaps one for
    // the other and leaves nothing behind.
    render(pictures.length ? pictures : <span class="none">暂无图片</span>, list);
  }
}

export function removeImage(id: string): void {
  // An unknown id is ignored. An upload that is still running isn't stopped: it no longer finds
  // the picture in the list and writes its result to the detached object.
  const image = composer.images.find(item => item.id === id);
  if (!image) return;
  changeComposerReferences(() => {
    composer.images.splice(composer.images.indexOf(image), 1);
    // Matches by name, which is unique in the list, because an upload may have changed the id
    // since the reference was inserted.
    removeTags(editor(), tag => tag.type === 'image' && tag.name === image.name);
    // Called when the list and the prompt agree again, so that listeners don't see references to a
    // missing picture.
    composer.changed();
  });
  hideMention();
}
