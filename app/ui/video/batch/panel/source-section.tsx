// The panel's upper part: the document, how it is cut into shots, and the backup model.
import type { VNode } from 'preact';
import { useRef } from 'preact/hooks';
import type { VideoServiceModel } from '../../../kit/contracts/video.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Field } from '../../../kit/design/field.tsx';
import { Icon } from '../../../kit/design/icon.tsx';
import { ModelSelect } from '../../../kit/design/model-select.tsx';
import { Select } from '../../../kit/design/select.tsx';
import { Tabs } from '../../../kit/design/tabs.tsx';
import { type BatchRecord, hasTasks } from '../records/batch.ts';
import { isUnreadyModel, modelChoicesOf } from '../run/model-dialog.tsx';
import type { BatchRun } from '../run/run.ts';
import type { BatchSession } from '../session.ts';
import type { BatchSource } from '../source.ts';
import type { ApiKind, BatchApiPicker } from '../splitting/api-picker.ts';
import { TextField } from './parts.tsx';

interface Props {
  batch: BatchRecord;
  session: BatchSession;
  source: BatchSource;
}

/**
 * Each field passes only its own setting to setMarkers. The two text fields do so when the user
 * leaves them after a change, not at each key, so a half-typed marker isn't applied.
 */
function MarkerRules({ batch, source }: Props): VNode {
  return (
    <>
      <Field label="开始标记">
        <TextField
          id="batchStartMarker"
          text={batch.startMarker}
          placeholder="提示词前面的字，例如：分段"
          onCommit={startMarker => source.setMarkers({ startMarker })}
        />
      </Field>
      <Field label="结束标记">
        <TextField
          id="batchEndMarker"
          text={batch.endMarker}
          placeholder="提示词后面的字，例如：结束"
          onCommit={endMarker => source.setMarkers({ endMarker })}
        />
      </Field>
      <Field label="匹配位置">
        <Select
          value={batch.markerPosition}
          options={[
            { value: 'line', label: '标记在行开头（可带编号）' },
            { value: 'anywhere', label: '任意位置的文字' },
          ]}
          onChange={markerPosition => source.setMarkers({ markerPosition })}
        />
      </Field>
    </>
  );
}

/**
 * Both lists and the status line come from the picker, which also holds the choice. Choosing an
 * API passes only its kind, while choosing a model passes the current kind along with it. The
 * button for reading again appears only after an error.
 */
function ApiChoice({ picker, locked }: { picker: BatchApiPicker; locked: boolean }): VNode {
  const apis = picker.apiEntries();
  // If the picker's kind isn't among the entries, the select gets an empty value instead of one
  // that no option has. A first entry without a value disables the select.
  const isListed = apis.some(({ value }) => value === picker.kind);
  return (
    <>
      <Field label="选择 API">
        <Select
          label="选择 API"
          value={isListed ? picker.kind : ''}
          options={apis}
          disabled={locked || picker.loading || !apis[0]?.value}
          onChange={kind => void picker.apply(kind as ApiKind)}
        />
      </Field>
      <Field label="模型">
        <ModelSelect
          id="batchSplitModel"
          label="选择识别模型"
          value={picker.model}
          choices={picker.modelEntries()}
          disabled={locked || picker.loading || !picker.isAvailable}
          onChange={model => void picker.apply(picker.kind, model)}
        />
      </Field>
      <div class="row batch-wide">
        <p class={picker.error ? 'hint batch-wrong' : 'hint'} id="batchApiStatus" role="status">
          {picker.status()}
        </p>
        {picker.error && (
          <Button size="s" class="end" disabled={locked} onClick={() => void picker.load()}>
            重新读取
          </Button>
        )}
      </div>
    </>
  );
}

function Splitting(props: Props): VNode {
  const { batch, session, source } = props;
  // Once the batch has tasks, the way it is cut into shots can't be changed here, and neither can
  // it while the session is busy. The button that cancels a recognition stands outside the
  // disabled fieldset and ignores this lock, so a running recognition can still be stopped.
  const locked = session.busy || hasTasks(batch);
  const isManual = batch.mode === 'manual';
  return (
    <div class="batch-split" data-mode={batch.mode}>
      <Tabs
        label="分镜方式"
        value={batch.mode}
        choices={[
          { id: 'batchModeAi', value: 'ai', label: 'AI 识别分镜', disabled: locked },
          { id: 'batchModeManual', value: 'manual', label: '手动切分镜', disabled: locked },
        ]}
        onChange={mode => source.setMode(mode)}
      />
      <fieldset disabled={locked}>
        {isManual ? <MarkerRules {...props} /> : <ApiChoice picker={source.picker} locked={locked} />}
      </fieldset>
      <div class="row batch-analyze">
        <Button id="batchAnalyze" busy={Boolean(source.recognition)} disabled={locked} onClick={() => void source.analyze()}>
          {isManual ? '按首尾标记切分' : 'AI 识别分镜'}
        </Button>
        {source.recognition && <Button onClick={() => source.cancelRecognition()}>取消识别</Button>}
      </div>
    </div>
  );
}

export function SourceSection(props: Props & { openLibrary(): void }): VNode {
  const { batch, session, source, openLibrary } = props;
  const chooser = useRef<HTMLInputElement>(null);
  // Importing files and starting a new batch both run asynchronously. Their failures end here, so
  // the session can report them instead of leaving a rejected promise unhandled.
  const report = (error: unknown) => session.fail(error);
  const take = (input: HTMLInputElement) => {
    // The files are copied into an array first, because clearing the input below also empties its
    // own list.
    const files = [...(input.files ?? [])];
    // Without this, choosing the same file again would fire no change event, and an edited file
    // couldn't be uploaded a second time under its name.
    input.value = '';
    source.importFiles(files).catch(report);
  };
  // Used only if the batch has a source. The number is the length of the string, so a character
  // outside the basic Unicode plane, such as many emoji, counts as two.
  const fileLine = `${batch.fileLabel || '已导入提示词'} · ${batch.source.length.toLocaleString()} 字`;
  return (
    <section>
      <div class="row">
        <Button icon="upload" disabled={session.busy} onClick={() => chooser.current?.click()}>
          {batch.source ? '重新上传' : '上传提示词'}
        </Button>
        <input
          ref={chooser}
          id="batchFiles"
          type="file"
          accept=".txt,.md,.markdown,.docx,.json"
          multiple
          hidden
          onChange={event => take(event.currentTarget)}
        />
        <Button kind="quiet" onClick={openLibrary}>
          项目素材库 ↗
        </Button>
        <Button
          kind="quiet"
          id="batchNew"
          class="removes end"
          disabled={session.busy}
          onClick={() => source.newBatch().catch(report)}
        >
          清空 / 新批次
        </Button>
      </div>
      <p class="batch-file" title={batch.fileLabel}>
        <Icon name="file-text" />
        <span class="one-line number">{batch.source ? fileLine : '未上传提示词'}</span>
      </p>
      {/* A storyboard from the script workbench already consists of shots. Splitting its text would destroy them. */}
      {!batch.studioTransferId && <Splitting {...props} />}
    </section>
  );
}

/** A chosen backup model that is no longer sold stays in the list, marked as unavailable. */
function fallbackEntries({ fallbackModel = '', fallbackResolution = '' }: BatchRecord, catalog: readonly VideoServiceModel[]) {
  // The value joins model and resolution, because one model can be listed with several
  // resolutions. For the entry without a backup model both are empty, and trim() turns the single
  // space into an empty string.
  const entry = (label: string, model: string, resolution: string, disabled = false) => ({
    value: `${model} ${resolution}`.trim(),
    ...{ label, model, resolution, disabled },
  });
  // Models that aren't ready stay visible but can't be chosen.
  const entries = [
    entry('不使用备用模型', '', ''),
    ...modelChoicesOf(catalog).map(choice => entry(choice.name, choice.id, choice.resolution, isUnreadyModel(choice))),
  ];
  // If no backup model is set, this finds the first entry, whose model is also empty. That entry
  // then counts as listed.
  const ofModel = entries.filter(({ model }) => model === fallbackModel);
  // With a saved resolution, the entry must match it exactly. A record that has only the model
  // takes the first entry of that model.
  const listed =
    fallbackModel && fallbackResolution ? ofModel.find(({ resolution }) => resolution === fallbackResolution) : ofModel[0];
  // The label tells the two cases apart: the model is still there but not in this resolution, or
  // the model itself is gone.
  const chosen =
    listed ?? entry(ofModel.length ? '已不可用的备用模型规格' : '已不可用的备用模型', fallbackModel, fallbackResolution);
  // The extra entry goes to the end of the list, so the select has an option for the saved value
  // and doesn't seem to show another model.
  return { entries: listed ? entries : [...entries, chosen], chosen };
}

export function FallbackSection({ batch, run, disabled }: { batch: BatchRecord; run: BatchRun; disabled: boolean }): VNode {
  const { entries, chosen } = fallbackEntries(batch, run.session.catalog);
  const choose = (value: string) => {
    // Looks the value up instead of splitting it, so the format of the value matters only in
    // entry(). A value that isn't found gives two empty strings, the same as choosing no backup
    // model.
    const { model = '', resolution = '' } = entries.find(entry => entry.value === value) ?? {};
    run.chooseFallback(model, resolution);
  };
  return (
    <section class="batch-backup">
      <Field label="备用模型">
        <Select id="batchFallback" value={chosen.value} options={entries} disabled={disabled} onChange={choose} />
      </Field>
      <p class="hint">主模型失败后，备用重试一次；仍失败则跳过，继续后续。重试按备用模型计费。</p>
    </section>
  );
}
