/*
 * Loading this module is enough to install the theme.
 */
import { installTheme } from './theme.ts';

installTheme();
