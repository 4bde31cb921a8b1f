/** Events by which pages and frames tell each other what happened, and the data of each. They are grouped by where they occur. */
import type { DownloadNotice } from './manual-downloads.ts';

export interface EventDetails {
  // Frame and host
  'workspace:session-end': undefined;
  'workspace:navigation': undefined;
  'workspace:visibility': { active: boolean };
  // Page
  'davedu:project-change': { project: unknown; previous: unknown; owner: string };
  'davedu:project-deleted': { projectId: string; owner: string };
  'library-changed': undefined;
  'library-project-changed': undefined;
  'recharge:open': { username: string };
  'recharge:paid': undefined;
  // Every frame
  'davedu:download-state': DownloadNotice;
  // Video page
  'rozudovu:account-updated': undefined;
  'rozudovu:models-updated': undefined;
  'rozudovu:config-message': { text: string; error: boolean };
  // Chat
  'chat:files-changed': { owner: string; scope: string };
  // Top window and frames
  'workflow:api-settings': { owner: string; purpose: string; settings: unknown };
  'workflow:image-api-settings': { owner: string; purpose: string; settings: unknown };
  // The frame element that embeds the editing page
  'editing:route': { route: string };
  'editing:state': undefined;
  'editing:local-files': undefined;
  // Documentation page
  'api-docs-ready': undefined;
  // Desktop window
  'desktop:open-local-files': undefined;
  // Web edition
  'web-video:workspace-state': unknown;
}

type EventName = keyof EventDetails;

/** An event to dispatch. Without a detail it is a plain event. */
export function pageEvent<K extends EventName>(
  name: K,
  ...detail: EventDetails[K] extends undefined ? [] : [detail: EventDetails[K]]
): Event {
  return detail.length ? new CustomEvent(name, { detail: detail[0] }) : new Event(name);
}

/** Adds a listener and returns a function that removes it. */
export function onPageEvent<K extends EventName>(
  target: EventTarget,
  name: K,
  heard: (detail: EventDetails[K]) => void,
): () => void {
  const listener = (event: Event) => heard((event as CustomEvent<EventDetails[K]>).detail);
  target.addEventListener(name, listener);
  return () => target.removeEventListener(name, listener);
}
