// The page that an invitation link opens, in any browser. It downloads a client that contains the inviter's code.
import './invite.css';
import { isInvitationCode } from '../../rules/invitation.ts';

async function download(address: string): Promise<string> {
  try {
    // Asks for the headers only, so that a refusal can be explained on this page before the
    // browser is sent to the address. After 15 seconds the request is aborted and ends in the
    // `catch`.
    const { ok, status } = await fetch(address, { method: 'HEAD', cache: 'no-store', signal: AbortSignal.timeout(15_000) });
    if (!ok) return status === 404 ? '下载链接已失效，请联系发送者重新获取。' : '新版客户端正在准备，请稍后重试。';
    Object.assign(document.createElement('a'), { href: address, download: '' }).click();
    return '下载已开始。安装后打开客户端注册即可。';
  } catch {
    return '下载暂不可用，请稍后重试。';
  }
}

const code = new URLSearchParams(location.search).get('ref');
const button = document.querySelector<HTMLButtonElement>('#inviteDownload');
const status = document.getElementById('inviteStatus');
if (button && status) {
  // A disabled button receives no clicks, so the address below is built only from a code that
  // passed this check.
  button.disabled = !isInvitationCode(code);
  status.textContent = button.disabled ? '下载链接无效，请联系发送者重新获取。' : 'Windows 10 / 11 · 64 位';
  button.addEventListener('click', async () => {
    // Stays disabled until the check ends, so impatient clicks don't start several downloads.
    button.disabled = true;
    status.textContent = '正在准备下载…';
    status.textContent = await download(`/api/invitations/download?ref=${code}`);
    button.disabled = false;
  });
}
