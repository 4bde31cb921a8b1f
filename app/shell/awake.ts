import { type ChildProcess, spawn } from 'node:child_process';

/** How each system keeps a computer from falling asleep for as long as a program runs; the display may go dark. */
function command(reason: string): [string, string[]] | null {
  switch (process.platform) {
    case 'darwin':
      return ['/usr/bin/caffeinate', ['-i', '-w', String(process.pid)]];
    case 'win32': {
      // ES_CONTINUOUS | ES_SYSTEM_REQUIRED holds while the thread lives; it ends with our process.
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

/** Work goes on while nobody touches the computer. Where the system offers nothing, nothing happens. */
export function keepAwake(reason: string): () => void {
  const wanted = command(reason);
  if (!wanted) return () => {};
  const child: ChildProcess = spawn(wanted[0], wanted[1], { stdio: 'ignore', windowsHide: true });
  child.on('error', () => {});
  child.unref();
  return () => void child.kill();
}
