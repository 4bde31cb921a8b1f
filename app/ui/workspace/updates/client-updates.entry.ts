import './updates.css';
import { startClientUpdates } from './client-updates.ts';

// If the desktop's `info` call fails, there are no update screens. An uncaught error would count as a failed start of the page.
startClientUpdates().catch(() => {});
