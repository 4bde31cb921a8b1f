// Runs in the page's own JavaScript world before any page script, and gives pages access to desktop functions.
import type { Channel, PushChannel } from '../../rules/bridges.ts';
import type { PageSettings, ToPage } from '../../shell/messages.ts';
import type { BridgeCall } from '../../shell/in-page/port.ts';
import type { DesktopBridges } from '../../ui/kit/contracts/bridges.ts';

declare const desktopSettings: PageSettings;
const settings = desktopSettings;

/**
 * This script keeps port1 for its own calls, answers and pushes. In the top frame, port2 is handed
 * over further down.
 */
const { port1: port, port2 } = new MessageChannel();
/**
 * Calls that have no answer yet, by id. An entry stays until its answer arrives, as calls have no
 * time limit.
 */
const waiting = new Map<number, { resolve(value: never): void; reject(error: Error): void }>();
const subscribers = new Map<string, Set<(value: never) => void>>();
let last = 0;

const call = <T>(channel: Channel, ...args: unknown[]): Promise<T> =>
  new Promise((resolve, reject) => {
    // The entry is stored before the message goes out, so take can find it whenever the answer
    // comes. Ids start at 1 and aren't reused while the page lives.
    waiting.set(++last, { resolve, reject });
    port.postMessage({ id: last, channel, args } satisfies BridgeCall);
  });

const subscribe = <T>(channel: PushChannel, callback: (value: T) => void): (() => void) => {
  // A new function for each call, so that one callback can subscribe twice and end each subscription separately.
  const entry = (value: T) => callback(value);
  const entries = subscribers.get(channel) ?? new Set();
  // Set.add returns the set itself, so this line stores a new set the first time and the same one
  // again later.
  subscribers.set(channel, entries.add(entry));
  return () => void entries.delete(entry);
};

function take({ data }: MessageEvent<ToPage>): void {
  if (data.type === 'push') {
    // The loop runs over a copy, so a callback may subscribe or unsubscribe during a push. One
    // added now waits for the next push.
    for (const callback of [...(subscribers.get(data.channel) ?? [])]) callback(data.value as never);
    return;
  }
  // The entry is removed before the promise settles. A second answer with the same id, or one with
  // an unknown id, finds no caller and does nothing.
  const caller = waiting.get(data.id);
  waiting.delete(data.id);
  // Only undefined counts as success: an empty error text still rejects, and a call whose handler
  // returned nothing resolves with undefined.
  if (data.error === undefined) caller?.resolve(data.value as never);
  else caller?.reject(new Error(data.error));
}

const expose = <Name extends keyof DesktopBridges>(name: Name, members: DesktopBridges[Name]): void => {
  // A property defined this way can't be reassigned or deleted, and the frozen object keeps its
  // members. Page scripts therefore can't replace a bridge.
  Object.defineProperty(window, name, { value: Object.freeze(members), enumerable: true });
};

// This stands outside the test for the top frame, so frames inside the page get it too. The
// bridges below need the port and exist in the top frame only.
if (!settings.demo) expose('DaveduReferenceProcessing', { nativePolicy: true });

if (top === window) {
  // Assigning onmessage also starts the port. With addEventListener it would need a call to
  // start().
  port.onmessage = take;
  // The target '/' delivers the message only to this page's own origin. The port is transferred,
  // not copied, and calls posted before the other side listens wait in the channel.
  postMessage('desktop-port', '/', [port2]);

  const files = 'desktop:local-files';
  expose('RozudovuLocalFiles', {
    enabled: settings.localLibrary,
    runtimeReady: settings.localLibrary,
    info: () => call(files, 'info'),
    open: () => call(files, 'open'),
    choose: () => call(files, 'choose'),
    repairEditorPaths: () => call(files, 'repair-editor-paths'),
  });
  const folders = 'desktop:project-folder';
  expose('DaveduProjectFolders', {
    default: () => call(folders, 'default'),
    choose: () => call(folders, 'choose'),
    open: id => call(folders, 'open', id),
  });
  const downloads = 'desktop:download-settings';
  expose('DaveduDownloadSettings', {
    info: () => call(downloads, 'info'),
    choose: () => call(downloads, 'choose'),
    setAsk: value => call(downloads, 'ask', value),
    open: () => call(downloads, 'open'),
    statuses: urls => call(downloads, 'statuses', urls),
    reveal: url => call(downloads, 'reveal', url),
    onNotice: callback => subscribe('desktop:download-notice', callback),
  });
  expose('DaveduVideoDownloads', { compatible: false, original: true });
  expose('DaveduClientRelease', {
    // Spreading false adds nothing, so without the setting the member doesn't exist, and pages can
    // test for it.
    info: () => call('desktop:release-info'),
    ...(settings.pageUpdates && { pageUpdates: (action: string) => call('desktop:page-updates', action) }),
    appUpdates: action => call('desktop:app-updates', action),
    ...(settings.development && {
      readDraft: () => call('desktop:release-draft', 'read'),
      saveDraft: (value: unknown) => call('desktop:release-draft', 'save', value),
    }),
  });
  expose('DaveduExternalLink', { open: url => call('desktop:open-external', url) });
  expose('DaveduInvitation', {
    read: () => call('desktop:invitation', 'read'),
    clear: code => call('desktop:invitation', 'clear', code),
    // The same channel name serves calls and pushes. They don't mix, because answers are matched
    // by id and pushes by subscriber.
    onLink: callback => subscribe('desktop:invitation', callback),
  });
  expose('DaveduPaymentCheckout', {
    open: (url, options) => call('desktop:payment-checkout', url, options),
    warm: () => call('desktop:payment-warm'),
    complete: orderId => call('desktop:payment-complete', orderId),
    onReturn: callback => subscribe('desktop:payment-return', callback),
  });
  const jianying = 'desktop:jianying';
  expose('RozudovuJianyingDesktop', {
    begin: data => call(jianying, 'begin', data),
    chunk: data => call(jianying, 'chunk', data),
    finish: token => call(jianying, 'finish', { token }),
    abort: token => call(jianying, 'abort', { token }),
  });
  expose('DaveduProtectedText', {
    read: name => call('desktop:protected-text', 'read', name),
    write: (name, text) => call('desktop:protected-text', 'write', name, text),
  });
  expose('DaveduSystemSpeech', {
    voices: () => call('desktop:speech', { action: 'voices' }),
    // The action comes after the spread, so an action inside data can't override it.
    synthesize: data => call('desktop:speech', { ...(data as object), action: 'synthesize' }),
  });
}

// Pages can't open browser windows. The main process gets the address and decides where to show it.
const openFrame = window.open;
window.open = (url, target, features) => {
  if (target && (['_self', '_top', '_parent'].includes(target) || target in window))
    return openFrame.call(window, url, target, features);
  // A relative address is resolved here, where the page's base is known: 'b?x=1' on a page at
  // /work/a becomes the full address of /work/b?x=1. The caller gets null, as when a browser
  // blocks a pop-up.
  if (url) dispatchEvent(new CustomEvent('desktop:open', { detail: new URL(url, document.baseURI).href }));
  return null;
};
