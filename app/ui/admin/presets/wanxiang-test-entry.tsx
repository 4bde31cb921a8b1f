// No screen uses this module. Only tests and other unused modules import it.
import { render } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { desktop } from '../../kit/desktop.ts';

const ROW_ID = 'wanxiangDevTestEntry';

/** In a development build, adds a button for the local Wanxiang test above the provider form. */
export async function installWanxiangDevTestEntry(): Promise<void> {
  const release = await desktop.release()?.info();
  const form = document.getElementById('providerForm');
  if (!release?.development || release.demo || !form || document.getElementById(ROW_ID)) return;
  const row = Object.assign(document.createElement('div'), { id: ROW_ID, className: 'row' });
  const open = () => {
    fetch('/api/desktop-dev/wanxiang/open', { method: 'POST', cache: 'no-store' }).catch(() => undefined);
    draw('已请求打开万相本机测试窗口。');
  };
  const draw = (note: string) =>
    render(
      <>
        <Button onClick={open}>万相 · 本机测试</Button>
        <span class="hint">{note}</span>
      </>,
      row,
    );
  draw('开发版专用：先检查图片转换，再手动实测。');
  form.before(row);
}
