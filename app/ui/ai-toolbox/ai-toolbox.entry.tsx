import { installProjects } from '../kit/projects/index.ts';
import { startToolbox } from './toolbox.tsx';

installProjects();
void startToolbox();
