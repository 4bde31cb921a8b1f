// The asset library's text tab: the screenplays that were stored in the open project, to be read and downloaded.
import './text-tabs.css';
import { render, type VNode } from 'preact';
import { onPageEvent } from '../../../../rules/events.ts';
import { messageOf } from '../../../../rules/failure.ts';
import { isInLibrary, isSkillAsset } from '../../../../rules/library-items.ts';
import { onLibraryChange } from '../../../kit/assets/library-signal.ts';
import type { LibraryAsset } from '../../../kit/contracts/projects.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Search } from '../../../kit/design/field.tsx';
import { WholeText } from '../../../kit/design/whole-text.tsx';
import { downloadSkillText } from '../../../kit/media/save-text.ts';
import { publish } from '../../../kit/publish.ts';
import { capture, latestRunOnly, owner, project } from '../../../kit/scope.ts';

const NO_TEXTS = '当前项目还没有剧本文本。在网文转剧本中点击“存入项目素材”后，会显示在这里。';

function Card({ text: { name, prompt = '' } }: { text: LibraryAsset }): VNode {
  return (
    <article class="card project-text">
      <header class="row">
        <h3 class="one-line" title={name}>
          {name || '未命名文本'}
        </h3>
        <span class="hint number">{prompt.length.toLocaleString()} 字</span>
        <Button
          kind="quiet"
          size="s"
          class="end"
          onClick={() => downloadSkillText({ name: name || '剧本文本', content: prompt })}
        >
          下载文本
        </Button>
      </header>
      <WholeText label="查看全文" text={prompt} />
    </article>
  );
}

export function installTextTab(): void {
  const loads = latestRunOnly();
  let texts: LibraryAsset[] = [];
  let search = '';
  /** Shown instead of the count. */
  let status = '';
  const panel = () => document.getElementById('projectTextPanel');

  // Draws the whole tab from `texts`, `search` and `status`. Does nothing while the page has no
  // panel.
  function draw(): void {
    const place = panel();
    if (!place) return;
    const wanted = search.trim().toLocaleLowerCase();
    // An empty search matches each text that has a name or a prompt, because every string includes
    // the empty string. For example, " Ab " becomes "ab" and finds "Abc" in either field.
    const found = texts.filter(({ name, prompt }) => [name, prompt].some(text => text?.toLocaleLowerCase().includes(wanted)));
    // Typing filters the texts that are already loaded and doesn't read the library again.
    const type = (text: string) => {
      search = text;
      draw();
    };
    render(
      <>
        <div class="row">
          <Search label="搜索剧本文本" placeholder="搜索剧本名称或正文" value={search} onChange={type} />
          <Button kind="quiet" onClick={() => void show()}>
            刷新列表
          </Button>
        </div>
        <p class="hint" role="status">
          {status || (texts.length ? `找到 ${found.length} / ${texts.length} 份剧本文本` : NO_TEXTS)}
        </p>
        <div class="project-texts">
          {found.map(text => (
            <Card key={text.id} text={text} />
          ))}
        </div>
      </>,
      place,
    );
  }

  // Replaces the texts and the status together. Without `text`, the old status is cleared and the
  // count is shown again.
  function list(next: LibraryAsset[], text = ''): void {
    texts = next;
    status = text;
    draw();
  }

  async function show(): Promise<void> {
    // Begun before the check for a project, so that a read still running from an earlier call
    // can't overwrite the message shown there.
    const turn = loads.begin();
    const scope = capture(owner, project);
    const projectId = window.DaveduProjects?.id();
    if (!owner() || !projectId) return list([], '请先选择项目');
    // Keeps the present texts in view during the read, so a refresh doesn't blank the list.
    list(texts, '正在读取剧本文本…');
    const isText = (asset: LibraryAsset) =>
      asset.projectId === projectId && asset.kind === 'prompt' && !isSkillAsset(asset) && isInLibrary(asset);
    try {
      const assets = (await window.rozudovuLibrary?.list({ projectId })) ?? [];
      // The answer is dropped if a newer run has begun, or if the account or project has changed
      // during the wait. The error branch needs the same check, because it empties the list.
      if (turn.current() && scope.current()) list(assets.filter(isText));
    } catch (error) {
      if (turn.current() && scope.current()) list([], `读取失败：${messageOf(error)}`);
    }
  }

  // Ends the running read first, so its late answer can't refill the list. The search is cleared
  // before `list`, which draws with it.
  function reset(): void {
    loads.end();
    search = '';
    list([]);
  }

  // If the panel is missing, the comparison is with undefined and nothing is read.
  const showIfOpen = () => panel()?.hidden === false && void show();
  publish('DaveduProjectTexts', { show });
  onPageEvent(window, 'davedu:project-change', () => {
    // Must come before the new read, because `show` keeps the present texts in view, and these
    // would still be the previous project's.
    reset();
    showIfOpen();
  });
  onPageEvent(window, 'workspace:session-end', reset);
  onLibraryChange(showIfOpen);
}
