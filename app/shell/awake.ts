import { type ChildProcess, spawn } from 'node:child_process';

/** The system's command that keeps the computer awake while this program runs. The display may still turn off. */
function command(reason: string): [string, string[]] | null {
  switch (process.platform) {
    case 'darwin':
      return ['/usr/bin/caffeinate', ['-i', '-w', String(process.pid)]];
    case 'win32': {
      // ES_CONTINUOUS | ES_SYSTEM_REQUIRED applies until this script ends, and the script ends with our process.
      const script = [
        `$t = Add-Type -PassThru -Name Awake -Namespace Davedu -MemberDefinition '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);'`,
        '[void]$t::SetThreadExecutionState(2147483649)',
        `Wait-Process -Id ${process.pid}`,
      ].join('; ');
      return ['powershell.exe', ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', script]];
    }
    case 'linux':
      return [
        'systemd-inhibit',
        ['--what=sleep:idle', '--who=DaveduAI', `--why=${reason}`, 'tail', `--pid=${process.pid}`, '-f', '/dev/null'],
      ];
    default:
      return null;
  }
}

/** Keeps the computer awake until the returned function is called. Does nothing on systems without a command for it. */
export function keepAwake(reason: string): () => void {
  const wanted = command(reason);
  if (!wanted) return () => {};
  const child: ChildProcess = spawn(wanted[0], wanted[1], { stdio: 'ignore', windowsHide: true });
  child.on('error', () => {});
  child.unref();
  return () => void child.kill();
}
