import { startToolbox } from './toolbox.tsx';

startToolbox();
