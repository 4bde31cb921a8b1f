import './plain-page.css';
import { openPage } from '../kit/page/frame-client.ts';

// This page's function is now on another page. Open that one, in the same project.
const target = document.querySelector<HTMLAnchorElement>('#movedTo');
if (target) {
  const project = new URLSearchParams(location.search).get('project');
  if (project) target.search = new URLSearchParams({ project }).toString();
  openPage(target.pathname + target.search, { replace: true });
}
