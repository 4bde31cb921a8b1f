import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

export interface Ended {
  code: number | null;
  output: string;
}

export interface RunOptions {
  verbatim?: boolean;
  /** The program shows a window. Without this, Windows hides the first window that opens, even if it isn't a console. */
  shown?: boolean;
}

/** Runs a program of the system directly, without a shell. */
export function runProgram(program: string, args: string[], input = '', options: RunOptions = {}): Promise<Ended> {
  // `WINDOWID` is the terminal in which the program was started. A dialog would open over that terminal, behind our window.
  const { WINDOWID: _terminal, ...env } = process.env;
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, {
      env,
      stdio: ['pipe', 'pipe', 'ignore'],
      windowsHide: !options.shown,
      windowsVerbatimArguments: options.verbatim,
    });
    const parts: Buffer[] = [];
    child.stdout.on('data', part => parts.push(part));
    child.stdin.on('error', () => {});
    child.once('error', reject);
    child.once('close', code => resolve({ code, output: Buffer.concat(parts).toString('utf8') }));
    child.stdin.end(input);
  });
}

export const onPath = (name: string): boolean =>
  (process.env['PATH'] ?? '').split(delimiter).some(folder => folder !== '' && existsSync(join(folder, name)));

/** True if the system's locale uses UTF-8. The locale's name alone can't tell this: that locale may not be installed. */
export const knowsUtf8 = (): Promise<boolean> =>
  runProgram('locale', ['charmap']).then(
    ({ output }) => output.trim() === 'UTF-8',
    () => false,
  );

const SCRIPT_SETUP =
  '$in = (New-Object IO.StreamReader([Console]::OpenStandardInput(), [Text.Encoding]::UTF8)).ReadToEnd() | ConvertFrom-Json;' +
  'function Write-Answer($text) { $b = [Text.Encoding]::UTF8.GetBytes([string]$text); $o = [Console]::OpenStandardOutput(); $o.Write($b, 0, $b.Length); $o.Flush() };' +
  "$ErrorActionPreference = 'Stop';";

/** Runs a fixed PowerShell script, which finds its data in `$in`. The output is what the script passes to `Write-Answer`. */
export const powerShell = (script: string, data: object): Promise<Ended> => {
  const code = Buffer.from(SCRIPT_SETUP + script, 'utf16le').toString('base64');
  const args = ['-NoLogo', '-NoProfile', '-NonInteractive', '-STA', '-ExecutionPolicy', 'Bypass', '-EncodedCommand', code];
  return runProgram('powershell.exe', args, JSON.stringify(data));
};

/** Runs a fixed script for macOS, which finds its data in `data`. The output is the value that the script returns. */
export const appleScript = (script: string, data: object): Promise<Ended> =>
  runProgram('/usr/bin/osascript', [
    '-l',
    'JavaScript',
    '-e',
    `function run([text]) { const data = JSON.parse(text); ${script} }`,
    JSON.stringify(data),
  ]);
