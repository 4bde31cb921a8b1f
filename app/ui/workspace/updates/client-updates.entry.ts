import './updates.css';
import { startClientUpdates } from './client-updates.ts';

void startClientUpdates();
