/*
 * Starts the workspace page. It looks up the host page's fixed elements by id, hands them to
 * `startHost`, and runs every other installer once.
 */
import './workspace.css';
import { installHomeBar } from '../kit/page/home-bar.tsx';
import { installImagePreview } from '../kit/media/image-preview.tsx';
import { startHost } from './host.ts';
import { followInvitations } from './invitation.ts';
import { startRail } from './rail.tsx';
import { installWorks } from './works/index.ts';

/**
 * The type argument is only asserted, so `retry` and `back` must really be buttons on the page.
 */
const byId = <E extends HTMLElement = HTMLElement>(id: string): E => {
  const element = document.getElementById(id);
  if (!element) throw new Error(`The host page lacks ${id}`);
  return element as E;
};

installImagePreview();
installWorks();
startHost({
  views: byId('workspaceViews'),
  loading: byId('workspaceLoading'),
  error: byId('workspaceError'),
  retry: byId<HTMLButtonElement>('workspaceRetry'),
  back: byId<HTMLButtonElement>('workspaceReturn'),
});
startRail();
installHomeBar();
followInvitations();
