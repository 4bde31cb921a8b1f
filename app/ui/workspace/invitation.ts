// Hands the invitation that came with the installer to the page that has the registration form.
import { isInvitationCode } from '../../rules/invitation.ts';
import { pause } from '../../rules/waits.ts';
import { eachFrame } from '../kit/frames.ts';

const LOOKS = 300;
const LOOK_MS = 100;

function readyPage(): Window | undefined {
  const ready: Window[] = [];
  eachFrame(window, page => {
    if (page.DaveduOpenInvitation && !page.document.documentElement.classList.contains('auth-checking')) ready.push(page);
  });
  return ready[0];
}

export function followInvitations(): void {
  const bridge = window.DaveduInvitation;
  if (!bridge || window.top !== window) return;
  let revision = 0;

  /** When no page gets ready, the invitation stays pending and is offered at the next start. */
  async function open(code: string): Promise<void> {
    if (!isInvitationCode(code)) return;
    const mine = ++revision;
    for (let look = 0; look < LOOKS && mine === revision; look++) {
      const page = readyPage();
      if (page) {
        if ((await page.DaveduOpenInvitation?.(code)) === 'register') window.RozudovuWorkspaceHost?.navigate('/#projects');
        return;
      }
      await pause(LOOK_MS);
    }
  }

  bridge.onLink(code => void open(code).catch(() => {}));
  bridge
    .read()
    .then(open)
    .catch(() => {});
}
