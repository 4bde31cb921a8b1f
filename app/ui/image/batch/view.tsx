/*
 * Draws the import of prompts from a TXT file: a panel for the file and its markers, and a list
 * with one row for each prompt. The components keep no state of their own. They read the batch
 * editor while drawing and hand each input back to it, so a change shows only once the page is
 * drawn again. The panel is useful before any import, while the rows make sense only for an active
 * batch, and the caller decides when to draw them.
 */
import type { VNode } from 'preact';
import { notice } from '../../../rules/notice.ts';
import { FileButton } from '../../kit/design/file-button.tsx';
import { Button } from '../../kit/design/button.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { MAX_IMAGE_PROMPT } from '../../kit/image-job.ts';
import { REFERENCE_TYPES } from '../../kit/media/reference-image.ts';
import { type ImageBatchEditor, type ImageBatchTask, MAX_MARKER } from './editor.ts';

/** Chooses the text file, and the markers that stand before and after each prompt in the file. */
export function BatchSource({ batch }: { batch: ImageBatchEditor }): VNode {
  const { active, locked, startMarker, endMarker } = batch;
  // Both marker inputs share these attributes, so they have the same length limit and are locked
  // together. Each input handler sends the pair: the marker just typed and the other one as it was
  // in this drawing.
  const marker = { class: 'input', maxLength: MAX_MARKER, disabled: locked };
  return (
    <details class="batch-source" open={active}>
      <summary>
        <Icon name="file-text" />
        <span>TXT 批量生成</span>
        <span class="muted one-line">导入文件与逐条参考图</span>
        <Icon name="chevron-down" />
      </summary>
      <div class="row">
        <FileButton
          fieldId="imagePromptFile"
          size="s"
          accept=".txt,text/plain"
          disabled={locked || !batch.scope}
          onFiles={file => void batch.importFile(file)}
        >
          选择 TXT 文件
        </FileButton>
        <span class="hint one-line" title={batch.fileName}>
          {batch.fileName || '未选择文件'}
        </span>
        {active && (
          <Button
            kind="quiet"
            size="s"
            class="end"
            title="移除 TXT 及未提交的批量草稿，不影响已提交任务"
            disabled={locked}
            onClick={() => void batch.clear()}
          >
            移除 TXT
          </Button>
        )}
      </div>
      <div class="two-fields">
        <Field label="开始标记">
          <input
            {...marker}
            id="imageStartMarker"
            placeholder="例如：提示词开始"
            value={startMarker}
            onInput={event => batch.updateMarkers(event.currentTarget.value, endMarker)}
          />
        </Field>
        <Field label="结束标记">
          <input
            {...marker}
            id="imageEndMarker"
            placeholder="例如：提示词结束"
            value={endMarker}
            onInput={event => batch.updateMarkers(startMarker, event.currentTarget.value)}
          />
        </Field>
      </div>
      <p class="hint">
        {batch.changed
          ? '提示词或参考图片改过后，标记不再重新拆分它们；如需重新拆分，请再次选择 TXT 文件。'
          : active
            ? '在下方每条提示词内分别添加、替换或移除参考图片；未选图的条目按文字生成。'
            : '导入后，每条提示词都有独立的参考图片选择框。未填写标记时按每行一条处理。'}
      </p>
    </details>
  );
}

/**
 * The first case that applies wins. Missing support for references hides everything else, and an
 * error hides the name: a row whose bound image has expired shows the error although
 * `slot.reference` is still set.
 */
function rowStatus({ referenceEnabled }: ImageBatchEditor, { slot }: ImageBatchTask): string {
  if (!referenceEnabled) return '当前接口不支持参考图，请管理员配置支持参考图的生图接口。';
  if (slot.busy) return '正在上传参考图…';
  if (slot.error) return notice.error(slot.error);
  return slot.reference ? `已绑定：${slot.reference.name}` : '未选择参考图 · 纯文字生成';
}

/**
 * `position` counts from 1 and is used only in the label, when the row has no asset name or an
 * empty one. `id` ties the label to its text field, so it must be unique in the page.
 */
function Row({ batch, row, position }: { batch: ImageBatchEditor; row: ImageBatchTask; position: number }): VNode {
  const { id, prompt, slot } = row;
  // The counter and `maxLength` both count UTF-16 units, so one emoji may count as 2. `maxLength`
  // restricts typing only; a longer text set by code is still shown in full. Removing a reference
  // depends on the lock alone, while choosing one depends on `takesReferences`.
  return (
    <li class="batch-row">
      <div class="row">
        <label class="label one-line" for={id}>
          {row.sourceAsset?.name || `任务 ${position}`}
        </label>
        <span class="label end number">
          {prompt.length}/{MAX_IMAGE_PROMPT}
        </span>
      </div>
      <textarea
        id={id}
        class="input"
        maxLength={MAX_IMAGE_PROMPT}
        disabled={batch.locked}
        value={prompt}
        onInput={event => batch.setPrompt(row, event.currentTarget.value)}
      />
      <div class="row">
        {slot.picture && (
          <span class="picture">
            <img src={slot.picture} alt="本条任务的参考图片" onError={() => void slot.checkPicture()} />
          </span>
        )}
        <span class={slot.error ? 'hint error' : 'hint'}>{rowStatus(batch, row)}</span>
        <FileButton
          kind="quiet"
          size="s"
          accept={REFERENCE_TYPES.join()}
          disabled={!batch.takesReferences}
          onFiles={file => void batch.pickReference(row, file)}
        >
          {slot.isEmpty ? '选择参考图' : '替换参考图'}
        </FileButton>
        {!slot.isEmpty && (
          <Button kind="quiet" size="s" disabled={batch.locked} onClick={() => batch.removeReference(row)}>
            移除
          </Button>
        )}
      </div>
    </li>
  );
}

export function BatchRows({ batch }: { batch: ImageBatchEditor }): VNode {
  const { rows, storageWarning } = batch;
  // The composer asks the same method before it takes an order for an active batch, so the reason
  // shown here is also the one that stops the order. An empty string means that nothing blocks it.
  const blocked = batch.blockingError();
  // A slot gets its reference only when the upload has finished, so a row that is still uploading
  // isn't counted. With 5 rows, 2 of them finished, the line says 5 and 2.
  const bound = rows.filter(({ slot }) => slot.reference).length;
  const status = blocked || `共 ${rows.length} 条，${bound} 条已绑定参考图，其余纯文字生成。`;
  // A storage warning is added to the status, whichever text that is, and `trim` drops the space
  // left when there is none. The row's id as key keeps each text field, with its focus and caret,
  // attached to its own row when the list changes.
  return (
    <section class="batch-rows" aria-label="逐条批量生图任务" data-unsaved={String(batch.changed)}>
      <div class="row">
        <h3>逐条配置参考图</h3>
        <Button kind="quiet" size="s" class="end" disabled={batch.locked} onClick={() => void batch.clear()}>
          清除批量草稿
        </Button>
      </div>
      <p class="hint">每条提示词都可以单独添加、替换或移除参考图片；各条任务互不影响，未选图则按文字生成。</p>
      <p id="imageBatchStatus" class={blocked || storageWarning ? 'batch-status error' : 'batch-status'} role="status">
        {notice.text(`${status} ${storageWarning}`.trim())}
      </p>
      <ol>
        {rows.map((row, index) => (
          <Row key={row.id} batch={batch} row={row} position={index + 1} />
        ))}
      </ol>
    </section>
  );
}
