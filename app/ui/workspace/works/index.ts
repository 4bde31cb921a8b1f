// The works center and the list of local files are dialogs of the host page, so they can open over any page. Their code is loaded
// when they are first opened.
import './works.css';
import { onPageEvent } from '../../../rules/events.ts';
import { desktop, localMode } from '../../kit/desktop.ts';
import { publish } from '../../kit/publish.ts';

export function installWorks(): void {
  if (!desktop.files()) return;
  onPageEvent(window, 'desktop:open-local-files', async () => (await import('./local-files/dialog.tsx')).openLocalFiles());
  if (!localMode()) return;
  publish('DaveduLocalResults', {
    async open(trigger, options) {
      const opener = trigger ?? document.activeElement;
      await (await import('./opening.tsx')).openWorksCenter(opener, options);
    },
  });
}
