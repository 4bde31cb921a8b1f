// The dialog in which a queue gets its backup model and its cost ceiling. It submits nothing.
// No screen uses this module. Only tests and other unused modules import it.
import { type ComponentChildren, render, type VNode } from 'preact';
import { useState } from 'preact/hooks';
import { Failure } from '../../../rules/failure.ts';
import { notice } from '../../../rules/notice.ts';
import { buildVideoRoute } from '../../../rules/workflow/video-route.ts';
import type { VideoServiceModel, WorkflowVideoRun } from '../../../rules/workflow/video-run.ts';
import { Button } from '../design/button.tsx';
import { Field } from '../design/field.tsx';
import { Select } from '../design/select.tsx';
import { siteConfirm } from '../site-dialogs.tsx';

/** What the dialog needs of the panel that shows and drives the queue. */
interface VideoQueuePanel {
  /** The row of the queue's options. */
  options: HTMLElement;
  run(): WorkflowVideoRun | null;
  models(): readonly VideoServiceModel[];
  showDialog(title: string, content: ComponentChildren): void;
  showError(error: unknown): void;
  /** Asks for the queue's exclusive lease; false when another window holds it. */
  lease(): Promise<boolean>;
  release?(): void;
  /** Reads the stored run again, under the lease, and gives it to the panel. */
  reread(): Promise<WorkflowVideoRun>;
  /** Saves the panel's run. */
  checkpoint(): Promise<void>;
  requestsInFlight(): number;
}

function RouteForm({ panel, route }: { panel: VideoQueuePanel; route: WorkflowVideoRun['autoRoute'] }): VNode {
  const models = panel.models();
  const [backup, setBackup] = useState(models[0]?.id ?? '');
  const [ceiling, setCeiling] = useState(route ? String(route.maxCost) : '');
  const [status, setStatus] = useState(
    route?.enabled ? `已启用：最大预计 ${route.maximum}，已预留 ${route.committed}` : '尚未启用',
  );
  const [busy, setBusy] = useState(false);

  const underLease = (change: (run: WorkflowVideoRun) => Promise<void>) => async () => {
    setBusy(true);
    try {
      if (await panel.lease()) await change(await panel.reread());
    } catch (error) {
      setStatus(notice.error(error));
    } finally {
      if (panel.run()?.mode !== 'running' && !panel.requestsInFlight()) panel.release?.();
      setBusy(false);
    }
  };

  const enable = underLease(async run => {
    const built = buildVideoRoute(run, panel.models(), backup, Number(ceiling));
    const description = `本批含主模型重试和备用模型最多预计 ${built.maximum} 余额；本轮上限 ${built.maxCost}。之后点击生成才会开始。`;
    if (!(await siteConfirm({ variant: 'notice', title: '启用自动备用模型？', description, confirmText: '启用' }))) return;
    run.autoRoute = built;
    await panel.checkpoint();
    setStatus(`已启用，最大预计 ${built.maximum}；点击开始生成后生效。`);
  });

  const disable = underLease(async run => {
    if (run.mode === 'running') throw new Failure('请先暂停');
    if (run.autoRoute) run.autoRoute.enabled = false;
    await panel.checkpoint();
    setStatus('自动路由及其估算上限已关闭，已有请求保持原模型；后续使用手动队列与平台计费。');
  });

  return (
    <>
      <p>
        主模型及其自动重试明确失败后，每镜最多切换一次备用模型。保持时长、比例、清晰度、参考图与音频要求。响应不明和保存失败继续确认原任务。
      </p>
      <p>
        新批次未提交时配置。上限按模型目录估算并保守累计，失败退款不恢复本轮额度；实际账单以平台为准。修改生成参数后须重新配置。
      </p>
      <Field label="备用模型">
        <Select value={backup} options={models.map(({ id, name }) => ({ value: id, label: name }))} onChange={setBackup} />
      </Field>
      <Field label="本轮最高预计费用">
        <input
          class="input"
          type="number"
          min="0.000001"
          step="0.01"
          value={ceiling}
          onInput={event => setCeiling(event.currentTarget.value)}
        />
      </Field>
      <p role="status">{status}</p>
      <div class="actions">
        <Button disabled={busy} onClick={disable}>
          关闭自动路由及估算上限
        </Button>
        <Button kind="primary" busy={busy} onClick={enable}>
          校验并启用
        </Button>
      </div>
    </>
  );
}

/** Adds the button that opens the dialog with `RouteForm`. */
export class WorkflowVideoRouting {
  constructor(private readonly panel: VideoQueuePanel) {
    const place = panel.options.appendChild(document.createElement('span'));
    render(
      <Button data-auto-route="open" onClick={() => this.show()}>
        自动备用模型
      </Button>,
      place,
    );
  }

  show(): void {
    const { panel } = this;
    const run = panel.run();
    if (!run) panel.showError(new Failure('请先整理视频队列，再配置自动备用模型'));
    else if (run.mode === 'running') panel.showError(new Failure('请先暂停队列'));
    else panel.showDialog('自动备用模型与费用上限', <RouteForm panel={panel} route={run.autoRoute} />);
  }
}
