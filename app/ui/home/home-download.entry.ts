/*
 * Publishes `notice` for the page, then refreshes the download link once.
 */
import './home.css';
import { notice } from '../../rules/notice.ts';
import { publish } from '../kit/publish.ts';
import { refreshDownload } from './refresh.ts';

publish('RozudovuNotice', notice);
void refreshDownload();
