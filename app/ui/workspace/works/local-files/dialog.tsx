// "本地文件": the plain list of the account's files on this computer.
import type { VNode } from 'preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { onPageEvent } from '../../../../rules/events.ts';
import { Button, type ButtonProps } from '../../../kit/design/button.tsx';
import { Checkbox } from '../../../kit/design/checkbox.tsx';
import { openDialog } from '../../../kit/design/dialog.tsx';
import { Select } from '../../../kit/design/select.tsx';
import { desktop } from '../../../kit/desktop.ts';
import { unload } from '../../../kit/media/media.ts';
import { kindOf, TYPE_WORDS, type Work } from '../rows.ts';
import { type LocalFilter, LocalFiles } from './list.ts';

/**
 * "all" isn't a kind of file, so it has its own label here, while the others share theirs with the
 * rest of the works code.
 */
const FILTERS: { value: LocalFilter; label: string }[] = [
  { value: 'all', label: '全部素材' },
  ...(['video', 'image', 'audio', 'prompt'] as const).map(value => ({ value, label: TYPE_WORDS[value] })),
];

/**
 * A button whose press runs through files.attempt, which shows errors as the status, so the
 * promise can be dropped here. `disabled` and `onClick` come after the spread and therefore win
 * over what the caller passes.
 */
function Action({ files, press, disabled, ...button }: ButtonProps & { files: LocalFiles; press(): unknown }): VNode {
  return <Button size="s" {...button} disabled={files.busy || disabled} onClick={() => void files.attempt(press)} />;
}

function Preview({ asset }: { asset: Work }): VNode | null {
  const player = useRef<HTMLVideoElement>(null);
  const [isMissing, setMissing] = useState(false);
  useLayoutEffect(() => {
    // Remembered at mount, because the ref may already be empty when the cleanup runs. For an
    // image or a text it is null, and the cleanup does nothing.
    const element = player.current;
    // Runs when the Card takes the Preview away, which happens for all files while beingTrashed is
    // true. That is how the players let go of their files before a deletion.
    return () => void (element && unload(element));
  }, []);
  // The early returns stay below the hooks, because hooks must run in the same order at each
  // render.
  const kind = kindOf(asset);
  if (kind === 'prompt') return null;
  // If the file is missing, the browser would show a broken picture.
  if (kind === 'image' && isMissing) return null;
  if (kind === 'image') return <img src={asset.dataUrl} alt={asset.name} loading="lazy" onError={() => setMissing(true)} />;
  const media = { ref: player, src: asset.dataUrl, controls: true, preload: 'metadata' } as const;
  return kind === 'video' ? <video {...media} /> : <audio {...media} />;
}

function Card({ files, asset }: { files: LocalFiles; asset: Work }): VNode {
  // A missing size is shown as 0.00 MB. The division is by 1024², so 1572864 bytes appear as 1.50
  // MB.
  const { id, name, projectName, size = 0 } = asset;
  // For data-selected below, false becomes undefined, so that the attribute is left out instead of
  // being written as "false".
  const selected = files.selected.has(id);
  return (
    <article class="card local-file" data-selected={selected || undefined}>
      <Checkbox
        label={`选择 ${name}`}
        checked={selected}
        disabled={files.busy}
        onChange={checked => files.select([asset], checked)}
      >
        选择
      </Checkbox>
      {!files.beingTrashed && <Preview asset={asset} />}
      <div class="row">
        <b class="one-line" title={name}>
          {name}
        </b>
        <Action
          files={files}
          kind="quiet"
          class="removes"
          aria-label={`删除 ${name}`}
          disabled={!files.canDelete}
          press={() => files.remove([asset])}
        >
          删除
        </Action>
      </div>
      <p class="hint number one-line">
        {projectName || '未分类素材'} · {(size / 1024 ** 2).toFixed(2)} MB
      </p>
      {files.errors.has(id) && <p class="work-problem">{files.errors.get(id)}</p>}
    </article>
  );
}

/**
 * The order of the tests matters. Null means that no list has arrived, so nothing is claimed yet.
 * Without an owner, load() stores an empty list, which must lead to the sign-in text and not to
 * the one about having no files.
 */
function emptyText({ owner, assets }: LocalFiles): string {
  if (!assets) return '';
  if (!owner) return '登录后可查看当前账号的本地文件。';
  return assets.length ? '这里没有该类型的素材。' : '还没有本地素材。导入素材或生成完成后，文件会出现在这里。';
}

function View({ files, close }: { files: LocalFiles; close(): void }): VNode {
  // `shown` is computed at each access, so it is read once per render. The checkbox for all files
  // is off with nothing selected, "mixed" with 2 of 4 shown files selected, and on with all 4.
  const { shown, selected, filter, busy, canDelete, status } = files;
  // Counts all files, whatever the filter. With 3 videos among 10 files, the line reads 3 of 10.
  const total = files.assets?.length ?? 0;
  const removal = { files, kind: 'quiet', class: 'removes' } as const;
  return (
    <>
      <header class="row works-head">
        <div>
          <p class="eyebrow">保存在这台电脑</p>
          <h2>本地文件</h2>
          <p class="hint">新素材和生成结果自动保存到本地。删除本地文件会移入回收站，云端素材和任务记录保留。</p>
        </div>
        <Button autofocus disabled={busy} onClick={close}>
          关闭
        </Button>
      </header>
      <p class="notice local-files-place">
        <b>保存位置</b>
        <span class="one-line" title={files.folder}>
          {files.folder}
        </span>
      </p>
      <div class="row">
        <span class="number works-selected">
          {filter === 'all' ? `${total} 份素材` : `${shown.length} 份 / 共 ${total} 份素材`}
        </span>
        <Action files={files} press={() => desktop.files()?.open()}>
          打开文件夹
        </Action>
        <Action files={files} press={() => files.relocate()}>
          更换位置
        </Action>
        <Action files={files} press={() => files.load()}>
          刷新
        </Action>
      </div>
      <div class="row">
        <Select label="素材类型" options={FILTERS} value={filter} disabled={busy} onChange={value => files.show(value)} />
        <Checkbox
          checked={selected.size > 0 && (shown.every(({ id }) => selected.has(id)) || 'mixed')}
          disabled={busy || !shown.length}
          onChange={checked => files.select(shown, checked)}
        >
          全选
        </Checkbox>
        <span class="hint number works-selected">{selected.size ? `已选 ${selected.size} 份` : '勾选素材可批量删除'}</span>
        <Action
          {...removal}
          disabled={!canDelete || !selected.size}
          press={() => files.remove(shown.filter(({ id }) => selected.has(id)))}
        >
          删除所选
        </Action>
        <Action {...removal} disabled={!canDelete || !shown.length} press={() => files.remove(shown)}>
          {filter === 'all' ? '全部删除' : `删除全部${TYPE_WORDS[filter]}`}
        </Action>
      </div>
      <div class="works-list local-files-grid">
        {shown.map(asset => (
          <Card key={asset.id} files={files} asset={asset} />
        ))}
        {!shown.length && <p class="muted">{emptyText(files)}</p>}
      </div>
      <footer class="works-message" data-error={status.error}>
        <div class="row">
          <p role="status">{status.text}</p>
        </div>
      </footer>
    </>
  );
}

/**
 * The list of the open dialog, or null. It makes sure that a second request to open finds the same
 * dialog.
 */
let opened: LocalFiles | null = null;

/**
 * The callbacks name `dialog` before it exists. That works because view() only passes on a
 * function that reads it later, but `files` must not draw before openDialog has returned.
 */
function open(): LocalFiles {
  // A load can finish after the dialog has closed, and then there is nothing to update.
  const files = new LocalFiles(() => dialog.open && dialog.update(view()));
  const view = () => <View files={files} close={() => dialog.close()} />;
  // The list belongs to one account, so the dialog doesn't outlive the session.
  const stopListening = onPageEvent(window, 'workspace:session-end', () => dialog.close());
  const dialog = openDialog({
    id: 'localFiles',
    label: '本地文件',
    class: 'works local-files',
    dismiss: 'escape',
    unsaved: false,
    body: view(),
    // Tells the dialog that a deletion is being confirmed or is running.
    busy: () => files.busy,
    onClose() {
      // The next opening then starts with a new LocalFiles, without the old selection and errors.
      opened = null;
      // For a load that is still waiting: it checks its turn after each reply.
      files.loads.end();
      stopListening();
    },
  });
  return files;
}

/**
 * If the dialog is already open, this only reads the list again. It does nothing during a
 * deletion, because attempt() would wipe its progress message and remove() reloads the list
 * anyway.
 */
export async function openLocalFiles(): Promise<void> {
  const files = (opened ??= open());
  if (!files.busy) await files.attempt(() => files.load());
}
