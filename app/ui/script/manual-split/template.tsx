// Makes shots from an episode's text without a model. In the text, each shot must already have the four fields of the template.
import type { VNode } from 'preact';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { Button } from '../../kit/design/button.tsx';
import { type OpenDialog, openDialog } from '../../kit/design/dialog.tsx';
import { Field } from '../../kit/design/field.tsx';
import { DialogHead } from '../assets/parts.tsx';
import { MARKER_LIMIT } from '../core/manual/split.ts';
import { DEFAULT_IMPORT_FORMAT, parseDelimitedShots, SHOT_FIELDS, type TemplateShot } from '../core/shot-fields.ts';
import type { ImportFormat, StudioEpisode } from '../core/types.ts';
import type { Plugin, StudioContext } from '../studio/contract.ts';
import { PREVIEW_SHOTS, type StatusLine } from './manual-form.ts';
import { PreviewList, SplitStatus } from './preview-list.tsx';

const TITLE = '按模板字段解析分镜';

type TemplateHost = Pick<StudioContext, 'episode' | 'locked' | 'guard' | 'applyManual'>;

/**
 * The shots are null until a parse succeeds, and again after each change of a separator. The save
 * button is enabled only while there are shots.
 */
interface TemplateState {
  format: ImportFormat;
  shots: TemplateShot[] | null;
  status: StatusLine;
  saving: boolean;
}

interface TemplateActions {
  type(format: Partial<ImportFormat>): void;
  parse(): void;
  save(): void;
  close(): void;
}

/**
 * Goes through SHOT_FIELDS and not through the keys of the shot, so each preview has the same
 * labels in the same order.
 */
const fieldsText = ({ fields }: TemplateShot): string =>
  SHOT_FIELDS.map(({ key, label }) => `${label}：\n${fields[key]}`).join('\n\n');

/**
 * Has no state of its own: openTemplateImport keeps it and draws the whole body again on each
 * change. While saving is set, the inputs and the buttons for parsing and closing are disabled, so
 * the format can't change under a running save.
 */
function TemplateImport({ format, shots, status, saving, actions }: TemplateState & { actions: TemplateActions }): VNode {
  const separator = (name: keyof ImportFormat, id: string) => (
    <input
      id={id}
      class="input"
      maxLength={MARKER_LIMIT}
      placeholder={`例如：${DEFAULT_IMPORT_FORMAT[name]}`}
      value={format[name]}
      disabled={saving}
      onInput={event => actions.type({ [name]: event.currentTarget.value })}
    />
  );
  return (
    <>
      <DialogHead
        title={TITLE}
        hint="用于已经按模板输出的文本。每镜字段顺序为：画面描述、首帧提示词、尾帧提示词、视频提示词；只读取当前集原文，不调用 AI。"
        closeLabel="关闭字段解析"
        disabled={saving}
        onClose={actions.close}
      />
      <div class="content">
        <div class="pair">
          <Field label="镜头之间的分隔符">{separator('record', 'studioTemplateRecord')}</Field>
          <Field label="字段之间的分隔符">{separator('field', 'studioTemplateField')}</Field>
        </div>
        <div class="split-rule">
          <Button id="studioTemplateDetect" disabled={saving} onClick={actions.parse}>
            解析并预览
          </Button>
          <span class="hint number">{shots && `${shots.length} 镜 · 原文完整保留`}</span>
        </div>
        <PreviewList
          id="studioTemplatePreview"
          shots={shots ?? []}
          entry={shot => ({ title: shot.title, text: fieldsText(shot) })}
        />
      </div>
      <footer>
        <SplitStatus id="studioTemplateStatus" status={status} />
        <Button disabled={saving} onClick={actions.close}>
          取消
        </Button>
        <Button id="studioTemplateSave" kind="primary" busy={saving} disabled={!shots} onClick={actions.save}>
          确认保存分镜
        </Button>
      </footer>
    </>
  );
}

/**
 * Takes the episode's text once, at opening; parse and save both work with this copy, and save
 * checks it against the script of that moment. The separators kept in the episode's shot batch are
 * offered first, otherwise the default ones.
 */
function openTemplateImport(host: TemplateHost, target: StudioEpisode): { dialog: OpenDialog; unsaved(): boolean } {
  const text = target.script;
  const format = target.shotBatch?.importFormat ?? DEFAULT_IMPORT_FORMAT;
  let state: TemplateState = { format, shots: null, status: { text: '' }, saving: false };
  // Reads state and actions when it is called. The first call must therefore come after actions is
  // set, as it does in openDialog below.
  const body = () => <TemplateImport {...state} actions={actions} />;
  const show = (change: Partial<TemplateState>) => {
    state = { ...state, ...change };
    // A save can end when the dialog is no longer open. The state is still updated then, but
    // nothing is drawn.
    if (dialog.open) dialog.update(body());
  };
  const failure = (error: unknown): StatusLine => ({ text: messageOf(error), error: true });

  const actions: TemplateActions = {
    // Shots parsed with the old separators are dropped in the same step, so the shots that can be
    // saved match the format on display.
    type: typed => show({ format: { ...state.format, ...typed }, shots: null, status: { text: '' } }),
    close: () => dialog.close(),
    // Can be repeated at will, since it reads only the copied text and the current format. A
    // failed parse also removes the shots of an earlier successful one, so these can't be saved by
    // mistake.
    parse() {
      try {
        const shots = parseDelimitedShots(text, state.format);
        const note =
          shots.length > PREVIEW_SHOTS ? `预览前 50 镜，保存包含全部 ${shots.length} 镜。` : '请核对字段，确认后保存。';
        show({ shots, status: { text: note } });
      } catch (error) {
        show({ shots: null, status: failure(error) });
      }
    },
    async save() {
      const { shots, format, saving } = state;
      if (saving || host.locked() || !shots) return;
      show({ saving: true });
      try {
        host.guard();
        // Checks for the same episode object and an unchanged text. Shots cut from an older text
        // would no longer fit the script they are saved with.
        if (host.episode() !== target || target.script !== text) throw new Failure('本集原文已变化，请关闭后重新解析');
        // The split is passed on in the terms of a manual one: the separator between shots is the
        // prefix, and there is no suffix. The field separator has no place in these rules, so
        // importFormat carries both separators.
        const rules = { pattern: 'markers', prefix: format.record, suffix: '' } as const;
        await host.applyManual({ text, shots, target, rules, importFormat: { ...format } });
        // The saving flag stays set after success, so this state can't be saved twice. Opening the
        // dialog again starts with a fresh state.
        dialog.finish();
      } catch (error) {
        show({ status: failure(error), saving: false });
      }
    },
  };

  const dialog = openDialog({
    id: 'studioTemplateDialog',
    class: 'wide template-import',
    label: TITLE,
    unsaved: false,
    body: body(),
    busy: () => state.saving,
  });
  // Parsed shots count as unsaved work while the dialog is open; separators that were only typed
  // don't.
  return { dialog, unsaved: () => dialog.open && state.shots !== null };
}

/**
 * Lets only one dialog be open at a time. The last one stays in current after it has closed, which
 * does no harm because its unsaved() also checks whether it is open. A blank script is refused
 * with an error before a dialog appears.
 */
export function createTemplateShotImport(host: TemplateHost): Plugin & { open(): void } {
  let current: ReturnType<typeof openTemplateImport> | undefined;
  return {
    open() {
      if (host.locked() || current?.dialog.open) return;
      host.guard();
      const episode = host.episode();
      if (!episode?.script.trim()) throw new Failure('请先填写本集原文');
      current = openTemplateImport(host, episode);
    },
    unsaved: () => current?.unsaved() ?? false,
    close: () => current?.dialog.finish(),
  };
}
