// Opens the workbench: installs what is missing, builds what has changed, and starts the program with a simulated cloud on this
// machine. `--live` uses the configured cloud instead.
import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildFolder } from './build-folder.mjs';
import { buildIfChanged } from './built.mjs';
import { onPath, prepare } from './setup.mjs';

const root = join(import.meta.dirname, '..');
const live = process.argv.includes('--live');
const { env, platform } = process;

/**
 * Writes a new password for the virtual screen into a file that only this user can read. Without a password, every user of this
 * machine could see the window and click in it. Returns the file's path.
 */
function screenPassword() {
  const folder = mkdtempSync(join(tmpdir(), 'davedu-screen-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  const file = join(folder, 'authority');
  // The format of `xauth`: any host (0xffff, no address), any display, then the method and the password after their lengths.
  const parts = [Buffer.from('ffff00000000', 'hex'), Buffer.from('\0\x12MIT-MAGIC-COOKIE-1\0\x10', 'latin1'), randomBytes(16)];
  writeFileSync(file, Buffer.concat(parts), { mode: 0o600 });
  return file;
}

/** On Linux without a screen, starts a virtual one in memory, so that the window can open. */
async function virtualScreen() {
  if (platform !== 'linux' || env.DISPLAY || env.WAYLAND_DISPLAY) return null;
  // The programs that open windows here find the password with this variable.
  env.XAUTHORITY = screenPassword();
  const options = ['-screen', '0', '1600x1000x24', '-nolisten', 'tcp', '-auth', env.XAUTHORITY];
  const screen = spawn(onPath('Xvfb'), ['-displayfd', '3', ...options], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    // Ctrl+C must not end the screen before the window has closed. After that it is ended here.
    detached: true,
  });
  process.once('exit', () => screen.kill());
  const [number] = await Promise.race([once(screen.stdio[3], 'data'), once(screen, 'exit').then(() => [''])]);
  if (!String(number).trim()) throw new Error('This machine has no screen, and Xvfb could not make a virtual one.');
  env.DISPLAY = `:${String(number).trim()}`;
  console.log(`No screen here: the window opens on the virtual display ${env.DISPLAY}.`);
  return screen;
}

const dataFolder = () => {
  if (platform === 'win32') return env.APPDATA ?? join(homedir(), 'AppData/Roaming');
  if (platform === 'darwin') return join(homedir(), 'Library/Application Support');
  return env.XDG_CONFIG_HOME || join(homedir(), '.config');
};

function tell({ state, origin, accounts = [], password, library }) {
  if (state === 'second') return console.log('The workbench is already open; its window has come forward.');
  console.log(`\nThe workbench is open: ${origin}${live ? '' : ' (simulated on this machine; nothing costs money)'}`);
  if (accounts.length) {
    console.log(`Accounts, all with the password ${password}:`);
    for (const { username, role, balance } of accounts) console.log(`  ${username.padEnd(10)} ${role}, balance ${balance}`);
  }
  if (library) console.log(`Results are saved in: ${library}`);
  console.log('Close the window or press Ctrl+C to end.');
}

await prepare({ browser: true, display: true });
await buildIfChanged();

let program = null;
// On these signals the program saves, closes its window and ends. On Windows the console itself informs the program, and a signal
// from here would end it before it has saved.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => {
    // The virtual screen ends with the event `exit`, which a signal alone doesn't cause.
    if (!program) process.exit(1);
    if (platform !== 'win32') program.kill(signal);
  });
}
const screen = await virtualScreen();

// The simulation has its own folder, so that its data doesn't mix with a real account's data.
const simulation = join(dataFolder(), 'DaveduAI-Simulation');
// The demonstration brings its own folder and cloud.
const simulates = !live && !(env.DAVEDU_DEV === '1' && env.DAVEDU_DEMO === '1');
program = spawn(process.execPath, [join(buildFolder, 'main.cjs'), ...(simulates ? [`--user-data-dir=${simulation}`] : [])], {
  cwd: root,
  env: { ...env, ...(simulates && { DAVEDU_CLOUD: join(simulation, 'cloud') }) },
  // Without this, Ctrl+C would also reach the programs that the workbench has started, in the middle of their work.
  detached: platform !== 'win32',
  stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
});
program.on('message', tell);
const [code] = await once(program, 'exit');
screen?.kill();
process.exitCode = code ?? 1;
