/*
 * Loads the notice's styles and starts the download panel at once.
 */
import './download-notice.css';
import { installDownloadNotice } from './download-notice.tsx';

installDownloadNotice();
