// The dialog in which the user selects old content and the project for it.
import './legacy-import.css';
import type { VNode } from 'preact';
import { isPictureKind } from '../../../rules/asset-kinds.ts';
import { Button } from '../../kit/design/button.tsx';
import { Checkbox } from '../../kit/design/checkbox.tsx';
import { DialogClose } from '../../kit/design/dialog.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Select } from '../../kit/design/select.tsx';
import { hasFailed } from '../versions/groups.ts';
import { type LegacyItem, type OldContent, targetProjects } from './old-content.ts';

/**
 * Kinds that are missing here, including an absent kind, are called pictures by detailOf().
 */
const KIND_WORDS: Record<string, string> = { audio: '音频', video: '视频', prompt: '文本' };
/**
 * Other kinds, such as prompt, get the sign 文 in previewOf().
 */
const KIND_SIGNS: Record<string, string> = { audio: '♫', video: '▶' };

/**
 * A picture needs its data to be shown as an image. Without dataUrl it gets a sign like the other
 * kinds.
 */
function previewOf({ type, source }: LegacyItem): VNode | string {
  if (type === 'task') return '▶';
  const { kind = '', dataUrl } = source;
  return isPictureKind(kind) && dataUrl ? <img src={dataUrl} alt="" loading="lazy" /> : (KIND_SIGNS[kind] ?? '文');
}

/**
 * For a task, success is checked first, then failure. What is left counts as still waiting,
 * whatever the exact status is.
 */
function detailOf({ type, source }: LegacyItem): string {
  if (type === 'asset') return `${KIND_WORDS[source.kind ?? ''] ?? '图片'} · 本地素材`;
  return `旧视频任务 · ${source.status === 'succeed' ? '已生成' : hasFailed(source) ? '生成失败' : '等待完成'}`;
}

/**
 * The view keeps no state. Its handlers change `content` and call content.draw(), which renders
 * the open dialog again with the new values. A change without that call would not show.
 */
export function LegacyImportView({ content, close }: { content: OldContent; close(): void }): VNode {
  const { items, selected, busy, loading, error, message } = content;
  // Compared with the length of the list for the box that selects everything: with five items, 0
  // selected gives unchecked, 2 gives mixed and 5 gives checked. This works because collect()
  // removes unlisted keys from the selection.
  const { size } = selected;
  // A read may replace the items, so it locks the selection too. The project can still be chosen
  // during a read, as its field is locked by `busy` alone.
  const locked = busy || loading;
  // Serves both a single box and the box for all items, and draws once after the whole loop.
  const select = (chosen: readonly LegacyItem[], checked: boolean) => {
    for (const { key } of chosen) {
      if (checked) selected.add(key);
      else selected.delete(key);
    }
    content.draw();
  };
  // Taken anew at each draw, so a project created or removed in the meantime appears here
  // correctly.
  const projects = targetProjects().map(({ id, name }) => ({ value: id, label: name }));
  // The text for an empty list. Loading is checked first, and a failed read must not claim that
  // there is nothing to sort.
  const nothing = loading ? '正在读取旧内容…' : error ? '读取未完成，可点击刷新重试。' : '没有待归类的旧内容';
  return (
    <>
      <header>
        <h2>把旧内容放进项目</h2>
        <p class="hint">选择项目和内容后再归类。素材会复制到项目中，原文件保留；旧视频归入项目后自动保存。</p>
      </header>
      <DialogClose onPress={close} />
      <Field label="放入哪个项目">
        <Select
          label="目标项目"
          options={[{ value: '', label: '请选择项目' }, ...projects]}
          value={content.target}
          disabled={busy}
          onChange={target => {
            // Stored in the content, not in the view, because canAssign and assign() read it
            // there.
            content.target = target;
            content.draw();
          }}
        />
      </Field>
      <div class="row">
        <Checkbox
          checked={size > 0 && (size === items.length || 'mixed')}
          disabled={locked || !items.length}
          onChange={checked => select(items, checked)}
        >
          全选
        </Checkbox>
        <Button kind="quiet" size="s" class="end" disabled={locked} onClick={() => void content.refresh()}>
          刷新列表
        </Button>
      </div>
      <div class="legacy-items">
        {items.map(item => (
          <Checkbox
            key={item.key}
            label={`选择 ${item.name}`}
            checked={selected.has(item.key)}
            disabled={locked}
            onChange={checked => select([item], checked)}
          >
            <span class="picture">{previewOf(item)}</span>
            <b class="one-line" title={item.name}>
              {item.name}
            </b>
            <span class="hint">{detailOf(item)}</span>
          </Checkbox>
        ))}
        {!items.length && <p class="muted">{nothing}</p>}
      </div>
      <p class="legacy-status" role="status" data-error={Boolean(error)}>
        {error || message || (projects.length ? '' : '请先关闭窗口并创建一个项目，再归类旧内容。')}
      </p>
      <footer class="row">
        <span class="muted number">{size ? `已选 ${size} 项` : '未选择内容'}</span>
        <Button kind="primary" class="end" disabled={!content.canAssign} onClick={() => void content.assign()}>
          {busy ? '正在归类…' : `归类到项目${size ? `（${size}）` : ''}`}
        </Button>
      </footer>
    </>
  );
}
