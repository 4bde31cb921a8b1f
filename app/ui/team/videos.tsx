// The videos of the whole team, or only those of the signed-in employee. The cloud decides which.
import type { VNode } from 'preact';
import { own } from '../../rules/records.ts';
import { failed, MessageLine, NO_MESSAGE, Section } from '../kit/account/account-page.tsx';
import { Button } from '../kit/design/button.tsx';
import { Viewfinder } from '../kit/design/pictures.tsx';
import { Select } from '../kit/design/select.tsx';
import { Pager } from '../kit/design/table.tsx';
import { localTime } from '../kit/times.ts';
import { loginOf, pageCount, request, type TeamEmployee, type TeamPage } from './team.ts';

interface TeamVideo {
  taskId: string;
  username: string;
  teamNote?: string;
  status: string;
  createdAt: string;
  prompt?: string;
  videoUrl?: string;
}

interface Videos {
  total: number;
  pageSize: number;
  tasks: TeamVideo[];
}

const SEARCH_DELAY_MS = 300;
/**
 * Texts for cards without a usable address. A status not listed here is shown as still being
 * generated.
 */
const WITHOUT_VIDEO = { failed: '生成失败', succeeded: '视频暂不可用' };

function VideoCard({ task }: { task: TeamVideo }): VNode {
  const name = task.teamNote || task.username;
  // Only addresses that begin with / or with http: or https: are used. With a data: address, for
  // example, the card has no player and no links, and shows the status text.
  const address = task.videoUrl && /^(?:\/|https?:)/.test(task.videoUrl) ? task.videoUrl : '';
  // Opens a new tab if the workspace preview is absent or returns a falsy value.
  const open = () => window.RozudovuWorkspace?.openVideoPreview(address) || window.open(address, '_blank', 'noopener');
  return (
    <article class="card team-video">
      <div class="picture">
        {address ? (
          <video src={address} controls playsInline preload="none" aria-label={`${name}的视频`} />
        ) : (
          <Viewfinder>
            <span>{own(WITHOUT_VIDEO, task.status) ?? '生成中'}</span>
          </Viewfinder>
        )}
      </div>
      <b class="one-line">{name}</b>
      <p class="hint one-line">{`${task.username} · ${localTime(task.createdAt)}`}</p>
      <p class="team-prompt" title={task.prompt}>
        {task.prompt || '无提示词'}
      </p>
      <p class="hint one-line" title={task.taskId}>
        任务：{task.taskId}
      </p>
      {address && (
        <div class="team-links">
          <Button size="s" kind="quiet" onClick={open}>
            打开视频
          </Button>
          <a class="btn quiet s" href={`${address}?download=1`} download>
            下载视频
          </a>
        </div>
      )}
    </article>
  );
}

/**
 * The functions below share the query, the result and the message, and view renders from them.
 * latest numbers the loads, so that only the newest one may change what is shown.
 */
export function createVideos(team: TeamPage) {
  const query = { page: 1, employee: '', q: '' };
  // Null while loading and after a failure. An empty result is different: it shows the text for no
  // videos.
  let shown: Videos | null = null;
  let message = NO_MESSAGE;
  let latest = 0;
  let typing: ReturnType<typeof setTimeout> | undefined;

  // Merges the change into the query, clears the shown videos and reads again. Request failures
  // become the message, so callers may ignore the promise.
  async function loadVideos(change: Partial<typeof query> = {}): Promise<void> {
    Object.assign(query, change);
    const mine = ++latest;
    shown = null;
    message = { text: '正在加载视频…' };
    team.draw();
    try {
      // Only the request gets the trimmed text. query.q keeps its spaces, so that a draw doesn't
      // take them out of the field while someone types.
      const search = new URLSearchParams({ page: String(query.page), employee: query.employee, q: query.q.trim() });
      const reply = await request<Videos>(`/api/agent/videos?${search}`);
      // A newer load has started and sets the result and the message itself.
      if (mine !== latest) return;
      const last = pageCount(reply.total, reply.pageSize);
      // There may be fewer videos than before. With 41 videos at 20 a page, last is 3, so page 4
      // is read again as page 3.
      if (query.page > last) return loadVideos({ page: last });
      shown = reply;
      message = { text: '视频历史保留 24 小时，请及时下载保存。', kind: 'ok' };
    } catch (error) {
      // An outdated failure must not replace the message of the newer load.
      if (mine === latest) message = failed(error);
    }
    team.draw();
  }

  // Restarts the wait at each input: with keys at 0, 200 and 400 ms, one load starts at about 700
  // ms. query.q changes at once, so a refresh during the wait already searches for the new text.
  function type(text: string): void {
    query.q = text;
    clearTimeout(typing);
    typing = setTimeout(() => void loadVideos({ page: 1 }), SEARCH_DELAY_MS);
  }

  function view(employees: TeamEmployee[]): VNode {
    // While shown is null, pageCount falls back to its defaults and gives 1; the pager is disabled
    // meanwhile.
    const pages = pageCount(shown?.total, shown?.pageSize);
    const options = employees.map(one => ({
      value: one.username,
      label: one.teamNote ? `${one.teamNote}（${loginOf(one)}）` : loginOf(one),
    }));
    return (
      <Section
        id="teamVideos"
        title={team.manager ? '团队视频' : '我的视频'}
        about={
          team.manager ? '老板可查看全部员工，或筛选某一位员工；视频支持在线播放和下载。' : '查看、播放和下载自己生成的视频。'
        }
        tools={
          <>
            {team.manager && (
              <Select
                label="员工"
                value={query.employee}
                options={[{ value: '', label: '全部员工' }, ...options]}
                onChange={employee => void loadVideos({ employee, page: 1 })}
              />
            )}
            <input
              class="input"
              type="search"
              aria-label="搜索视频"
              placeholder="搜索任务、提示词或员工备注"
              value={query.q}
              onInput={event => type(event.currentTarget.value)}
            />
            <Button onClick={() => void loadVideos()}>刷新视频</Button>
          </>
        }
      >
        <MessageLine message={message} />
        <div class="team-videos">
          {shown?.tasks.map(task => (
            <VideoCard key={task.taskId} task={task} />
          ))}
        </div>
        {shown?.tasks.length === 0 && <p class="blank">暂无符合条件的视频</p>}
        <Pager page={query.page} pages={pages} disabled={!shown} onChange={page => void loadVideos({ page })}>
          {shown ? `第 ${query.page} / ${pages} 页 · ${shown.total} 个视频` : `第 ${query.page} 页`}
        </Pager>
      </Section>
    );
  }

  return {
    view,
    loadVideos,
    /** Loads the videos again. If the chosen employee isn't listed any more, the choice is removed. */
    loadAmong: (employees: TeamEmployee[]) =>
      loadVideos(employees.some(one => one.username === query.employee) ? {} : { employee: '' }),
  };
}
