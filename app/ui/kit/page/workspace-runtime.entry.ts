// What the workspace's pages load before their own scripts. The connection to the workspace takes over history and links, so no
// page script may run before it.
import '../design/tokens.css';
import '../design/parts.css';
import '../design/chrome.css';
import '../motion/motion.css';
import { publish } from '../publish.ts';
import { notice } from '../../../rules/notice.ts';
import { installMotion } from '../motion/motion.ts';
import { installModelEyeMaskPolicy } from './eye-mask-policy.ts';
import { installNumberFields } from './number-fields.ts';
import { installPageRuntime } from './page-runtime.ts';
import { installSiteDialogs } from '../site-dialogs.tsx';

publish('RozudovuNotice', notice);
installPageRuntime();
installModelEyeMaskPolicy();
installSiteDialogs();
installMotion();
installNumberFields();
