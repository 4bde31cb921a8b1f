/*
 * Mounts the accounting page: draws once before the first read starts, then again whenever the
 * accounting object calls back; a session-end event calls its end method.
 */
import './rewards.css';
import { render } from 'preact';
import { onPageEvent } from '../../../rules/events.ts';
import { createAccounting } from './accounting.ts';
import { AccountingPage } from './page.tsx';

const root = document.getElementById('rewardAccounting') as HTMLElement;
const redraw = () => render(<AccountingPage accounting={accounting} />, root);
const accounting = createAccounting(redraw);

onPageEvent(window, 'workspace:session-end', accounting.end);
redraw();
void accounting.read();
