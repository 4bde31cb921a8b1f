import { openPage } from '../kit/page/frame-client.ts';
import { startImagePage } from './start.tsx';

const embedded = new URLSearchParams(location.search).has('studioEmbed');

/** Script assets used to be made on this page. Their old addresses now open the script workbench. */
function redirectOldAddress(): boolean {
  const { search, hash } = location;
  if (embedded || !(new URLSearchParams(search).has('extract') || hash === '#assets')) return false;
  openPage(`/novel-script.html${search}`, { replace: true });
  return true;
}

// The workspace keeps this frame and may give it another address later.
let started = false;
function follow(): void {
  if (redirectOldAddress() || started) return;
  started = true;
  startImagePage({ embedded });
}
window.addEventListener('popstate', follow);
follow();
