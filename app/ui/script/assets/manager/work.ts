// Runs the manager's catalog changes. While one is running, new ones are ignored. A change is refused if the user has switched
// draft, episode or view since starting it.
import { Failure } from '../../../../rules/failure.ts';
import { createActions } from '../../../kit/action.ts';
import { changeDraft } from '../../../kit/draft-change.ts';
import { capture, type Scope } from '../../../kit/scope.ts';
import { episodePending, studioPending } from '../../core/batches.ts';
import { assetTransaction } from '../../core/catalog.ts';
import type { StudioAsset, StudioEpisode } from '../../core/types.ts';
import { type AssetHost, requireDraft } from '../host.ts';
import { failed, type Status } from '../parts.tsx';

export type CatalogWork = ReturnType<typeof createCatalogWork>;

export function createCatalogWork(host: AssetHost, report: (status: Status) => void) {
  const changes = createActions({
    onChange(busy) {
      host.busy(busy);
      host.render();
    },
    report(error) {
      const status = failed(error);
      host.message(status.text, true);
      report(status);
    },
  });
  const locked = () => changes.busy || host.blocked();

  function episode(): StudioEpisode {
    const selected = host.episode();
    if (!selected) throw new Failure('请先导入剧本或新增一集');
    return selected;
  }

  /** Refuses changes while a request is unanswered, because that request was sent with the current assets. */
  function check(snapshot: Scope): void {
    host.guard();
    snapshot.guard('账号、剧本或分集已变化，请重新操作');
    const draft = requireDraft(host);
    if (host.view.assetScope === 'all') {
      if (host.hasWork() || studioPending(draft))
        throw new Failure('全剧有进行中或待确认的请求，请完成或停止并核对原请求后再删除资产');
    } else if (episodePending({ ...episode(), adaptation: undefined }))
      throw new Failure('本集有待确认的提取或分镜请求，请先查询原请求');
  }

  return {
    get busy() {
      return changes.busy;
    },
    locked,
    episode,
    check,
    snapshot: (): Scope => capture(host.owner, host.draft, host.episode, () => host.view.assetScope),
    async run(snapshot: Scope, change: () => Promise<void>): Promise<void> {
      if (locked()) return;
      await changes.run(async () => {
        await host.flush();
        check(snapshot);
        await change();
      });
    },
    /** Saves the episode's list of assets. Assets that are missing in the catalog are added there. */
    async setAssets(assets: StudioAsset[]): Promise<void> {
      const changed = episode();
      await changeDraft([assetTransaction(requireDraft(host), changed)], () => Object.assign(changed, { assets }), host.save);
    },
  };
}
