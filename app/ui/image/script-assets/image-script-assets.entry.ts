/*
 * Starts the image page as a page of its own and places script extraction in two of its elements.
 */
import { pageElement, startImagePage } from '../start.tsx';
import { startScriptAssets } from './start.tsx';

const composer = startImagePage({ embedded: false });
void startScriptAssets(composer, { assets: pageElement('imageScriptWorkspace'), free: pageElement('imageFreeWorkspace') });
