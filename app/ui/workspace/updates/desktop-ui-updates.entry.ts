/*
 * Publishes the update gate only in the workspace's top window.
 */
import { publish } from '../../kit/publish.ts';
import { createUiUpdateGate } from './page-update-gate.ts';

if (window === window.top && document.body.hasAttribute('data-workspace-host')) {
  publish('DaveduUiUpdateGate', createUiUpdateGate(window));
}
