// The desktop program adds this script to the host page. The main process calls the checks before it restarts for an update.
import { createRestartChecks } from './restart-checks.ts';

if (window === window.top) window.DaveduUpdateRestart ??= createRestartChecks(window);
