// As the desktop window's own document the canvas would have neither navigation nor window controls: it goes back into the
// workspace, at the same address.
import { desktop } from '../kit/desktop.ts';

if (window.top === window && desktop.release())
  location.replace(`/?canvasRoute=${encodeURIComponent(`/canvas.html${location.search}${location.hash}`)}`);
