import './updates.css';
import { startClientUpdates } from './client-updates.ts';

// A desktop that doesn't say what it is gets no update screens. An uncaught error would count as a failed start of the page.
startClientUpdates().catch(() => {});
