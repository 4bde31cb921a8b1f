// If the canvas page is opened directly in the desktop window, it has no navigation and no window buttons. So this script opens
// the workspace instead, which shows the canvas page inside it.
import { desktop } from '../kit/desktop.ts';

if (window.top === window && desktop.release())
  location.replace(`/?canvasRoute=${encodeURIComponent(`/canvas.html${location.search}${location.hash}`)}`);
