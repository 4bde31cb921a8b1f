// The dialog that sets the area of a model's watermark for each aspect ratio. The sample video stays on this machine.
import type { VNode } from 'preact';
import { Failure } from '../../../../rules/failure.ts';
import type { Region } from '../../../../rules/video-models.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Select } from '../../../kit/design/select.tsx';
import { addRestartCheck } from '../../../kit/page/restart.ts';
import { controlsOf, done, failed, unfoldWrongField } from '../../forms/controls.tsx';
import { FileButton } from '../../forms/file-button.tsx';
import type { AdminConsole } from '../../frame/console.ts';
import { Fold, type Message, openConsoleDialog, StatusLine, submitting } from '../../frame/parts.tsx';
import { request } from '../../frame/request.ts';
import { modelPath } from '../catalog.ts';
import { aspectLabel, aspectOf, type FrameSize, MAIN_ASPECTS, Regions } from './regions.ts';
import { Stage } from './stage.tsx';

interface WatermarkPolicy {
  policyVersion: number;
  enabled: boolean;
  profiles?: Record<string, Region>;
  /**
   * Sent back unchanged with a save, whose reply brings the value for the next one.
   */
  revision: unknown;
  modelName?: string;
  needsCalibration?: boolean;
}

const POLICY_VERSION = 2;
const PERCENT = { type: 'number', min: 0.01, max: 99.99, step: 0.01 } as const;

/**
 * Reads the policy before opening anything, so a failed read rejects to the caller and no dialog
 * appears. After that the state lives in the variables below, and the content is built from them
 * at each redraw.
 */
export async function openModelWatermark(admin: AdminConsole, model: { id: string }): Promise<void> {
  const path = modelPath(model.id, '/video-watermark');
  const first = (await request<{ policy?: WatermarkPolicy }>(path)).policy;
  // A reply without a policy fails here too, since its version is undefined.
  if (first?.policyVersion !== POLICY_VERSION) throw new Failure('请更新服务后再设置去水印');

  let policy = first;
  let regions = new Regions(policy.profiles);
  const form = { enabled: policy.enabled };
  // An empty `edited` hides the editor. `other` is only the selection in the list of further
  // ratios and takes effect when its button is pressed.
  const view = { edited: '', other: '1:1', fineOpen: false };
  // `frame` is missing until the video's metadata has been read, and `unreadable` is set if that
  // fails.
  let sample: { address: string; frame?: FrameSize; unreadable?: boolean } | null = null;
  let saving = false;
  // Set by change() and cleared by a successful save. It guards both closing the dialog and
  // restarting the page.
  let unsaved = false;
  let message: Message | null = null;

  function show(next: Partial<typeof view>): void {
    Object.assign(view, next);
    admin.redraw();
  }

  // Marks the dialog as unsaved only if `work` succeeds, so a refused region shows its error and
  // leaves the flag alone. The checkbox passes no work, because its control has already written to
  // `form`.
  function change(work?: () => void): void {
    try {
      work?.();
      unsaved = true;
      message = { text: '有修改，记得点击“保存设置”。' };
    } catch (error) {
      message = failed(error);
    }
    admin.redraw();
  }

  function chooseSample(file?: File): void {
    // An object URL keeps its file alive until it is revoked, so the previous one is released on
    // each new choice and, by the call without a file, on closing.
    if (sample) URL.revokeObjectURL(sample.address);
    sample = file ? { address: URL.createObjectURL(file) } : null;
    admin.redraw();
  }

  // Switches the editor to the ratio of the sample, so that the stage becomes visible and the
  // fields show the same ratio. Without a frame the sample counts as unreadable and the edited
  // ratio stays.
  function sampleRead(frame?: FrameSize): void {
    // The address is kept because it is the key of the Stage; a different key would create the
    // video element again.
    if (sample) sample = { address: sample.address, frame, unreadable: !frame };
    show(frame ? { edited: aspectOf(frame) } : {});
  }

  async function save(): Promise<void> {
    if (saving) return;
    try {
      // Checked before profiles(), whose error wouldn't say which ratio is wrong. Here the editor
      // opens at that ratio with its number fields unfolded.
      const incomplete = regions.incomplete();
      if (incomplete) {
        show({ edited: incomplete, fineOpen: true });
        throw new Failure(`${aspectLabel(incomplete)}的范围不完整，请补齐后保存。`);
      }
      const profiles = regions.profiles();
      // Typed values have been applied by now, so they count as regions. Switching off works
      // without one.
      if (form.enabled && !Object.keys(profiles).length) throw new Failure('请先设置横屏或竖屏的水印范围，再保存。');
      // Set only after the checks, which run without waiting, so that a refused save never locks
      // the form.
      saving = true;
      admin.redraw();
      const json = { enabled: form.enabled, policyVersion: POLICY_VERSION, profiles, revision: policy.revision };
      policy = (await request<{ policy: WatermarkPolicy }>(path, { method: 'POST', json })).policy;
      // Starts again from what the server returned, which also drops leftover typed values.
      regions = new Regions(policy.profiles);
      unsaved = false;
      message = done(policy.enabled ? '已保存，服务器会按视频比例自动处理。' : '已保存，自动去水印已关闭。');
    } catch (error) {
      message = failed(error);
    }
    saving = false;
    admin.redraw();
  }

  function Editor(): VNode {
    const { edited } = view;
    // The stage gets a frame only while the edited ratio is the sample's own. With a 1920×1080
    // sample and 9:16 being edited it is hidden, so a box can't be drawn for a ratio that isn't on
    // show.
    const frame = sample?.frame && aspectOf(sample.frame) === edited ? sample.frame : undefined;
    const texts = regions.texts(edited);
    // `texts` is a copy that the controls edit; the callback stores it through type(), as
    // otherwise the next rendering would lose the input.
    const { text } = controlsOf(admin, texts, () => change(() => regions.type(edited, texts)));
    const note = frame
      ? `已识别为${aspectLabel(edited)}，拖框覆盖完整水印，避开画面边缘。`
      : '选择视频后即可直接框选，不需要填写数字。';
    return (
      <section class="admin-group">
        <h3>设置{aspectLabel(edited)}水印范围</h3>
        <p class="muted">{'① 选一条该模型的视频\u3000② 在画面上拖框圈住水印'}</p>
        <div class="row">
          <FileButton label="选择参考视频" accept="video/*" onFile={chooseSample}>
            选择参考视频（只在本机查看）
          </FileButton>
          <StatusLine message={sample?.unreadable ? failed('无法读取视频，请换一条可播放的原片。') : { text: note }} />
        </div>
        {sample && (
          <Stage
            key={sample.address}
            address={sample.address}
            frame={frame}
            region={regions.shown(edited)}
            disabled={saving}
            loaded={sampleRead}
            failed={() => sampleRead()}
            drawn={(region, size) => change(() => regions.applyDrawn(region, size))}
          />
        )}
        <Fold title="手动微调范围" open={view.fineOpen} onToggle={fineOpen => show({ fineOpen })}>
          <div class="admin-group">
            <div class="fields four">
              {text('x', '左侧位置 %', PERCENT)}
              {text('y', '顶部位置 %', PERCENT)}
              {text('w', '区域宽度 %', PERCENT)}
              {text('h', '区域高度 %', PERCENT)}
            </div>
            <div class="row">
              <Button onClick={() => change(() => regions.applyTyped(edited))}>使用此范围</Button>
              <Button kind="quiet" onClick={() => change(() => regions.clear(edited))}>
                清除此比例设置
              </Button>
            </div>
          </div>
        </Fold>
      </section>
    );
  }

  function Aspects(): VNode {
    const others = regions.otherAspects(view.edited);
    // A ratio can leave the list, for example when its region is cleared. The fallback 1:1 is one
    // of the usual ratios and so stays listed.
    const other = others.includes(view.other) ? view.other : '1:1';
    const options = others.map(value => ({ value, label: aspectLabel(value) + (regions.has(value) ? ' · 已设置' : '') }));
    // Folds the number fields, because drawing on the sample is the main way to set a region.
    const edit = (edited: string) => show({ edited, fineOpen: false });
    return (
      <>
        <div class="fields two">
          {MAIN_ASPECTS.map(aspect => (
            <div
              class="card row watermark-card"
              key={aspect}
              data-aspect={aspect}
              data-selected={aspect === view.edited ? '' : undefined}
            >
              <b>{aspectLabel(aspect)}</b>
              <StatusLine message={regions.has(aspect) ? done('已设置 ✓') : { text: '待设置' }} />
              <Button onClick={() => edit(aspect)}>{regions.has(aspect) ? '修改范围' : '设置范围'}</Button>
            </div>
          ))}
        </div>
        <Fold title="其他比例（方形等）">
          <div class="tools">
            <Select label="其他视频比例" value={other} options={options} onChange={value => show({ other: value })} />
            <Button onClick={() => edit(other)}>设置范围</Button>
          </div>
        </Fold>
      </>
    );
  }

  // `invalid` events don't bubble, so the form can hear those of its fields only in the capture
  // phase.
  const body = () => (
    <form onSubmit={submitting(save)} onInvalidCapture={unfoldWrongField}>
      <div class="dialog-scroll">
        <fieldset class="admin-group" disabled={saving}>
          <p class="muted">横屏、竖屏可以同时设置。客户生成哪种，服务器就自动用哪种。</p>
          {policy.needsCalibration && <StatusLine message={failed('请重新设置横屏、竖屏的水印范围，旧范围已暂停使用。')} />}
          {controlsOf(admin, form, () => change()).check('enabled', '开启此模型自动去水印', {
            label: '对此模型启用视频自动去水印',
          })}
          <Aspects />
          {view.edited && <Editor />}
          <p class="hint">只需设置一次，以后自动处理。未设置的比例会等待补齐，不会套错范围。</p>
        </fieldset>
      </div>
      <div class="actions">
        <StatusLine message={message} />
        <Button kind="primary" type="submit" busy={saving}>
          保存设置
        </Button>
      </div>
    </form>
  );

  const removeCheck = addRestartCheck(({ discardUnsaved }) => {
    // A running save blocks the restart even if unsaved changes may be discarded.
    if (saving || (unsaved && !discardUnsaved)) throw new Failure('去水印设置尚未保存，请先保存或关闭。');
    return true;
  });
  const dialog = openConsoleDialog(admin, {
    id: 'modelWatermarkDialog',
    class: 'wide',
    dismiss: 'escape',
    // Passed as functions, because these variables are reassigned while the dialog is open.
    busy: () => saving,
    unsaved: () => unsaved,
    content: () => ({ title: '视频自动去水印', line: policy.modelName, body: body() }),
    onClose() {
      chooseSample();
      // Without this the check would outlive the dialog and could go on refusing restarts for
      // changes that nobody can save.
      removeCheck();
    },
  });
  dialog.element.setAttribute('aria-label', '模型视频去水印');
}
