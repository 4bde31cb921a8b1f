// The dialog in which a user can try out how pictures are matched to a prompt. No screen opens it.
import './lab.css';
import type { VNode } from 'preact';
import { useRef } from 'preact/hooks';
import { nameKey } from '../../../../rules/references.ts';
import { Button, IconButton } from '../../../kit/design/button.tsx';
import { Checkbox } from '../../../kit/design/checkbox.tsx';
import { type OpenDialog, openDialog } from '../../../kit/design/dialog.tsx';
import { Field } from '../../../kit/design/field.tsx';
import { Select } from '../../../kit/design/select.tsx';
import { type LabPart, type LabTarget, ReferenceMatchLab } from './lab.ts';

/**
 * Addresses that may be put into an `img`; others get a placeholder text. A path must start with
 * exactly one slash: `/a.png` passes, but `//host/a.png` and `/\host/a.png` don't, because
 * browsers would read them as addresses on another host.
 */
const SHOWABLE = /^(?:blob:|data:image\/|https?:\/\/|\/(?![/\\]))/i;
/**
 * This limit and the next apply to what the user types. `maxLength` doesn't shorten a value that
 * is set by code.
 */
const LONGEST_MARKER = 40;
const LONGEST_ALIASES = 300;

/**
 * A styled button that stands in for the browser's own file input, which stays hidden and is
 * opened through `chooser`.
 */
function FileButton(props: { label: string; accept: string; multiple?: boolean; take(files: File[]): void }): VNode {
  const chooser = useRef<HTMLInputElement>(null);
  const take = (input: HTMLInputElement) => {
    // Copy the files before the input is cleared, since clearing empties its list as well.
    props.take([...(input.files ?? [])]);
    // Without this, choosing the same file twice in a row would cause no change event the second
    // time.
    input.value = '';
  };
  return (
    <>
      <Button onClick={() => chooser.current?.click()}>{props.label}</Button>
      <input
        ref={chooser}
        type="file"
        accept={props.accept}
        multiple={props.multiple}
        hidden
        onChange={event => take(event.currentTarget)}
      />
    </>
  );
}

/**
 * The fields hold no state. Each one shows a value of `lab.input` and sends back only the part
 * that has changed.
 */
function PromptForm({ lab }: { lab: ReferenceMatchLab }): VNode {
  const { input } = lab;
  // `name` serves both to read the value and as the key of the change: typing in the end field
  // calls `lab.change` with just `end`.
  const marker = (label: string, name: 'start' | 'end') => (
    <Field label={label}>
      <input
        class="input"
        value={input[name]}
        maxLength={LONGEST_MARKER}
        onInput={event => lab.change({ [name]: event.currentTarget.value })}
      />
    </Field>
  );
  return (
    <section>
      <Field label="待测试提示词">
        <textarea
          class="input"
          rows={8}
          value={input.prompt}
          placeholder="粘贴你的提示词，可直接写人物、场景名称，也可在任意位置写 @资产名。"
          onInput={event => lab.change({ prompt: event.currentTarget.value })}
        />
      </Field>
      <div class="row">
        <Field label="分段">
          <Select
            value={input.split}
            options={[
              { value: 'whole', label: '整篇作为一段' },
              { value: 'markers', label: '按开始 / 结束标记' },
            ]}
            onChange={split => lab.change({ split })}
          />
        </Field>
        {marker('开始标记', 'start')}
        {marker('结束标记', 'end')}
      </div>
      <Field label="识别方式">
        <Select
          value={input.mode}
          options={[
            { value: 'full', label: '全文名称 + @ 引用（候选）' },
            { value: 'explicit', label: '任意位置 @ 引用' },
            { value: 'strict', label: '现有主体格式（对照）' },
          ]}
          onChange={mode => lab.change({ mode })}
        />
      </Field>
    </section>
  );
}

/**
 * Lists the pictures of this trial. The alias field keeps the raw text with its commas and leaves
 * it to `setAliases` to deal with it.
 */
function Assets({ lab }: { lab: ReferenceMatchLab }): VNode {
  const { assets } = lab.input;
  return (
    <section>
      <h3>测试素材 · {assets.length} 张</h3>
      <p class="hint">别名和移除操作仅用于这次测试，不修改资产库。</p>
      {!assets.length && <p class="muted">从当前资产库读取，或选择本地图片。图片文件名用作匹配名称。</p>}
      <ul>
        {assets.map(asset => (
          <li key={asset.id} class="row">
            <span class="picture hint">
              {SHOWABLE.test(asset.preview) ? <img src={asset.preview} alt="" loading="lazy" /> : '示意'}
            </span>
            <span class="one-line">{asset.name}</span>
            <input
              class="input"
              value={asset.aliasText}
              maxLength={LONGEST_ALIASES}
              placeholder="别名，用逗号分隔（选填）"
              onInput={event => lab.setAliases(asset, event.currentTarget.value)}
            />
            <IconButton icon="x" size="s" label={`移除 ${asset.name}`} onClick={() => lab.remove(asset)} />
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * One section of the prompt with the pictures matched to it. The matched name is added to the
 * reason only if it differs from the picture's own name under `nameKey`, as it does for a match
 * through an alias. Any issue status other than `missing` is described as several candidates.
 */
function Result({ lab, part, number }: { lab: ReferenceMatchLab; part: LabPart; number: number }): VNode {
  // `declined` holds the ids that the user has unticked, so a match counts as accepted until then.
  const { matches, issues, declined } = part;
  return (
    <article class="card">
      <h3>
        第 {number} 段 · {matches.length} {lab.input.mode === 'full' ? '张候选图片' : '张匹配图片'}
      </h3>
      <p class="muted">{part.text}</p>
      <div class="row">
        {!matches.length && '未匹配到图片。'}
        {matches.map(({ asset, name, reason }) => (
          <Checkbox key={asset.id} checked={!declined.has(asset.id)} onChange={isTicked => lab.tick(part, asset.id, isTicked)}>
            {asset.name} <span class="hint">{nameKey(name) === nameKey(asset.name) ? reason : `${reason} · ${name}`}</span>
          </Checkbox>
        ))}
      </div>
      {issues.map(({ name, status }) => (
        <p key={name}>
          {status === 'missing'
            ? `${name}：未找到同名图片，未自动选图。`
            : `${name}：存在多个候选，请使用唯一名称或别名，未自动选图。`}
        </p>
      ))}
    </article>
  );
}

/**
 * Lays out the whole dialog from the current state of `lab`. There are no results while
 * `lab.parts` is undefined. Applying closes the dialog only if `apply` resolves to something
 * truthy; otherwise it stays open with the status text in view.
 */
function LabView({ lab, close }: { lab: ReferenceMatchLab; close(): void }): VNode {
  return (
    <>
      <header class="row">
        <h2>图片关联测试</h2>
        <Button size="s" class="end" onClick={close}>
          关闭
        </Button>
      </header>
      <p class="hint">先预览，再应用已确认的资产库图片 · 应用后需在自动运行中点击开始</p>
      <div class="row">
        <Button onClick={() => lab.loadSample()}>载入示例</Button>
        <Button onClick={() => lab.readAssets()}>读取当前图片资产</Button>
        <FileButton label="选择本地图片" accept="image/*" multiple take={files => lab.addFiles(files)} />
        <FileButton label="导入 TXT" accept=".txt,text/plain" take={([file]) => file && void lab.importText(file)} />
      </div>
      <div class="match-lab-inputs">
        <PromptForm lab={lab} />
        <Assets lab={lab} />
      </div>
      <div class="row">
        <p class="hint" role="status">
          {lab.status}
        </p>
        <Button class="end" onClick={() => lab.test()}>
          测试关联
        </Button>
        <Button kind="primary" disabled={!lab.canApply} onClick={async () => (await lab.apply()) && close()}>
          应用到自动运行
        </Button>
      </div>
      {lab.parts?.map((part, index) => (
        <Result key={index} lab={lab} part={part} number={index + 1} />
      ))}
    </>
  );
}

/** Returns a function that opens the dialog. The dialog keeps its content from one opening to the next. */
export function referenceMatchLab(target: LabTarget): () => void {
  // Outlives the dialog, which is why prompt, pictures and results are still there at the next
  // opening. `dialog` is replaced each time.
  let lab: ReferenceMatchLab | undefined;
  let dialog: OpenDialog | undefined;
  // Reads `dialog` only when the user closes it, because the first view is built before the dialog
  // exists.
  const view = () => lab && <LabView lab={lab} close={() => dialog?.close()} />;
  return () => {
    // Keeps a second call from opening another dialog on the same lab.
    if (dialog?.open) return;
    if (!lab) {
      // Changes made while no dialog is open aren't drawn. They aren't lost, since the next
      // opening builds a new view from the same lab.
      lab = new ReferenceMatchLab(target, () => dialog?.open && dialog.update(view()));
      // Runs on the first opening only. Later the user has to press the button to read the
      // library's pictures again.
      lab.readAssets();
    }
    dialog = openDialog({ label: '图片关联测试', class: 'match-lab', unsaved: false, body: view() });
    // Keeps typing in the dialog from reaching key handlers further up the page, such as
    // shortcuts. Handlers in the capture phase still run.
    dialog.element.addEventListener('keydown', event => event.stopPropagation());
  };
}
