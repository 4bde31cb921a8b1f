// Hands finished episodes to the batch runner. The user starts the batch there.
import { Failure, messageOf } from '../../../../rules/failure.ts';
import { objectOf } from '../../../../rules/records.ts';
import { storedKeys } from '../../../../rules/stored-keys.ts';
import { siteAlert, siteConfirm } from '../../../kit/site-dialogs.tsx';
import { stored } from '../../../kit/stored.ts';
import { deliveredContent, studioBatchPayload } from '../../assets/handoff/payload.ts';
import { studioStale } from '../../core/batches.ts';
import type { StudioEpisode } from '../../core/types.ts';
import { startTask } from '../runner/tasks.ts';
import type { StudioSession } from '../session.ts';

const MAX_LISTED_NAMES = 12;

const START = '导入后核对素材、选择视频模型，再点击批量运行。';
const CHANGED = { text: '分镜或资产在导入后有变化，请重新导入后再运行。', error: true };

type BatchScope = 'current' | 'all';

function confirmMissingImages(shots: number, missing: { episode: string; name: string }[]): Promise<boolean> {
  const names = missing.slice(0, MAX_LISTED_NAMES).map(({ episode, name }) => `${episode} · ${name}`);
  const listed = `${names.join('、')}${missing.length > MAX_LISTED_NAMES ? '等' : ''}`;
  return siteConfirm({
    variant: 'notice',
    title: '部分参考图片尚未准备',
    description: `本次 ${shots} 镜涉及 ${missing.length} 项缺图资产：${listed}。可以先导入完整分镜与现有素材，缺图项本次不会作为参考图片传入；补好图片后请重新导入，或在批量工作区手动关联。`,
    note: '仅导入，不会启动视频生成。',
    confirmText: '先导入分镜与现有素材',
    cancelText: '返回补充图片',
  });
}

/** Checksums of what the batch runner has received, by the episode's id. Damaged entries are left out. */
function receivedFrom(text: string): Map<string, unknown> {
  try {
    return new Map(Object.entries(objectOf(JSON.parse(text || '{}'))));
  } catch {
    return new Map();
  }
}

export class BatchImport {
  scope: BatchScope = 'current';
  private told = { text: START, error: false };
  /** While this text is shown, `CHANGED` replaces it after a change. Other texts say why a later hand-over has failed. */
  private textUntilChange = START;
  /** What the last hand-over has delivered, if the store had no room for it. */
  private unstored = '';

  constructor(private readonly session: StudioSession) {}

  /** Kept beside the stored batch and not in the draft: restoring an older draft would also restore the older checksums. */
  private get record() {
    const { host } = this.session;
    return stored(storedKeys.studioBatchReceived(host.owner(), host.projectId));
  }

  private get received(): Map<string, unknown> {
    return receivedFrom(this.record.get() || this.unstored);
  }

  episodes(): StudioEpisode[] {
    const draft = this.session.draft();
    return (
      draft?.episodes.filter((episode, index) => (this.scope === 'all' ? episode.shots?.length : index === draft.selected)) ?? []
    );
  }

  /** True when shots or assets have changed since the hand-over: the batch runner would make videos of the old ones. */
  private isChanged(): boolean {
    const draft = this.session.draft();
    if (!draft) return false;
    return [...this.received].some(([id, content]) => {
      const episode = draft.episodes.find(one => one.id === id);
      // An unfinished new split leaves the old shots in place, so comparing the contents wouldn't show the change.
      if (!episode || episode.shotBatch?.complete === false) return true;
      return studioStale(episode.shotBatch, episode, draft) || deliveredContent(draft, episode) !== content;
    });
  }

  /** True when the batch runner has the chosen episodes as they are now, so that the next step is to run them. */
  isReceived(): boolean {
    const { received } = this;
    const chosen = this.episodes();
    const same = chosen.length === received.size && chosen.every(({ id }) => received.has(id));
    return same && chosen.length > 0 && !this.isChanged();
  }

  get status(): { text: string; error: boolean } {
    if (this.told.text !== this.textUntilChange) return this.told;
    if (!this.received.size) return { text: START, error: false };
    return this.isChanged() ? CHANGED : this.told;
  }

  chooseScope(scope: BatchScope): void {
    this.scope = scope;
    this.session.render();
  }

  async run(): Promise<void> {
    const work = async () => {
      try {
        this.told = { text: await this.handOver(), error: false };
      } catch (error) {
        this.told = { text: `导入未完成：${messageOf(error)}`, error: true };
        if (!this.session.closed) void siteAlert(this.told.text);
        throw error;
      }
    };
    await startTask(this.session, work, 'batch');
  }

  private async handOver(): Promise<string> {
    const { session } = this;
    const { host } = session;
    const { projectId } = host;
    const draft = session.openDraft();
    const episodes = this.episodes();
    const library = (await window.rozudovuLibrary?.list({ projectId })) ?? [];
    host.guard();
    const payload = studioBatchPayload(draft, episodes, library, { owner: host.owner(), projectId, allowMissingImages: true });
    const received = JSON.stringify(Object.fromEntries(episodes.map(episode => [episode.id, deliveredContent(draft, episode)])));
    const missing = payload.missingImages ?? [];
    if (missing.length > 0 && !(await confirmMissingImages(payload.shots.length, missing))) {
      return '尚未导入，原批量内容保留。请在资产页补充图片并入库后重试。';
    }
    host.guard();
    if (!session.holds(draft)) throw new Failure('项目已变化，请重新导入');
    await host.flush();
    host.guard();
    await session.plugins.workbench.importBatch(payload);
    const toAdd = missing.length > 0 ? `，${missing.length} 项参考图片待补充` : '';
    this.textUntilChange = `已在当前项目工作台接收分镜与资产，共 ${payload.shots.length} 镜${toAdd}；核对后点击运行。`;
    this.unstored = this.record.set(received) ? '' : received;
    if (this.unstored) this.record.remove();
    return this.textUntilChange;
  }
}
