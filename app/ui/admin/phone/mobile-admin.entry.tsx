/*
 * Starts the phone console: it matches the theme to the system's, then builds a `PhoneConsole`
 * whose callback renders the page into `#phoneRoot`.
 */
import '../../kit/design/tokens.css';
import '../../kit/design/parts.css';
import './phone.css';
import { render } from 'preact';
import { installSiteDialogs } from '../../kit/site-dialogs.tsx';
import { PhonePage } from './page.tsx';
import { PhoneConsole } from './phone-console.ts';

const bright = matchMedia('(prefers-color-scheme: light)');
const followSystem = () => {
  document.documentElement.dataset.theme = bright.matches ? 'light' : 'mono';
};
bright.addEventListener('change', followSystem);
followSystem();

installSiteDialogs();
const root = document.getElementById('phoneRoot') as HTMLElement;
const preview = new URLSearchParams(location.search).get('demo') === '1';
/**
 * The callback uses `phone` before it is assigned, which works because the constructor doesn't
 * draw.
 */
const phone: PhoneConsole = new PhoneConsole(preview, () => render(<PhonePage phone={phone} />, root));
void phone.start();
