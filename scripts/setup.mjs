// Installs what the program needs and the machine lacks, such as its packages and a browser for the window.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { provideFaceModel } from './face-network.mjs';
import { provideNode22 } from './node-22.mjs';

const root = join(import.meta.dirname, '..');

const lockedPackages = file => {
  try {
    return JSON.parse(readFileSync(join(root, file), 'utf8')).packages ?? {};
  } catch {
    return {};
  }
};

/** Packages that aren't installed in the locked version. Optional ones don't count: npm leaves out those for other systems. */
function missingPackages() {
  const installed = lockedPackages('node_modules/.package-lock.json');
  return Object.entries(lockedPackages('package-lock.json'))
    .filter(([path, { version, optional }]) => path && !optional && installed[path]?.version !== version)
    .map(([path]) => path.replace(/^.*node_modules\//, ''));
}

function packages() {
  const missing = missingPackages();
  if (!missing.length) return;
  console.log('Installing packages …');
  // If the folder exists, only add what is missing: another program may be running from it.
  const command = existsSync(join(root, 'node_modules')) ? ['install', '--no-save'] : ['ci'];
  const options = { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' };
  const { status } = spawnSync('npm', [...command, '--no-audit', '--no-fund', '--loglevel=error'], options);
  if (status !== 0)
    throw new Error(`npm could not install the packages (${missing.slice(0, 5).join(', ')} …). Is there a network?`);
}

export const onPath = name =>
  (process.env.PATH ?? '')
    .split(delimiter)
    .map(folder => join(folder, name))
    .find(file => existsSync(file)) ?? '';

const BROWSER_NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge-stable',
  'microsoft-edge',
];

/**
 * Debian keeps the languages of its browser in a package of their own; without it the browser's bubbles and dialogs are English.
 */
const lacksChinese = () => {
  const languages = '/usr/lib/chromium/locales';
  return existsSync(languages) && !existsSync(join(languages, 'zh-CN.pak'));
};

/** The program reaches the desktop's key ring with `secret-tool`. On a system without a key ring, the tool isn't needed. */
const lacksKeyRingTool = () => existsSync('/usr/share/dbus-1/services/org.freedesktop.secrets.service') && !onPath('secret-tool');

const INSTALL = ['apt-get', 'install', '-y', '--no-install-recommends'];

/** Installs packages of the system. Returns false if we don't have the right to do that, or if it fails. */
function installPackages(names, { update = false } = {}) {
  const rights = process.getuid?.() === 0 ? [] : ['sudo', '-n'];
  if (!onPath('apt-get') || (rights.length && spawnSync('sudo', ['-n', 'true'], { stdio: 'ignore' }).status !== 0)) return false;
  console.log(`Installing ${names.join(', ')} …`);
  const run = ([program, ...args]) =>
    spawnSync(program, args, {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    }).status === 0;
  if (update) run([...rights, 'apt-get', 'update']);
  return run([...rights, ...INSTALL, ...names]);
}

/** On Linux, installs the missing programs from the system's packages. Without the right to do that, says what to install. */
function installMissingPrograms(needs) {
  if (process.platform !== 'linux') return;
  const screen = process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
  const missing = [];
  if (needs.browser && !process.env.DAVEDU_BROWSER && !BROWSER_NAMES.some(onPath)) missing.push('chromium', 'fonts-noto-cjk');
  if (needs.display && !screen && !onPath('Xvfb')) missing.push('xvfb');
  // These programs show the folder choosers and message boxes.
  if (needs.display && !onPath('zenity') && !onPath('kdialog')) missing.push('zenity');
  if (needs.installers && !onPath('makensis')) missing.push('nsis');
  if (needs.wine && !onPath('wine')) missing.push('wine', 'wine64');
  if (needs.wine && !onPath('ld')) missing.push('binutils');
  if (missing.length && !installPackages(missing, { update: true })) {
    const command = onPath('apt-get') ? `Install them and start again:\n  sudo ${[...INSTALL, ...missing].join(' ')}` : '';
    throw new Error(`This machine lacks ${missing.join(', ')}. ${command || 'Please install that and start again.'}`);
  }
  // The program also runs without these packages, so a failure here isn't an error.
  if (needs.display && lacksChinese()) installPackages(['chromium-l10n']);
  if (needs.display && lacksKeyRingTool() && !installPackages(['libsecret-tools'])) {
    console.log(
      "API keys can't be kept on this computer without secret-tool; on Debian and Ubuntu: sudo apt-get install libsecret-tools",
    );
  }
}

/**
 * Installs what `needs` asks for and the machine lacks. If that fails, it prints a plain message and ends the process.
 * @param {{browser?: boolean, display?: boolean, node22?: boolean, installers?: boolean, wine?: boolean}} needs
 */
export async function prepare(needs = {}) {
  try {
    // Do this first, so that nobody waits for the packages and is then told that a program is missing.
    installMissingPrograms(needs);
    packages();
    await provideFaceModel();
    if (needs.node22) await provideNode22();
  } catch (error) {
    console.error(error.message);
    process.exit(1);
  }
}
