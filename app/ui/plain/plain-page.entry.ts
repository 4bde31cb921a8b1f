import './plain-page.css';
import { openPage } from '../kit/page/frame-client.ts';

// If this page's function has moved to another page, open that page in the same project.
const target = document.querySelector<HTMLAnchorElement>('#movedTo');
if (target) {
  const project = new URLSearchParams(location.search).get('project');
  if (project) target.search = new URLSearchParams({ project }).toString();
  openPage(target.pathname + target.search, { replace: true });
}
