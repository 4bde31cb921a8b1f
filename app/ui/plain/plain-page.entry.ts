import './plain-page.css';
import { openPage } from '../kit/page/frame-client.ts';

// Pages whose work has moved lead on by themselves and keep the project.
const target = document.querySelector<HTMLAnchorElement>('#movedTo');
if (target) {
  const project = new URLSearchParams(location.search).get('project');
  if (project) target.search = new URLSearchParams({ project }).toString();
  openPage(target.pathname + target.search, { replace: true });
}
