/** Lets a program that runs under Wine use this computer's browser, which runs outside Wine. */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFile, mkdir, writeFile } from 'node:fs/promises';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { findBrowser } from '../../../app/shell/browser.ts';
import { pause } from '../../../app/rules/waits.ts';
import type { Wine } from './wine.ts';

const PLACE = 'C:\\Program Files\\Microsoft\\Edge\\Application';

interface StandInBrowser {
  /** The page of the workspace, as soon as it has loaded. */
  workspace(origin: string): Promise<Page>;
  close(): void;
}

/** Installs the stand-in browser. `program` is an executable that runs the script with the same name as itself. */
export async function installBrowser(wine: Wine, program: string): Promise<StandInBrowser> {
  // Each running browser with its debugging address, which is empty until the browser has printed
  // it.
  const running = new Map<ChildProcess, string>();
  const server = createServer(socket => {
    let head = Buffer.alloc(0);
    socket.on('error', () => {});
    // The first line is the JSON list of arguments, and may arrive in several pieces. What follows
    // it is the browser's own traffic.
    socket.on('data', function begin(part: Buffer) {
      head = Buffer.concat([head, part]);
      const end = head.indexOf('\n');
      if (end < 0) return;
      socket.off('data', begin);
      socket.pause();
      // Only the part from the drive letter on is a path: of `--x=C:\data`, just `C:\data` is
      // translated.
      const args = (JSON.parse(head.toString('utf8', 0, end)) as string[]).map(arg =>
        arg.replace(/[CZ]:\\.*/, path => wine.toHere(path)),
      );
      const extra = ['--headless=new', '--no-sandbox', '--remote-debugging-port=0'];
      // The browser reads from descriptor 3 and writes to 4, the same two that browser.cjs
      // connects to this socket.
      const child = spawn(findBrowser(), [...args, ...extra], { stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] });
      running.set(child, '');
      let said = '';
      // Searches all the text so far, because the address may be split between two pieces.
      child.stderr!.on('data', text => {
        said += text;
        running.set(child, /DevTools listening on (\S+)/.exec(said)?.[1] ?? '');
      });
      const [input, output] = [child.stdio[3] as Writable, child.stdio[4] as Readable];
      for (const stream of [input, output]) stream.on('error', () => {});
      // Bytes that came along with the first line must reach the browser before the piped rest.
      input.write(head.subarray(end + 1));
      socket.pipe(input);
      output.pipe(socket);
      // Browser and connection end together, whichever of them stops first.
      child.once('exit', () => {
        running.delete(child);
        socket.destroy();
      });
      socket.once('close', () => child.kill());
    });
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');

  // The three files must share the name `msedge`: the executable finds its script by it, and the
  // script its port file. The port is known only once the server listens.
  const folder = wine.toHere(PLACE);
  await mkdir(folder, { recursive: true });
  await copyFile(program, join(folder, 'msedge.exe'));
  await copyFile(join(import.meta.dirname, 'browser.cjs'), join(folder, 'msedge.cjs'));
  await writeFile(join(folder, 'msedge.port'), String((server.address() as AddressInfo).port));

  return {
    async workspace(origin) {
      // 600 attempts with pauses of 200 ms give the window at least two minutes to open.
      for (let attempt = 0; attempt < 600; attempt++) {
        for (const address of running.values()) {
          const browser: Browser | null = address
            ? await puppeteer.connect({ browserWSEndpoint: address, defaultViewport: null }).catch(() => null)
            : null;
          // A page that has just opened may have no address and no document yet.
          const target = browser?.targets().find(one => one.type() === 'page' && one.url().startsWith(origin));
          const page = await target?.page();
          const isReady = () => 'DaveduClientRelease' in window && document.readyState === 'complete';
          // The connection stays open for the returned page. After a failed attempt it is only
          // dropped, and the browser runs on.
          if (page && (await page.evaluate(isReady).catch(() => false))) return page;
          await browser?.disconnect();
        }
        await pause(200);
      }
      throw new Error('No window with the workspace has opened');
    },
    close() {
      for (const child of running.keys()) child.kill('SIGKILL');
      server.close();
    },
  };
}
