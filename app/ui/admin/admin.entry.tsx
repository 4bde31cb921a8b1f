/*
 * Draws the console into the page's root element, then calls off the start-up time limit and
 * begins restoring the administrator's sign-in.
 */
import './admin.css';
import { render } from 'preact';
import { ConsolePage } from './frame/page.tsx';
import { createSignIn } from './frame/sign-in.ts';
import { TABS } from './tabs.ts';

const root = document.getElementById('adminRoot') as HTMLElement;
const draw = () => render(<ConsolePage signIn={signIn} />, root);
const signIn = createSignIn(TABS, draw);

root.replaceChildren();
draw();
window.finishAdminBootstrap?.();
void signIn.restoreAdminSession();
