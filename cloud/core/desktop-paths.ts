import { Refusal } from './http.ts';

type Test = (method: string, url: URL) => boolean;

const write = (method: string) => method !== 'GET' && method !== 'HEAD';
const ofDesktop = (url: URL) => url.searchParams.get('storage') === 'local' || url.searchParams.get('thumbnail') === '1';

/**
 * Requests that the desktop program answers or refuses itself. One that arrives here shows a fault in the program, so it is
 * refused.
 */
const desktopRequests: [RegExp, Test][] = [
  [/^\/api\/(?:desktop-local|desktop-storage|desktop|desktop-dev)\//, () => true],
  [/^\/api\/library\/assets$/, (method, url) => ofDesktop(url) || (write(method) && url.searchParams.get('storage') !== 'cloud')],
  [/^\/api\/library\/assets\/./, (method, url) => write(method) || ofDesktop(url)],
  [/^\/api\/library\/projects(?:\/|$)/, (method, url) => write(method) || ofDesktop(url)],
  [/^\/api\/library\/workflow\/./, method => write(method)],
  [/^\/api\/(?:skill-market|subsites)/, () => true],
  [/^\/api\/admin\/balances\/reset$/, () => true],
  [/^\/api\/user\/video-upscales\/(?:options|sources|upload|[^/]+\/(?:quote|create))$/, () => true],
];

/** True for a picture upload from a page without a library on the disk. With a library, the page sends `inLibrary`. */
export const isPictureUpload = (body: Record<string, unknown>): boolean =>
  body.inLibrary === undefined && String(body.dataUrl).startsWith('data:image/');

export function refuseDesktopRequests(method: string, url: URL, body: Record<string, unknown>): void {
  if (method === 'POST' && url.pathname === '/api/library/assets' && isPictureUpload(body)) return;
  if (desktopRequests.some(([path, test]) => path.test(url.pathname) && test(method, url)))
    throw new Refusal(501, `此接口由桌面端处理：${url.pathname}`, { code: 'answered_by_the_desktop' });
}
