// The daily sign-in and the invitations open over the page the user is on: page, address and drafts stay as they are. There is one
// dialog in a window, whichever frame asks for it.
import './rewards-dialog.css';
import { publish } from '../publish.ts';
import { parseRoute } from '../../../rules/routes.ts';
import { DialogClose, type OpenDialog, openDialog } from '../design/dialog.tsx';
import { plainClick } from '../page/links.ts';

let shown: OpenDialog | null = null;

function openHere(address: string, opener: Element | null): boolean {
  const url = new URL(address, location.origin);
  url.searchParams.set('modal', '1');
  const title = url.searchParams.get('view') === 'invite' ? '邀请有奖' : '每日签到';
  shown?.close();
  const dialog = openDialog({
    id: 'daveduRewardsDialog',
    label: title,
    class: 'rewards-dialog',
    unsaved: false,
    body: (
      <>
        <header>
          <h2>{title}</h2>
          <DialogClose id="daveduRewardsClose" label={`关闭${title}`} onPress={() => dialog.close()} />
        </header>
        <iframe title={title} src={url.pathname + url.search} />
      </>
    ),
    onClose() {
      if (shown === dialog) shown = null;
    },
  });
  // The page in the dialog closes the element directly. The opener may belong to another frame, where `instanceof` fails.
  dialog.element.addEventListener('close', () => {
    dialog.close();
    if (opener?.isConnected && 'focus' in opener) (opener as HTMLElement).focus({ preventScroll: true });
  });
  dialog.element.querySelector<HTMLButtonElement>('.close')?.focus();
  shown = dialog;
  return true;
}

/** Opens the address over the page. Returns false if it isn't an address of the rewards page. */
function open(address: string, opener: Element | null = document.activeElement): boolean {
  if (parseRoute(address, location.href)?.key !== 'rewards') return false;
  const { href } = new URL(address, location.href);
  try {
    const outer = window.top === window ? undefined : window.top?.DaveduRewardsModal;
    if (outer) return outer.open(href, opener);
  } catch {
    // A top window of another origin can't help; the dialog opens in this page.
  }
  return openHere(href, opener);
}

export function installRewardsDialog(): void {
  publish('DaveduRewardsModal', Object.freeze({ open, close: () => shown?.close() }));
  document.addEventListener(
    'click',
    event => {
      const link = plainClick(event);
      if (!link || !open(link.href, link)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    { capture: true },
  );
}
