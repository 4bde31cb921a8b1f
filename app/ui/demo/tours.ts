// The tours of the demonstration. Each opens a page of the workbench. Some also add sample content, but text that the user has
// typed isn't overwritten.
import { request } from '../kit/request.ts';
import { importSampleClips, until } from './clips.ts';

const PROJECT = 'demo-starlight';

export const shownFrame = (): HTMLIFrameElement | null =>
  document.querySelector<HTMLIFrameElement>('.workspace-view[data-active="true"]');
const shownPage = (): Window | null => shownFrame()?.contentWindow ?? null;

/** Opens a page in the workspace and resolves with its window. */
async function openTour(address: string): Promise<Window> {
  const wanted = new URL(address, location.origin);
  // The shown page may not have published its workspace object yet, so this polls for it. `until`
  // gives up with an error after 30 seconds.
  const workspace = await until(() => shownPage()?.RozudovuWorkspace);
  workspace.navigate(wanted.pathname + wanted.search + wanted.hash);
  return until(() => {
    const page = shownPage();
    // After `navigate` the frame can still show the previous page, so a loaded document isn't
    // enough and the address must match as well. The hash is left out of the comparison: for
    // `/?project=demo-starlight#generate`, only `/?project=demo-starlight` has to match.
    if (page?.document.readyState !== 'complete') return null;
    return page.location.pathname + page.location.search === wanted.pathname + wanted.search && page;
  });
}

/**
 * Waits until the element exists and `ready` accepts it. The selector is looked up again at each
 * attempt, so an element that the page replaces meanwhile is no problem.
 */
async function find<E extends HTMLElement>(page: Window, selector: string, ready = (_: E) => true): Promise<E> {
  return until(() => {
    const element = page.document.querySelector<E>(selector);
    return element && ready(element) && element;
  });
}

async function fill(page: Window, selector: string, text: string): Promise<void> {
  const field = await find<HTMLElement & { value?: string }>(page, selector);
  // An editable element has no `value`, so its text content is checked instead. In an input, even
  // a single space counts as the user's text.
  if ((field.value ?? '') !== '' || field.textContent.trim()) return;
  if (field.isContentEditable) field.textContent = text;
  else field.value = text;
  // Setting a value from a script fires no events, so the page wouldn't notice the text. They
  // bubble so that listeners on ancestors receive them too.
  for (const name of ['input', 'change']) field.dispatchEvent(new Event(name, { bubbles: true }));
}

/** Shows the first episode, or fills in the sample text if there is none. The page accepts a text only with an art style. */
async function openSampleScript(page: Window, script: string): Promise<void> {
  const intake = await find<HTMLButtonElement>(page, '#studioScript');
  // Looked up once, without waiting, and only after the intake button has appeared.
  const first = page.document.querySelector<HTMLElement>('.episode');
  if (first) return first.click();
  // A disabled button ignores `click()`, so the first available style is chosen and the next line
  // waits for the page to enable the button.
  if (intake.disabled) (await find(page, '#studioStylePanel [aria-pressed]:enabled')).click();
  await until(() => !intake.disabled);
  intake.click();
  await fill(page, '#novelSource:enabled', script);
}

export interface Tour {
  key: string;
  title: string;
  text: string;
  start(script: string): Promise<unknown>;
}

export const tours: readonly Tour[] = [
  {
    key: 'workflow',
    title: '剧本 → 分镜 → 成片',
    text: '示例剧本已准备好，体验完整五步制作流程。',
    start: async script => openSampleScript(await openTour(`/novel-script.html?project=${PROJECT}`), script),
  },
  {
    key: 'video',
    title: '视频生成与任务队列',
    text: '提交、查看进度、播放样片、下载与重试。',
    // Uses only the script's first paragraph: "A", a blank line and "B" give "A".
    start: async script =>
      fill(await openTour(`/?project=${PROJECT}#generate`), '#editor', script.split(/\n\s*\n/)[0]?.trim() ?? ''),
  },
  {
    key: 'image',
    title: 'AI 生图',
    text: '填写提示词、选尺寸、批量生成并存入资产库。',
    // The selector matches only inside an element with `data-has-draft`, so nothing is filled in
    // before the page has set that attribute.
    start: async () =>
      fill(
        await openTour(`/image.html?project=${PROJECT}`),
        '[data-has-draft] #imagePrompt',
        'Davedu抱着星星灯，走进薄荷色森林。圆润可爱的三维动画，梦幻星光。',
      ),
  },
  {
    key: 'assets',
    title: '剧本资产与参考图',
    text: '提取人物、场景和道具，体验编辑、配图与归档。',
    start: async () => (await find(await openTour(`/novel-script.html?project=${PROJECT}`), '[data-category="all"]')).click(),
  },
  {
    key: 'editing',
    title: '自动剪辑',
    text: '自动载入三段样片，试试分析、时间线和导出。',
    start: async () => importSampleClips(await openTour('/auto-edit/materials')),
  },
  {
    key: 'team',
    title: '团队协作',
    text: '创建虚拟员工、分配模拟余额、查看作品。',
    async start() {
      // Awaited first, so the team page opens only after the service has answered.
      await request('/api/demo/team', { method: 'POST' });
      return openTour('/agent');
    },
  },
  { key: 'billing', title: '消费记录', text: '查看模拟扣费与退款，真实余额不会改变。', start: () => openTour('/billing') },
  {
    key: 'account',
    title: '账号、素材库与设置',
    text: '个人资料、模拟密钥、主题与背景。',
    start: async () => (await find(await openTour('/'), '#configBtn')).click(),
  },
];

/** The sample script, which the simulated service provides. */
export const readScript = async (): Promise<string> =>
  (await request<{ script: string }>('/api/demo/info', { timeoutMs: 30_000 })).script;
