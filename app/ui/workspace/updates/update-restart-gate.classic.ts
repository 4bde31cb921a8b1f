// Added to the host page by the desktop, whose main process calls it before a restart.
import { createRestartChecks } from './restart-checks.ts';

if (window === window.top) window.DaveduUpdateRestart ??= createRestartChecks(window);
