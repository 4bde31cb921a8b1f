// Chooses how a model's reference pictures are processed. For a stored model, the choice is saved immediately and applies to all
// customers. For a new model, it is saved with the model.
import type { VNode } from 'preact';
import type { EyeMaskMode } from '../../../../rules/eye-mask.ts';
import { Failure } from '../../../../rules/failure.ts';
import { Field } from '../../../kit/design/field.tsx';
import { Select } from '../../../kit/design/select.tsx';
import { messageInReply, request } from '../../../kit/request.ts';
import { latestRunOnly } from '../../../kit/scope.ts';
import { failed } from '../../forms/controls.tsx';
import type { AdminConsole } from '../../frame/console.ts';
import { type Message, StatusLine } from '../../frame/parts.tsx';
import { modelPath } from '../catalog.ts';
import { MaskTrialButton, type OfferedMode } from './mask-trial.tsx';

interface ModeReply {
  ok?: boolean;
  scope?: string;
  mode: EyeMaskMode;
  modes?: string[];
}

const MODES: Record<OfferedMode, { label: string; chosen: string }> = {
  classic: { label: '挡眼功能1（原版）', chosen: '挡眼功能1（原版）。' },
  'soft-black': { label: '挡眼功能2（柔边黑条）', chosen: '挡眼功能2：双眼柔边黑条，宽度 1.25 倍、柔边 4 像素。' },
  'face-eyes-mouth': {
    label: '眼睛＋嘴部（半透明白色细条）',
    chosen: '眼睛＋嘴部（半透明白色细条）：同一张图同时遮挡眼睛和嘴部，白色遮罩保留 5% 原图，保持原图构图。',
  },
  'rotate-ai': {
    label: '参考图倒转 180°＋右下角 AI 生成',
    chosen: '参考图倒转 180°＋右下角 AI 生成；提交视频前自动处理，声明文字保持正向。',
  },
};
const OPTIONS = Object.entries(MODES).map(([value, { label }]) => ({ value: value as OfferedMode, label }));
const BASIC_MODES = ['classic', 'soft-black'];
const HINTS = {
  first: '按视频模型统一设置，提交前自动处理参考图。',
  unsaved: '保存模型后对所有客户生效；可先本地试处理。',
  unconfirmed: '尚未确认云端支持此方式，可先本地试处理；请先选原版或柔边黑条保存模型，再编辑模型选择此方式。',
  unsupported: '当前云端尚未支持此方式，可先本地试处理；更新配套服务后才能用于视频提交。',
  synchronised: '已同步模型设置，所有客户使用此选择；自动处理仍由上方开关控制。',
  replacesGrid: '已选择单张眼睛＋嘴部遮挡；保存模型后切换为半透明白色细条，保留原图构图。',
  keepsGrid: '当前云端尚未支持单张眼睛＋嘴部遮挡，可先本地试处理；更新配套服务后才能用于视频提交。',
};
const READ_FAILED = '暂时无法读取模型的挡眼设置，请刷新重试。';
const SAVE_FAILED = '模型挡眼选择保存失败';

export function createMaskMode(admin: AdminConsole) {
  const operations = latestRunOnly();
  /** The id of the form's model, or empty if the cloud doesn't have that model. */
  let storedId = '';
  let mode: OfferedMode = 'classic';
  let supported = BASIC_MODES;
  let working = false;
  let ready = true;
  /** True if another operator may have changed the stored mode since it was read. */
  let outdated = false;
  let hint: Message = { text: HINTS.unsaved };

  const address = () => modelPath(storedId, '/eye-mask-mode');

  function settle(isReady: boolean, message: Message | string): void {
    working = false;
    ready = isReady;
    hint = typeof message === 'string' ? { text: message } : message;
    admin.redraw();
  }

  async function loadMode(modelId: string): Promise<void> {
    storedId = admin.data.models.some(model => model.id === modelId) ? modelId : '';
    supported = BASIC_MODES;
    mode = 'classic';
    outdated = false;
    if (storedId) return void (await readMode());
    operations.end();
    settle(true, HINTS.unsaved);
  }

  /** Reads the stored model's mode. Returns false if a newer read or change has begun since. */
  async function readMode(): Promise<boolean> {
    const turn = operations.begin();
    settle(false, HINTS.first);
    working = true;
    const reply = await request<ModeReply>(address(), { timeoutMs: 15_000 }).catch(() => undefined);
    if (!turn.current()) return false;
    if (reply?.scope !== 'model') {
      settle(false, failed(READ_FAILED));
      return true;
    }
    supported = reply.modes ?? BASIC_MODES;
    mode = reply.mode === 'face-four-grid' ? 'face-eyes-mouth' : reply.mode;
    if (reply.mode === mode) settle(true, HINTS.synchronised);
    else settle(supported.includes(mode), supported.includes(mode) ? HINTS.replacesGrid : HINTS.keepsGrid);
    return true;
  }

  async function change(chosen: OfferedMode): Promise<void> {
    const turn = operations.begin();
    mode = chosen;
    if (!supported.includes(chosen)) return settle(false, storedId ? HINTS.unsupported : HINTS.unconfirmed);
    if (!storedId) return settle(true, HINTS.unsaved);
    working = true;
    ready = false;
    admin.redraw();
    try {
      const reply = await request<ModeReply>(address(), {
        method: 'POST',
        json: { mode },
        message: messageInReply,
        fallback: SAVE_FAILED,
      });
      if (reply.ok !== true || reply.scope !== 'model') throw new Failure(messageInReply(reply) || SAVE_FAILED);
      if (!turn.current()) return;
      admin.data.models = admin.data.models.map(model => (model.id === storedId ? { ...model, eyeMaskMode: chosen } : model));
      settle(true, `所有客户已统一选用${MODES[chosen].chosen}`);
    } catch (error) {
      if (turn.current() && (await readMode())) settle(ready, failed(error));
    }
  }

  const View = (): VNode => (
    <>
      <div class="fields three">
        <Field label="内置人脸处理">
          <Select
            id="modelEyeMaskMode"
            data-ready={String(ready)}
            disabled={working}
            value={mode}
            options={OPTIONS}
            onChange={change}
          />
        </Field>
        <div>
          <MaskTrialButton admin={admin} mode={mode} disabled={working} />
        </div>
      </div>
      <StatusLine id="localEyeMaskModeHint" message={hint} />
    </>
  );

  return {
    View,
    loadMode,
    readyMode: (): OfferedMode | undefined => (ready ? mode : undefined),
    /**
     * Called before each save, with the model's id in the cloud or an empty text. A new model already has an id there if an
     * earlier save arrived, but its reply was lost.
     */
    follow(modelId: string) {
      storedId = modelId;
    },
    forget() {
      outdated = storedId !== '';
    },
    load() {
      if (outdated) void readMode();
      outdated = false;
    },
  };
}
