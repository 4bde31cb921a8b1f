// The form with the script and the kinds of assets to extract, and the buttons that start and stop the extraction.
import type { VNode } from 'preact';
import { ASSET_KINDS, ASSET_KIND_LABELS } from '../../../rules/asset-kinds.ts';
import { FileButton } from '../../kit/design/file-button.tsx';
import { Button } from '../../kit/design/button.tsx';
import { Checkbox } from '../../kit/design/checkbox.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { ModelSelect } from '../../kit/design/model-select.tsx';
import { useOwnField } from '../../kit/design/own-field.ts';
import { Select } from '../../kit/design/select.tsx';
import { Filter } from '../../kit/design/tabs.tsx';
import { clearDraft, exportDraft, exportOldDrafts, readScript } from './actions.ts';
import { type ExtractionMode, isPending } from './draft.ts';
import { handedScripts } from './handoff.ts';
import type { ExtractionModels } from './models.ts';
import type { ExtractionRuns } from './runs.ts';
import type { Workspace } from './workspace.ts';

/**
 * One list for all draws. Source adds the disabled flag to copies of the entries, so this list
 * itself doesn't change.
 */
const MODES: { value: ExtractionMode; label: string }[] = [
  { value: 'key', label: '关键资产' },
  { value: 'all', label: '全部资产' },
];

/**
 * The three objects are created once and change in place, so the components get the same ones on
 * every draw. Read their fields anew each time and keep no copies in component state. A change
 * becomes visible only after the workspace is asked to redraw.
 */
interface PanelProps {
  workspace: Workspace;
  models: ExtractionModels;
  runs: ExtractionRuns;
  onPickScript(id: string): void;
}

/**
 * Every field writes through workspace.edit, which checks the draft, applies the change, saves and
 * redraws. Typing also empties fileName, because the text is then no longer that of the file, and
 * the hint goes back to the list of formats.
 */
function Source({ workspace, onPickScript }: PanelProps): VNode {
  const { draft, locked } = workspace;
  // The scope is passed because it changes with the draft that is shown. The key and the ref that
  // come back belong together on the one textarea.
  const field = useOwnField(workspace.scope);
  // A pending batch freezes the text, the kinds and the range even when nothing is running. The
  // script selector looks at locked alone, so the user can still move to another script's draft in
  // the meantime.
  const fixed = locked || isPending(draft);
  // The empty value in front of these options stands for the project's main draft, just as
  // workspace.scriptId is empty for it. Without any handed script the selector isn't shown.
  const scripts = handedScripts(workspace).map(({ id, name }) => ({ value: id, label: name }));
  // Filters the full list of kinds instead of adding to the draft's own, so the order stays fixed
  // and no kind appears twice. If the full list were a, b, c and the draft held c and a, ticking b
  // would give a, b, c. Unticking the last kind leaves an empty list, and canStart then refuses a
  // new extraction.
  const tick = (kind: string, ticked: boolean) =>
    workspace.edit(() => (draft.kinds = ASSET_KINDS.filter(one => (one === kind ? ticked : draft.kinds.includes(one)))));
  // The number beside the label is the string's length in UTF-16 units, so an emoji usually counts
  // as two or more. The export buttons are not disabled with the rest: after a conflict, or with a
  // draft that can't be read, the user must still be able to get the text out.
  return (
    <div class="say">
      <p class="hint one-line">{draft.fileName || 'TXT / Markdown / DOCX · 最大 5 MB'}</p>
      {scripts.length > 0 && (
        <Field label="剧本草稿">
          <Select
            value={workspace.scriptId}
            options={[{ value: '', label: '上传剧本草稿' }, ...scripts]}
            disabled={locked}
            onChange={onPickScript}
          />
        </Field>
      )}
      <div class="script-text">
        <div class="row">
          <label class="label" for="imageScriptText">
            剧本正文
          </label>
          <span class="label end number">{draft.text.length.toLocaleString('zh-CN')} 字</span>
        </div>
        <textarea
          key={field.key}
          ref={field.ref}
          id="imageScriptText"
          class="input"
          placeholder="粘贴剧本正文，或点击上方上传…"
          disabled={fixed}
          value={draft.text}
          onInput={({ currentTarget: { value } }) =>
            void workspace.edit(() => Object.assign(draft, { text: value, fileName: '' }))
          }
        />
      </div>
      <div class="row script-range">
        <div class="row" role="group" aria-label="提取类型">
          {ASSET_KINDS.map(kind => (
            <Checkbox
              key={kind}
              checked={draft.kinds.includes(kind)}
              disabled={fixed}
              onChange={ticked => void tick(kind, ticked)}
            >
              {ASSET_KIND_LABELS[kind]}
            </Checkbox>
          ))}
        </div>
        <Filter
          label="提取范围"
          value={draft.mode}
          choices={MODES.map(mode => ({ ...mode, disabled: fixed }))}
          onChange={mode => void workspace.edit(() => (draft.mode = mode))}
        />
      </div>
      <details class="fold">
        <summary>
          <Icon name="chevron-right" />
          草稿与旧资料
        </summary>
        <p class="hint">提取草稿按账号和项目独立保存。旧工作流草稿不会自动覆盖这里。</p>
        <div class="row">
          <Button size="s" onClick={() => exportDraft(workspace)}>
            导出当前清单
          </Button>
          <Button size="s" onClick={() => void exportOldDrafts(workspace)}>
            导出本项目旧资产草稿
          </Button>
        </div>
      </details>
    </div>
  );
}

/**
 * The main button stays enabled while busy, although canStart is false then, because its busy
 * state is shown instead. A click in that state ends at the first check in start.
 */
function Run({ workspace, models, runs }: PanelProps): VNode {
  const { draft, status, busy } = workspace;
  const { loading, needsReload } = models.state;
  // hasModels is taken out because the rest is spread onto ModelSelect as its props.
  const { hasModels, ...field } = models.field;
  // The bar counts finished batches: index 3 of 8 fills three eighths. A total of 0, before the
  // script has been split, becomes 1, because the max of a progress element must be greater than
  // zero.
  return (
    <div class="pay">
      <div class="field">
        <span>推理模型</span>
        <ModelSelect
          {...field}
          label="选择资产推理模型"
          disabled={workspace.locked || loading || !hasModels}
          onChange={model => void models.choose(model)}
        />
      </div>
      {draft.work && <progress class="progress" aria-label="提取进度" value={draft.work.index} max={draft.work.total || 1} />}
      <div class="row">
        {needsReload && (
          <Button disabled={busy || loading} onClick={() => void models.load()}>
            重新读取模型
          </Button>
        )}
        {busy && (
          <Button disabled={workspace.stopAsked} onClick={() => runs.stop()}>
            停止后续批次
          </Button>
        )}
        <Button
          id="imageScriptRun"
          class="end"
          kind={draft.assets.length ? undefined : 'primary'}
          size="l"
          busy={busy}
          disabled={!busy && !runs.canStart}
          onClick={() => void runs.start()}
        >
          {runs.label}
        </Button>
      </div>
      <p id="imageScriptStatus" class={status.isError ? 'hint error' : 'hint'} role="status">
        {status.text}
      </p>
    </div>
  );
}

export function ScriptPanel(props: PanelProps): VNode {
  const { workspace } = props;
  // Kept apart from fixed because the tooltip of the clear button explains this one reason for
  // being disabled.
  const pending = isPending(workspace.draft);
  // The pending request's id is stored in the draft. Clearing the draft or loading another file
  // now would give up the way to read its answer.
  const fixed = workspace.locked || pending;
  const clear = async () => {
    // The textarea is disabled while the user is being asked, and a disabled field can't take the
    // focus. The workspace redraws in a microtask, so by the next animation frame the field is
    // enabled again.
    if (await clearDraft(workspace)) requestAnimationFrame(() => document.getElementById('imageScriptText')?.focus());
  };
  return (
    <section class="composer" aria-label="剧本">
      <header class="head">
        <h2>剧本</h2>
        <Button
          kind="quiet"
          class="end removes"
          aria-label="清空并开始下一份"
          title={pending ? '当前批次尚待确认，请先点击继续提取 / 查询原任务。' : '清空当前提取草稿的剧本、资产清单和提示词'}
          disabled={fixed}
          onClick={() => void clear()}
        >
          清空本次
        </Button>
        <FileButton
          fieldId="imageScriptFile"
          icon="upload"
          accept=".txt,.md,.markdown,.docx"
          disabled={fixed}
          onFiles={file => void readScript(workspace, file)}
        >
          上传剧本
        </FileButton>
      </header>
      <Source {...props} />
      <Run {...props} />
    </section>
  );
}
