import './team-dialog.css';
import { type OpenDialog, openDialog } from '../design/dialog.tsx';

interface TeamAccessOptions {
  title?: string;
  description?: string;
  /** Says what team mode can do. If this text is empty, the line is left out. */
  note?: string;
  /** If this is false, the button has the accent colour. */
  monochrome?: boolean;
}

let open: OpenDialog | null = null;

/** Explains why team mode can't be opened. Resolves when the dialog is closed. */
export function showTeamAccessDialog({
  title = '团队模式未开通',
  description = '团队模式请联系管理员开通权限',
  note = '开通后可在团队页面管理员工、分配积分，并查看团队视频。',
  monochrome = true,
}: TeamAccessOptions = {}): Promise<void> {
  open?.close();
  return new Promise(resolve => {
    const dialog = openDialog({
      label: title,
      unsaved: false,
      body: (
        <>
          <div class="asks">
            <div class="team-mark" aria-hidden="true">
              ✦
            </div>
            <div>
              <h2>{title}</h2>
              <p>{description}</p>
              {note && <p class="note">{note}</p>}
            </div>
          </div>
          <div class="actions">
            <button type="button" class={monochrome ? 'btn' : 'btn primary'} onClick={() => dialog.close()}>
              知道了
            </button>
          </div>
        </>
      ),
      onClose() {
        if (open === dialog) open = null;
        resolve();
      },
    });
    open = dialog;
    dialog.element.querySelector<HTMLButtonElement>('.actions .btn')?.focus();
  });
}
