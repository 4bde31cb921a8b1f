import './updates.css';
import { startClientUpdates } from './client-updates.ts';

// A desktop that doesn't say what it is gets no update screens. An error that nobody catches would count against the page.
startClientUpdates().catch(() => {});
