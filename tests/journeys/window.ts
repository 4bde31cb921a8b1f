/*
 * Takes one signed-in app through nine checks, one after the other, in the same window. The checks
 * act inside the page or through the keyboard, then look for the effect elsewhere: in the
 * addresses handed to the desktop, in files on the disk, in the log of the test cloud, or in the
 * process output. Because they share `app`, each check has to leave the workspace usable for the
 * next one. The last check leaves the exit question open, so nothing can follow it without closing
 * that first.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { App } from '../harness.ts';
import type { Journey, JourneyTools } from '../journey.ts';

const HOSTILE_PATH = '/api/hostile';
/**
 * The script marks `top` and not its own window. If it ever ran inside an iframe, the mark would
 * show up in the host page, which is where `repliesOfTheCloudNeverRun` looks for it.
 */
const HOSTILE_PAGE = '<script>top.hasRun = true</script><p>hostile';
/**
 * The file has to be much larger than one chunk. Otherwise the first read could already finish the
 * transfer, and there would be nothing left to cancel.
 */
const LARGE_FILE = '/media-runtime/ffmpeg-core.0.bin';

export default {
  title: 'The window finds its way back to the workspace, asks before it opens other sites, and saves files in the chosen folder',
  async run(tools) {
    const app = await tools.start({
      as: 'demo',
      // Sits between the app and the test cloud: a URL that ends with the hostile path gets an
      // HTML page, and every other request goes on to `cloud` unchanged.
      between: async (request, cloud) =>
        request.url.endsWith(HOSTILE_PATH)
          ? new Response(HOSTILE_PAGE, { headers: { 'Content-Type': 'text/html' } })
          : cloud(request),
    });
    await repliesGivenUpCostNothing(app, tools);
    await linksLeaveByTheBrowser(app, tools);
    await filesLandOnTheDisk(app, tools);
    await keysBelongToTheWindow(app, tools);
    await reloadsAreNotAskedAbout(app, tools);
    await bridgesAnswerTheWorkspaceAlone(app, tools);
    await pagesGetNoMoreThanTheyNeed(app, tools);
    await repliesOfTheCloudNeverRun(app, tools);
    await everyDocumentLeadsBack(app, tools);
  },
} satisfies Journey;

/** Pages cancel what they are still loading when the user leaves them or closes a list. That must not block later requests. */
async function repliesGivenUpCostNothing(app: App, { tell }: JourneyTools) {
  const times = 300;
  await app.page.evaluate(
    async (path, times) => {
      // Waits for the first chunk before it aborts, so that the cancel hits a transfer that is
      // already running and not a request that was never sent.
      const giveUp = async () => {
        const leaving = new AbortController();
        const reader = (await fetch(path, { signal: leaving.signal })).body?.getReader();
        await reader?.read();
        leaving.abort();
      };
      // Ten cancelled downloads run side by side in each round: `done` goes 0, 10, … 290, which
      // makes 30 rounds and 300 replies. `path` and `times` come in as arguments because the
      // function runs in the page and can't see the constants of this module.
      for (let done = 0; done < times; done += 10) await Promise.all(Array.from({ length: 10 }, giveUp));
    },
    LARGE_FILE,
    times,
  );
  assert.equal((await app.request('GET', '/auth/me')).status, 200);
  tell(`${times} large replies were cancelled half-way, and the next request was answered`);
}

/**
 * Clicks a link that exists just for the moment of the click. The attributes are assigned as DOM
 * properties, so `href`, `target` and `download` act as they would in markup.
 */
const follow = (app: App, attributes: Record<string, string>) =>
  app.page.evaluate(properties => {
    const link = Object.assign(document.createElement('a'), properties);
    document.body.append(link);
    link.click();
    link.remove();
  }, attributes);

/**
 * Answers the open question and returns once the dialog is gone, so the next step can't mistake
 * the old question for a new one. It waits for the button to be enabled, because a click on a
 * disabled button does nothing.
 */
const answer = async (app: App, which: 'accept' | 'cancel') => {
  const button = await app.page.waitForSelector(`#siteConfirmDialog[open] [data-answer=${which}]:not([disabled])`);
  await button?.evaluate(one => (one as HTMLElement).click());
  // Accepting may reload the page, and then this check fails.
  await app.until(() => app.page.evaluate(() => !document.querySelector('#siteConfirmDialog[open]')).catch(() => false));
};

/** Repeats `act` until a question opens. The main process ignores a new question until it has the answer to the last one. */
const repeatUntilAsked = (app: App, act: () => Promise<unknown>) =>
  app.until(async () => {
    await act();
    // No question within 500 ms counts as "not yet" and leads to another `act`. So `act` may run
    // several times and must be harmless to repeat.
    return app.page.waitForSelector('#siteConfirmDialog[open]', { timeout: 500 }).then(Boolean, () => false);
  });

async function linksLeaveByTheBrowser(app: App, { tell }: JourneyTools) {
  const before = app.page.url();
  // This question is answered with no, so the address must be missing from the list of opened
  // sites that is compared below.
  await follow(app, { href: 'https://elsewhere.example/a?b=1' });
  await answer(app, 'cancel');
  await repeatUntilAsked(app, () => follow(app, { href: 'https://elsewhere.example/new', target: '_blank' }));
  await answer(app, 'accept');
  await repeatUntilAsked(app, () => app.page.evaluate(() => void window.open('https://elsewhere.example/script')));
  await answer(app, 'accept');
  await app.until(() => app.desktop.opened().length === 2);
  assert.deepEqual(app.desktop.opened(), ['https://elsewhere.example/new', 'https://elsewhere.example/script']);

  // The program's scripts in the page don't stop a frame from loading another site. The main process must refuse the request.
  await app.page.evaluate(() => {
    const frame = Object.assign(document.createElement('iframe'), { id: 'foreign', src: 'https://elsewhere.example/frame' });
    document.body.append(frame);
  });
  // The page's own scripts don't stop a form from opening a window. The program must close that window immediately.
  const windows = await app.browser.target().createCDPSession();
  let closed = false;
  // The listener is in place before discovery starts and before the form is sent, so even a window
  // that closes at once is noticed. The filter limits the events to pages, which keeps the end of
  // some other target from setting `closed`.
  windows.on('Target.targetDestroyed', () => (closed = true));
  await windows.send('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] });
  await app.page.evaluate(() => {
    const form = Object.assign(document.createElement('form'), { action: '/workspace.html', target: '_blank' });
    document.body.appendChild(form).submit();
  });
  await app.until(() => closed);
  // The checks that follow are about things that must not be there. The pause gives a late frame
  // or window time to appear, so they don't pass merely because they ran too early.
  await app.page.evaluate(() => new Promise(done => setTimeout(done, 300)));
  assert.ok(!app.page.frames().some(frame => frame.url().includes('elsewhere')));
  assert.equal((await app.browser.pages()).length, 1);
  assert.equal(app.page.url(), before);
  assert.equal(app.cloud.log.find({ path: '/frame' }).length, 0);
  tell('links to other sites opened in the system browser, and only after the user agreed');
}

async function filesLandOnTheDisk(app: App, { tell }: JourneyTools) {
  const folder = join(app.home, 'Downloads');
  await app.page.evaluate(() => window.DaveduDownloadSettings?.info());
  // The answer must be ready before the first download. It names the home folder itself, so files
  // are expected directly in `app.home`, and `Downloads` must stay empty or absent.
  app.desktop.answer('选择下载文件夹', app.home);
  await app.page.evaluate(() => {
    const address = URL.createObjectURL(new Blob(['made by the page']));
    // The suggested name holds a slash and a colon. `a/b:c.txt` is expected on the disk as
    // `b_c.txt`: the part before the slash is dropped and the colon becomes an underscore. The
    // blob's address is revoked right after the click, and the file must still arrive with its
    // content.
    const link = Object.assign(document.createElement('a'), { href: address, download: 'a/b:c.txt' });
    link.click();
    URL.revokeObjectURL(address);
  });
  const saved = join(app.home, 'b_c.txt');
  // A file can be listed before its content is written, so the name alone is not enough to go on.
  await app.until(() => readdirSync(app.home).includes('b_c.txt') && readFileSync(saved, 'utf8') !== '');
  assert.equal(readFileSync(saved, 'utf8'), 'made by the page');

  await follow(app, { href: '/playful-davedu.svg', download: 'mascot.svg' });
  const mascot = join(app.home, 'mascot.svg');
  await app.until(() => readdirSync(app.home).includes('mascot.svg') && readFileSync(mascot).length > 0);
  // The closing tag at the very end shows that the file was not cut short.
  assert.match(readFileSync(mascot, 'utf8'), /<\/svg>\s*$/);
  assert.ok(!readdirSync(app.home).includes('Downloads') || !readdirSync(folder).length);
  tell('a file that the page made and a file behind a link both reached the chosen folder, whole');
}

async function keysBelongToTheWindow(app: App, { tell }: JourneyTools) {
  // Zoom is read from the inline style of the root element. An unset style is an empty string,
  // which counts as 1.
  const zoom = () => app.page.evaluate(() => Number(document.documentElement.style.zoom || 1));
  const press = async (key: '=' | '-' | '0') => {
    await app.page.keyboard.down('Control');
    await app.page.keyboard.press(key);
    await app.page.keyboard.up('Control');
  };
  // Each level multiplies by 1.2. Without a limit, eight presses would give about 4.3; the
  // expected value is 1.2 ** 3 = 1.728. The tolerance allows for rounding in the style text.
  for (let times = 0; times < 8; times++) await press('=');
  await app.until(async () => Math.abs((await zoom()) - 1.2 ** 3) < 0.001);
  await press('0');
  await app.until(async () => (await zoom()) === 1);

  // A reload replaces the window object and the mark with it, so `stays` tells whether the
  // document is still the same one.
  await app.page.evaluate(() => Object.assign(window, { stays: true }));
  // Two presses in a row must be settled by a single cancel, and the page must not have reloaded.
  await app.page.keyboard.press('F5');
  await app.page.keyboard.press('F5');
  await answer(app, 'cancel');
  assert.equal(await app.page.evaluate(() => 'stays' in window), true);
  await repeatUntilAsked(app, () => app.page.keyboard.press('F5'));
  await answer(app, 'accept');
  await app.page.waitForFunction(() => !('stays' in window) && document.readyState === 'complete');
  tell('eight steps of zoom stopped at the third level; F5 reloaded only after a yes');
}

async function reloadsAreNotAskedAbout(app: App, { tell }: JourneyTools) {
  const { identifier } = await app.page.evaluateOnNewDocument(() => {
    // Runs at the load of every new top document; the check for `top` keeps frames from counting.
    // The counter lives in `sessionStorage` because that survives a reload. `app.reload()` gives
    // load 1, the page then reloads itself after loads 1, 2 and 3, and load 4 stops the chain.
    const count = () => {
      sessionStorage['loads'] = Number(sessionStorage['loads'] ?? 0) + 1;
      if (sessionStorage['loads'] !== '4') location.reload();
    };
    if (top === window) addEventListener('load', count);
  });
  await app.reload();
  await app.page.waitForFunction(() => sessionStorage['loads'] === '4' && document.readyState === 'complete');
  // The script must go before the next check. A fifth load would count to 5, which is not 4, and
  // the page would reload without end.
  await app.page.removeScriptToEvaluateOnNewDocument(identifier);
  tell('the page reloaded itself three times in a row, and came back each time');
}

async function bridgesAnswerTheWorkspaceAlone(app: App, { tell }: JourneyTools) {
  const info = await app.page.evaluate(() => window.DaveduClientRelease?.info());
  assert.equal(info?.platform, 'linux');
  // The rejection is turned into its message inside the page, because a rejected promise would
  // make `evaluate` throw here. Electron puts the part about the remote method in front of the
  // handler's own error.
  const refused = await app.page.evaluate(() =>
    window.DaveduExternalLink?.open('mailto:somebody@elsewhere.example').catch((error: Error) => error.message),
  );
  assert.equal(refused, "Error invoking remote method 'desktop:open-external': Error: 不允许的外部链接");
  // Without a key store, the program's encryption key lies in a file next to the texts and can't protect them. So the program
  // must refuse to store a secret.
  assert.equal(await app.page.evaluate(() => window.DaveduProtectedText?.write('keys', '{"id":"secret-value"}')), false);
  assert.equal(await app.page.evaluate(() => window.DaveduProtectedText?.read('keys')), '');

  const video = await app.frame('video');
  assert.equal(await video.evaluate(() => 'DaveduClientRelease' in window), false);
  // The frame has no bridge of its own, but it shares the host's origin and can reach the host's
  // bridge. `top` and `parent` must lead to the same object.
  assert.equal(await video.evaluate(() => window.top?.DaveduClientRelease === window.parent.DaveduClientRelease), true);
  tell('the bridges answered the host page, refused a mail link, and kept no secret without a key store');
}

async function pagesGetNoMoreThanTheyNeed(app: App, { tell }: JourneyTools) {
  const rights = await app.page.evaluate(async () => {
    const state = async (name: string) => (await navigator.permissions.query({ name: name as PermissionName })).state;
    const names = ['geolocation', 'notifications', 'camera', 'microphone', 'clipboard-read', 'midi', 'window-management'];
    return {
      refused: await Promise.all(names.map(state)),
      kept: await navigator.storage.persist(),
    };
  });
  // The set folds the seven states into one value, so a single `prompt` or `granted` among them
  // makes the comparison fail.
  assert.deepEqual(new Set(rights.refused), new Set(['denied']));
  assert.equal(rights.kept, true);
  tell('camera, microphone, position and clipboard are refused without a question; lasting storage is granted');
}

async function repliesOfTheCloudNeverRun(app: App, { tell }: JourneyTools) {
  const hasRun = await app.page.evaluate(async src => {
    const frame = document.body.appendChild(Object.assign(document.createElement('iframe'), { src }));
    // The check must wait for the load, or the script would not yet have had its chance to run.
    await new Promise(loaded => frame.addEventListener('load', loaded));
    frame.remove();
    return 'hasRun' in window;
  }, HOSTILE_PATH);
  assert.equal(hasRun, false);

  // Node.js starts its inspector on this signal by default and reports it in its output. The two
  // requests give the process time to react before the output is searched.
  app.process.kill('SIGUSR1');
  await app.request('GET', '/auth/me');
  await app.request('GET', '/auth/me');
  assert.doesNotMatch(app.output, /debugger|inspector/i);
  tell('an HTML page in a reply of the cloud ran no script, and a signal opened no debugger');
}

async function everyDocumentLeadsBack(app: App, { tell }: JourneyTools) {
  const session = await app.page.createCDPSession();
  const close = () => session.send('Page.close');
  const isWorkspace = () => app.page.evaluate(() => 'RozudovuWorkspaceHost' in window && document.readyState === 'complete');
  // Two foreign documents times three ways back make six round trips.
  const ways = [() => app.page.keyboard.press('Escape'), () => app.page.keyboard.press('F5'), close];
  for (const href of ['/no-such-page', HOSTILE_PATH]) {
    for (const wayBack of ways) {
      // The wait for the navigation starts together with the click. Started afterwards, it could
      // miss a fast navigation and hang.
      await Promise.all([app.page.waitForNavigation(), follow(app, { href })]);
      assert.equal(await isWorkspace(), false);
      await app.page.mouse.click(5, 5);
      await Promise.all([app.page.waitForNavigation(), wayBack()]);
      // While the document is being replaced, `evaluate` can throw. That counts as "not there
      // yet".
      await app.until(() => isWorkspace().catch(() => false));
    }
  }
  // The missing page was opened on purpose, and the browser asks for an icon for the tab of an error document.
  const missing = new Set(app.faults.splice(0));
  // `splice(0)` also emptied `app.faults`, so these expected faults don't stay in the list. The
  // page was missing three times, but the set keeps one entry.
  missing.delete('/favicon.ico is missing.');
  assert.deepEqual([...missing], ['/no-such-page is missing.']);
  tell('Escape, F5 and the close button led back to the workspace from an error page and from a reply of the cloud');

  // Do what a middle click on a link does.
  await follow(app, { href: '#elsewhere', target: '_blank' });
  // The fragment must change in this very page, although the link asked for a new window.
  await app.page.waitForFunction(() => location.hash === '#elsewhere');
  await app.request('GET', '/auth/me');
  await close();
  await app.page.waitForSelector('.desktop-exit-modal[open]');
  tell('after a link that changed only the fragment, the close button still asked');
}
