/*
 * Sets up projects first, then starts the canvas page and discards its result.
 */
import { installProjects } from '../kit/projects/index.ts';
import { startCanvasPage } from './page/page.tsx';

installProjects();
void startCanvasPage();
