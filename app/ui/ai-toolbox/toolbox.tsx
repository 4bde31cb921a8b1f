/**
 * The AI toolbox lists the tools of one project and opens their pages. It opens nothing once the account, the project or the
 * session has changed.
 */
import './ai-toolbox.css';
import { render, type VNode } from 'preact';
import { onPageEvent } from '../../rules/events.ts';
import { Failure, messageOf } from '../../rules/failure.ts';
import { notice } from '../../rules/notice.ts';
import { isProjectId } from '../../rules/routes.ts';
import { DialogClose, type OpenDialog, openDialog } from '../kit/design/dialog.tsx';
import { Button } from '../kit/design/button.tsx';
import { Blank } from '../kit/design/marks.tsx';
import { Icon } from '../kit/design/icon.tsx';
import { workspace } from '../kit/page/frame-client.ts';
import { enterProject, readAccount } from '../kit/projects/project-page.ts';
import { filterTools, type Tool, toolboxCatalog, toolboxCategories, validateToolCatalog } from './catalog.ts';

const categoryName = (id: string): string => toolboxCategories.find(one => one.id === id)?.name ?? '全部工具';

export function startToolbox(catalog: unknown = toolboxCatalog): Promise<void> {
  const projectId = new URLSearchParams(location.search).get('project') ?? '';
  let owner = '';
  let ended = false;
  let ready = false;
  let status = '';
  /** Why the page couldn't start. The user can try again. */
  let problem = '';
  let tools: readonly Tool[] = [];
  let category = 'all';
  let query = '';
  let detail: OpenDialog | null = null;

  /** Throws unless the account and the project are still those that the page was opened for. */
  function guard(): void {
    const projects = window.DaveduProjects;
    if (ended || !owner || projects?.owner() !== owner || projects.id() !== projectId)
      throw new Failure('账号或项目已变化，请返回项目重新打开工具箱');
    projects.requireCurrent();
  }

  /** Runs an action and shows its error in the status line. */
  function attempt(action: () => void): void {
    try {
      action();
    } catch (error) {
      status = notice.error(messageOf(error));
    }
    draw();
  }

  function open(tool: Tool): void {
    detail?.close();
    attempt(() => {
      guard();
      if (!tools.includes(tool)) throw new Failure('工具已变化，请重新选择');
      const url = new URL(tool.route, location.origin);
      url.searchParams.set('project', projectId);
      if (!workspace()?.navigate(url.pathname + url.search)) throw new Failure('请在桌面工作台中打开此工具');
    });
  }

  function showDetail(tool: Tool): void {
    attempt(() => {
      guard();
      const dialog = openDialog({
        id: 'toolboxDetail',
        label: tool.name,
        unsaved: false,
        body: (
          <>
            <p class="eyebrow">{categoryName(tool.category)}</p>
            <h2>{tool.name}</h2>
            <DialogClose label="关闭工具详情" onPress={() => dialog.close()} />
            <p class="muted">{[tool.author, tool.version && `v${tool.version}`].filter(Boolean).join(' · ')}</p>
            <p class="about">{tool.details || tool.description}</p>
            <div class="actions">
              <Button id="toolboxOpen" kind="primary" onClick={() => open(tool)}>
                打开工具 ↗
              </Button>
            </div>
          </>
        ),
        onClose() {
          detail = null;
        },
      });
      detail = dialog;
    });
  }

  function choose(id: string): void {
    category = id;
    draw();
  }

  function reset(): void {
    category = 'all';
    query = '';
    draw();
    document.getElementById('toolboxSearch')?.focus();
  }

  const Card = ({ tool }: { tool: Tool }): VNode => (
    <button
      type="button"
      class="card pressable tool"
      data-tool-id={tool.id}
      aria-haspopup="dialog"
      onClick={() => showDetail(tool)}
    >
      <span class="mark" aria-hidden="true">
        {[...tool.name][0]}
      </span>
      <b class="one-line">{tool.name}</b>
      <span>{tool.description}</span>
      <small>{categoryName(tool.category)} · 查看详情 ↗</small>
    </button>
  );

  function Content(): VNode {
    const found = filterTools(tools, category, query);
    const filtered = category !== 'all' || query.trim() !== '';
    return (
      <section id="toolboxContent" hidden={!ready}>
        <div class="row">
          <label class="search">
            <Icon name="search" />
            <input
              id="toolboxSearch"
              class="input"
              type="search"
              maxLength={120}
              autocomplete="off"
              placeholder="搜索工具名称或功能"
              aria-label="搜索工具名称或功能"
              value={query}
              onInput={event => {
                query = event.currentTarget.value;
                draw();
              }}
            />
          </label>
          <span id="toolboxTotal" class="end muted">
            已收录 {tools.length} 款工具
          </span>
        </div>
        <div id="toolboxCategories" class="filter" role="group" aria-label="工具分类">
          {toolboxCategories.map(({ id, name }) => (
            <button key={id} type="button" aria-pressed={id === category} onClick={() => choose(id)}>
              {name}
            </button>
          ))}
        </div>
        <div class="head">
          <h2 id="toolboxHeading">{categoryName(category)}</h2>
          <span id="toolboxCount" class="muted">
            {found.length} 款
          </span>
        </div>
        <div id="toolboxGrid">
          {found.map(tool => (
            <Card key={tool.id} tool={tool} />
          ))}
        </div>
        <div id="toolboxEmpty" class="blank" hidden={found.length > 0}>
          <h3>{filtered ? '暂时没有匹配的工具' : '工具箱已准备好'}</h3>
          <p>
            {filtered
              ? '换个关键词或分类试试，后续接入的插件也会出现在这里。'
              : '这里将收纳实用的 AI 插件，更多创作帮手陆续加入。'}
          </p>
          <Button id="toolboxReset" hidden={!filtered} onClick={reset}>
            查看全部工具
          </Button>
          <small>慢慢添工具，好好做创作。</small>
        </div>
      </section>
    );
  }

  const Page = (): VNode => (
    <main class="toolbox">
      <a id="toolboxBack" class="btn quiet" href={projectId ? `/?project=${encodeURIComponent(projectId)}#home` : '/#projects'}>
        ‹ 返回项目
      </a>
      <header>
        <div>
          <p class="muted">Davedu的创作百宝箱</p>
          <h1>AI 工具箱</h1>
          <p>给灵感多一点帮手，把时间留给创作。</p>
          <p id="toolboxStatus" role="status">
            {status}
          </p>
        </div>
        <img src="/davedu-cutout.png" alt="躺着喝奶茶的Davedu" />
      </header>
      {problem && (
        <Blank kind="fail" title="工具箱暂时打不开" action={<Button onClick={begin}>重试</Button>}>
          {problem}
        </Blank>
      )}
      <Content />
    </main>
  );

  const draw = (): void => render(<Page />, document.body);

  async function start(): Promise<void> {
    const account = await readAccount();
    if (!account || ended) throw new Failure('请先返回首页登录');
    if (!projectId || !isProjectId(projectId)) throw new Failure('请先从创作项目首页打开工具箱');
    owner = account;
    const project = await enterProject(owner, projectId);
    guard();
    tools = validateToolCatalog(catalog);
    status = `${project.name} · 创作工具`;
    ready = true;
  }

  async function begin(): Promise<void> {
    problem = '';
    status = '正在读取项目…';
    draw();
    await start().catch((error: unknown) => {
      if (ended) return;
      status = '';
      problem = notice.error(messageOf(error));
    });
    draw();
  }

  onPageEvent(window, 'workspace:session-end', () => {
    ended = true;
    owner = '';
    ready = false;
    problem = '';
    status = '登录已结束，请返回首页重新登录';
    detail?.close();
    draw();
  });
  return begin();
}
