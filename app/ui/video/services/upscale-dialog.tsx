// What a customer can do about a video whose upscaling has failed or is unclear.
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { Button } from '../../kit/design/button.tsx';
import { type OpenDialog, openDialog } from '../../kit/design/dialog.tsx';
import { capture } from '../../kit/scope.ts';

interface UpscaleDialogOptions {
  title: string;
  /** True if a retry only asks again for the outcome of the current attempt. */
  resumes: boolean;
  /** True if the cloud no longer has the video that it would have to process. */
  expired: boolean;
  account(): string;
  retry(): Promise<unknown>;
  retried(): unknown;
}

const RESUME = {
  title: '继续核对当前任务？',
  description: '继续确认当前任务的结果，不创建新的生成任务。',
  confirmText: '继续核对',
};
const WAITING = '成片暂未就绪，可稍后重试或联系客服。';
const FAILED = '暂时无法完成操作，请稍后重试或联系客服。';
const EXPIRED = '云端视频已超过保存期限，无法重新处理，请联系客服。';
const AGAIN = { title: '重试视频处理？', description: '将重新处理当前视频，本站不额外扣除余额。', confirmText: '确认重试' };

function Status({ title, resumes, expired, account, retry, retried, close }: UpscaleDialogOptions & { close(): void }): VNode {
  const [busy, setBusy] = useState(false);
  const [failed, setFailed] = useState(false);
  const press = async () => {
    const scope = capture(account);
    setBusy(true);
    try {
      const agreed = await window.siteConfirm?.({ variant: 'notice', ...(resumes ? RESUME : AGAIN) });
      if (!agreed || !scope.current()) return;
      await retry();
      if (!scope.current()) return;
      close();
      retried();
    } catch {
      setFailed(true);
    } finally {
      setBusy(false);
    }
  };
  const isOver = expired && !resumes;
  return (
    <>
      <h2>{title}</h2>
      <p class="upscale-message" role="status">
        {isOver ? EXPIRED : failed ? FAILED : WAITING}
      </p>
      <div class="actions">
        <Button onClick={close}>关闭</Button>
        {!isOver && (
          <Button kind="primary" busy={busy} onClick={() => void press()}>
            {resumes ? '继续核对' : '重试处理'}
          </Button>
        )}
      </div>
    </>
  );
}

export function openUpscaleDialog(options: UpscaleDialogOptions): OpenDialog {
  const body = <Status {...options} close={() => dialog.close()} />;
  const dialog = openDialog({ id: 'upscaleDialog', label: options.title, unsaved: false, body });
  return dialog;
}

/** Shows the status button on a card. Removes the button if `press` is null. */
export function placeUpscaleButton(card: HTMLElement, press: (() => void) | null): void {
  const found = card.querySelector<HTMLButtonElement>('[data-upscale-result]');
  if (!press) {
    found?.remove();
    return;
  }
  const button = found ?? document.createElement('button');
  button.onclick = event => {
    event.stopPropagation();
    press();
  };
  if (found) return;
  Object.assign(button, { type: 'button', className: 'btn quiet s', textContent: '查看处理状态' });
  button.dataset.upscaleResult = '';
  (card.querySelector('.task-actions') ?? card).append(button);
}
