// Opened directly in the desktop window, the canvas would have neither navigation nor window buttons. So it opens the workspace,
// which shows the canvas at the same address.
import { desktop } from '../kit/desktop.ts';

if (window.top === window && desktop.release())
  location.replace(`/?canvasRoute=${encodeURIComponent(`/canvas.html${location.search}${location.hash}`)}`);
