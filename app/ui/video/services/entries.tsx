// Two overviews: the tools of a project, and the services for the account.
import type { VNode } from 'preact';
import { Icon, type IconName } from '../../kit/design/icon.tsx';

/**
 * One tile. An entry with `view` leads to a part of this page and has a hash as its `href`; one
 * without it is an ordinary link to another page.
 */
interface Entry {
  icon: IconName;
  name: string;
  about: string;
  href: string;
  /** A view of this page. */
  view?: string;
}

/**
 * The tiles appear in this order. `name` also serves as the key of the tile, so it has to be
 * unique within the list.
 */
const TOOLS: readonly Entry[] = [
  { icon: 'clapperboard', name: '生成视频', about: '写下提示词，选好模型和参考素材。', href: '#generate', view: 'generate' },
  { icon: 'scroll-text', name: '网文转剧本', about: '把小说整理成分集、资产和分镜。', href: '/novel-script' },
  { icon: 'workflow', name: '画布', about: '把文字、图片和视频连在一起。', href: '/canvas' },
  { icon: 'image', name: 'AI 生图', about: '写下画面，生成图片并存入项目。', href: '/image' },
  { icon: 'messages-square', name: 'AI 对话', about: '和助手讨论故事、修改提示词。', href: '/chat' },
  { icon: 'archive', name: '资产库', about: '项目的图片、音频、视频和文本。', href: '#assets', view: 'assets' },
];

/**
 * For an entry without `view` the value is undefined, and Preact then leaves out
 * `data-studio-view`. `kind` is an additional class name for the tiles of one list.
 */
function Tiles({ entries, kind }: { entries: readonly Entry[]; kind: string }): VNode {
  return (
    <nav class="tiles">
      {entries.map(({ icon, name, about, href, view }) => (
        <a key={name} class={`card pressable ${kind}`} href={href} data-studio-view={view}>
          <Icon name={icon} />
          <b>{name}</b>
          <small class="muted">{about}</small>
        </a>
      ))}
    </nav>
  );
}

/**
 * This section starts visible while `ServicesView` starts with `hidden`, so the markup shows just
 * one of the two before anything switches views.
 */
export function HomeView(): VNode {
  return (
    <section id="studioHomeView" class="studio-view entries">
      <header>
        <h2>创作工作台</h2>
        <p class="muted">从这里继续当前项目的创作。</p>
      </header>
      <Tiles entries={TOOLS} kind="studio-home-tile" />
    </section>
  );
}

/**
 * No tile has a handler here. The links work by their `href`, but the two buttons have only their
 * data attributes to say what they are for, so renaming `data-studio-control` or `data-disclaimer`
 * affects the code that looks for them. The API tile starts hidden and carries
 * `data-api-access-entry` as its mark.
 */
export function ServicesView(): VNode {
  return (
    <section id="studioServicesView" class="studio-view entries" hidden>
      <header>
        <h2>账户与服务</h2>
      </header>
      <nav class="tiles">
        <button type="button" class="card pressable" data-studio-control="configBtn">
          <Icon name="circle-user-round" />
          <b>个人账户</b>
          <small class="muted">查看账号信息、修改密码或退出登录。</small>
        </button>
        <a class="card pressable" href="#api" data-studio-view="api" data-api-access-entry hidden>
          <Icon name="key" />
          <b>API 管理</b>
          <small class="muted">管理 API Key，查看调用记录。</small>
        </a>
        <a class="card pressable" href="/rewards?view=signin">
          <Icon name="gift" />
          <b>签到与邀请</b>
          <small class="muted">每日签到，邀请好友。</small>
        </a>
        <a class="card pressable" href="/billing">
          <Icon name="wallet-cards" />
          <b>消费记录</b>
          <small class="muted">核对余额来源、扣费和退款。</small>
        </a>
        <button type="button" class="card pressable" data-disclaimer>
          <Icon name="file-text" />
          <b>使用说明</b>
          <small class="muted">创作之前需要了解的事项。</small>
        </button>
      </nav>
    </section>
  );
}
