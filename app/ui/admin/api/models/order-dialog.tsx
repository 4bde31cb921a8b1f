// The order in which customers see the models.
import type { VNode } from 'preact';
import { storedKeys } from '../../../../rules/stored-keys.ts';
import type { VideoModelCatalogEntry } from '../../../../rules/video-models.ts';
import { Button } from '../../../kit/design/button.tsx';
import { stored } from '../../../kit/stored.ts';
import { failed } from '../../forms/controls.tsx';
import type { AdminConsole } from '../../frame/console.ts';
import { type Message, openConsoleDialog, StatusLine } from '../../frame/parts.tsx';
import { request } from '../../frame/request.ts';
import { isSwitchedOn } from '../catalog.ts';

/**
 * Reads the models from the server, lets the operator swap neighbours in a dialog and saves the
 * result as a list of ids. The list that was read stays untouched beside a working copy, and
 * comparing the two tells whether there is anything to save. Drawing, moving and saving share
 * these local variables and ask for a redraw after changing them. The revision that came with the
 * list is sent back with the new order.
 */
interface OrderReply {
  models?: VideoModelCatalogEntry[];
  modelOrderSupported?: boolean;
  modelOrderRevision?: string;
}

/**
 * A failed read rejects before a dialog exists, so the caller has to report it. If the server does
 * not declare support, rows can still be moved, but the save button stays disabled.
 */
export async function openModelOrder(admin: AdminConsole, saved: (notice: string) => void): Promise<void> {
  const { models = [], modelOrderSupported, modelOrderRevision = '' } = await request<OrderReply>('/api/admin/models');
  const supported = modelOrderSupported === true;
  let order = models;
  let saving = false;
  let refusal: Message | null = null;

  // Compares the objects themselves, which works because `order` holds the very objects of
  // `models`. Moving a row down and up again therefore counts as unchanged.
  const isChanged = () => order.some((model, index) => model !== models[index]);

  function move(index: number, step: number, button: HTMLElement): void {
    // Beyond either end there is no neighbour: for the first row, index 0 with step -1 reads
    // `order[-1]`, which is undefined, and the move stops.
    const [model, neighbour] = [order[index], order[index + step]];
    if (!model || !neighbour) return;
    // `with` returns a copy, so `models` keeps the saved order. For [A, B, C] with index 1 and
    // step -1, the first call gives [A, A, C] and the second [B, A, C].
    order = order.with(index, neighbour).with(index + step, model);
    refusal = null;
    admin.redraw();
    // Moving a row takes the focus from its button. At an end of the list that button is disabled, so the other one is focused.
    queueMicrotask(() =>
      (button.matches(':enabled') ? button : button.parentElement?.querySelector<HTMLElement>(':enabled'))?.focus(),
    );
  }

  async function save(): Promise<void> {
    // While this is true, the buttons for moving and cancelling are disabled and the dialog
    // reports itself as busy.
    saving = true;
    admin.redraw();
    try {
      await request('/api/admin/models/order', {
        method: 'PUT',
        json: { ids: order.map(model => model.id), revision: modelOrderRevision },
      });
      // Gives the console the new order without another read.
      admin.data.models = order;
      // This tells the video pages that are open to load the new order.
      stored(storedKeys.modelOrderUpdated).set(String(Date.now()));
      // `dialog` is assigned further down, but this runs after a click in the dialog, when it is
      // already set.
      dialog.finish();
      admin.pageError('');
      saved('模型顺序已保存，前台刷新模型列表后生效。');
    } catch (error) {
      // The dialog stays open with the operator's order, so saving can be tried again. The next
      // move clears the message.
      refusal = failed(error, '保存失败，请重试');
    }
    saving = false;
    admin.redraw();
  }

  function row(model: VideoModelCatalogEntry, index: number): VNode {
    const name = model.name || model.id;
    // A missing `apiEnabled` counts as enabled, while 0 marks the model as not shown. This affects
    // the hint alone; such models can be moved like the others.
    const shown = !model.archived && isSwitchedOn(model) && Boolean(model.apiEnabled ?? 1);
    const mover = (label: string, step: number) => (
      <Button
        kind="quiet"
        size="s"
        aria-label={`${label} ${name}`}
        disabled={saving || !order[index + step]}
        onClick={event => move(index, step, event.currentTarget)}
      >
        {label}
      </Button>
    );
    return (
      <li key={model.id}>
        <span class="muted number position">{index + 1}</span>
        <div>
          <b>{name}</b>
          <p class="hint">
            {model.apiName || '未绑定接口'}
            {!shown && ' · 当前不在前台显示'}
          </p>
        </div>
        {mover('上移', -1)}
        {mover('下移', 1)}
      </li>
    );
  }

  function content(close: () => void) {
    const changed = isChanged();
    const state = changed ? '顺序已调整，尚未保存。' : '当前为已保存的顺序。';
    const body = (
      <>
        <div class="dialog-scroll">
          {order.length ? <ol class="line-list">{order.map(row)}</ol> : <p class="list-empty">暂无模型，请先添加模型。</p>}
        </div>
        <StatusLine message={refusal ?? { text: supported ? state : '排序服务尚未上线，可先调整查看；当前不会保存到云端。' }} />
        <div class="actions">
          <Button disabled={saving} onClick={close}>
            取消
          </Button>
          <Button kind="primary" disabled={!supported || !changed} busy={saving} onClick={save}>
            {saving ? '正在保存…' : '保存顺序'}
          </Button>
        </div>
      </>
    );
    return { title: '模型排序', line: '上移、下移调整前台显示顺序，保存后生效。新增模型排在末尾。', body };
  }

  const dialog = openConsoleDialog(admin, {
    id: 'modelOrderDialog',
    class: 'medium',
    dismiss: 'escape',
    busy: () => saving,
    unsaved: isChanged,
    content,
  });
  dialog.element.querySelector<HTMLElement>('button:enabled')?.focus();
}
