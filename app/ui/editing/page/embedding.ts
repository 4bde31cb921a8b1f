// A project's workflow page can embed this page in a frame. The address then has the ids of the project and the episode.
import { type EventDetails, pageEvent } from '../../../rules/events.ts';

export function workflowAddress(): { projectId: string; episodeId: string } {
  const query = new URLSearchParams(location.search);
  return { projectId: query.get('workflow') ?? '', episodeId: query.get('episode') ?? '' };
}

export const isEmbedded = (): boolean => workflowAddress().projectId !== '' && window.parent !== window;

export function tellEmbedder<Name extends 'editing:route' | 'editing:state' | 'editing:local-files'>(
  name: Name,
  ...detail: EventDetails[Name] extends undefined ? [] : [detail: EventDetails[Name]]
): void {
  if (isEmbedded()) window.frameElement?.dispatchEvent(pageEvent(name, ...detail));
}
