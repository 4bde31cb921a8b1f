// Two dialogs: the details of one task, and its error.
import type { ComponentChildren, VNode } from 'preact';
import { messageOf } from '../../../rules/failure.ts';
import { referenceProcessingStatusText } from '../../../rules/notice.ts';
import { copyText } from '../../kit/copy.ts';
import { Button } from '../../kit/design/button.tsx';
import { type Column, Table } from '../../kit/design/table.tsx';
import { unload } from '../../kit/media/media.ts';
import { localTime } from '../../kit/times.ts';
import type { AdminConsole } from '../frame/console.ts';
import { type Message, number, openConsoleDialog, StatusLine } from '../frame/parts.tsx';
import { request } from '../frame/request.ts';
import { taskAccountMarkup } from '../users/account-name.tsx';
import type { AdminTaskReference } from './addresses.ts';
import {
  type AdminTaskRow,
  completedAtOf,
  createdAtOf,
  expiresAtOf,
  isActive,
  missingUpstreamText,
  modelNameOf,
  statusName,
  taskApiBase,
  taskDisplayStatus,
  taskElapsed,
  taskErrorText,
  taskSelectionId,
  taskSourceName,
  upstreamIdLabel,
} from './rows.ts';
import { GeneratedImage, ReferenceCard } from './task-files.tsx';

/**
 * Opens a dialog on a row of the task list and fills it. openTaskDetails shows the dialog at once,
 * then fetches the details and redraws; openTaskError needs no request, because the row already
 * holds the error. The details pass through factsOf, which builds the list of labelled values, and
 * Results, which draws the lower section. Both branch on the task's kind, and a kind other than
 * image or upscale counts as a video.
 */
interface ImageItem {
  index: number;
  status?: string;
  startedAt?: string;
  completedAt?: string;
  error?: unknown;
}

/**
 * The fields that only the details reply brings are optional, so that a plain row from the list
 * can stand in for the whole task.
 */
interface DetailedTask extends AdminTaskRow {
  submittedAt?: string;
  items?: ImageItem[];
  billedSeconds?: number;
  sourceTaskId?: string;
  sourceName?: string;
  unitPrice?: number;
  adminExempt?: boolean;
  attempt?: number;
  contentExpired?: boolean;
}

interface AdminTaskDetails {
  task: DetailedTask;
  references?: AdminTaskReference[];
  referencesRecorded?: boolean;
  processing?: { status?: string };
  submission?: { preparationMs?: number; responseMs?: number; httpStatus?: number; detail?: string };
}

/**
 * The label also serves as the key when the facts are drawn, so two facts of one task mustn't have
 * the same label.
 */
type Fact = [label: string, value: ComponentChildren];

/**
 * `unread` is the heading until the details have arrived. The other keys are the results of
 * kindOf, so a new kind there needs an entry here.
 */
const HEADS = {
  unread: { title: '任务详情', line: '查看用户提交的完整提示词和参考素材', lower: '' },
  video: { title: '视频任务详情', line: '查看用户提交的完整提示词和参考素材', lower: '参考素材' },
  image: { title: '图片任务详情', line: '查看生成结果、完整提示词和每张图片的状态', lower: '图片生成结果' },
  upscale: { title: '主动视频超分详情', line: '查看来源视频、处理进度和计费记录', lower: '处理结果' },
};

/**
 * The index counts from 0, so the image with index 0 is shown as number 1.
 */
const ITEM_COLUMNS: Column<ImageItem>[] = [
  { head: '图片', width: 80, cell: item => `第 ${item.index + 1} 张` },
  { head: '状态', width: 80, cell: item => statusName(item.status) },
  {
    head: '生成时间',
    // taskElapsed expects a task, so the image is passed in that shape, with its own start in
    // place of the creation time. The time shown is then that of this image, without its wait
    // before the start.
    cell: ({ status, startedAt, completedAt }) => (
      <>
        {taskElapsed({ status, createdAt: startedAt, completedAt })}
        {completedAt && <small>{`完成于 ${localTime(completedAt)}`}</small>}
      </>
    ),
  },
  { head: '失败原因', cell: item => taskErrorText(item.error) || '—' },
];

const kindOf = ({ kind }: AdminTaskRow) => (kind === 'image' || kind === 'upscale' ? kind : 'video');
/**
 * 1530 ms gives 1.53. A missing time counts as 0 and gives 0.00.
 */
const seconds = (ms = 0) => `${(ms / 1000).toFixed(2)} 秒`;

/**
 * `length` is returned apart from `more` because factsOf puts it in the middle of the common
 * facts, while the others follow at the end.
 */
function factsOfKind({ task, processing }: AdminTaskDetails): { length: Fact; more: Fact[] } {
  if (task.kind === 'image') return { length: ['图片数量', `${task.count || 1} 张`], more: [] };
  if (task.kind === 'upscale') {
    // This text is used only if the charge hasn't been refunded: the refund is checked first and
    // wins over the exemption.
    const paid = task.adminExempt ? '管理员免扣费' : '已扣费';
    return {
      length: ['计费时长', `${number(task.billedSeconds)} 秒`],
      more: [
        ['来源视频编号', task.sourceTaskId],
        ['来源视频', task.sourceName],
        ['每秒价格', number(task.unitPrice)],
        ['账务状态', task.chargeStatus === 'refunded' ? '已退款' : paid],
        ['供应商任务编号', task.upstreamTaskId || '尚未取得'],
        ['处理次数', task.attempt],
      ],
    };
  }
  return {
    length: ['视频时长', task.duration ? `${task.duration} 秒` : ''],
    more: [
      [upstreamIdLabel(task), task.upstreamTaskId || missingUpstreamText(task)],
      ['后台提交上游时间', localTime(task.submittedAt, '未记录（不推算）')],
      ['人脸处理', referenceProcessingStatusText(processing?.status)],
    ],
  };
}

/**
 * The order of this array is the order on the screen. If the task in the reply carries no id, the
 * id with which the dialog was opened is shown.
 */
function factsOf(admin: AdminConsole, details: AdminTaskDetails, taskId: string): Fact[] {
  const { task, submission } = details;
  const { length, more } = factsOfKind(details);
  const facts: Fact[] = [
    ['账号', taskAccountMarkup(admin, task)],
    ['任务 ID', taskSelectionId(task) || taskId],
    ['模型', modelNameOf(task)],
    ['来源', taskSourceName(task.source)],
    ['状态', taskDisplayStatus(task)],
    ['消耗余额', number(task.amount)],
    ['分辨率', task.resolution],
    ['画面比例', task.ratio],
    ['任务耗时', taskElapsed(task)],
    ['完成时间', localTime(completedAtOf(task))],
    length,
    ['创建时间', localTime(createdAtOf(task))],
    ['到期时间', localTime(expiresAtOf(task))],
    ...more,
  ];
  // Without a submission record these four facts are left out altogether, so missing measurements
  // don't appear as 0.00 seconds.
  if (submission)
    facts.push(
      ['提交前处理耗时', seconds(submission.preparationMs)],
      ['提交至响应耗时', seconds(submission.responseMs)],
      ['提交响应状态', submission.httpStatus ? `HTTP ${submission.httpStatus}` : '未收到响应'],
      ['原始提交说明', submission.detail],
    );
  return facts;
}

function Results({ admin, details, taskId }: { admin: AdminConsole; details: AdminTaskDetails; taskId: string }): VNode {
  const { task, references = [] } = details;
  // An empty error text makes the whole expression an empty string, which draws nothing, so the
  // branches below can include it without a check.
  const error = taskErrorText(task.error) && <pre class="task-text fail">{taskErrorText(task.error)}</pre>;
  if (task.kind === 'upscale')
    return (
      <>
        <p>{taskDisplayStatus(task)}</p>
        {error}
        {task.contentExpired && <p class="hint">云端视频已过期，任务及账务记录保留。</p>}
      </>
    );
  if (task.kind === 'image')
    return (
      <>
        {!!task.items?.length && (
          <div>
            <p class="label">每张图片结果</p>
            <Table label="每张图片结果" columns={ITEM_COLUMNS} rows={task.items} keyOf={item => item.index} empty="" />
          </div>
        )}
        <p class="label">生成图片</p>
        <section class="task-files" aria-label="生成图片">
          {task.images?.map(image => (
            <GeneratedImage key={image.index} admin={admin} image={image} />
          ))}
          {!task.images?.length && <p class="hint">暂无可用图片</p>}
        </section>
        {error}
      </>
    );
  // An empty list has two meanings: the task had no references, or they were never recorded.
  // referencesRecorded tells them apart.
  if (!references.length)
    return (
      <p class="hint">{details.referencesRecorded ? '任务记录中没有参考素材' : '此任务未保存参考素材记录，无法还原当时的素材'}</p>
    );
  return (
    <div class="task-files">
      {references.map((reference, position) => (
        <ReferenceCard key={position} admin={admin} taskId={taskId} reference={reference} position={position} />
      ))}
    </div>
  );
}

export function openTaskDetails(admin: AdminConsole, row: AdminTaskRow): void {
  const taskId = taskSelectionId(row);
  // These three variables hold the dialog's state. They are plain variables, so a change to one
  // doesn't show until admin.redraw() has run.
  let details: AdminTaskDetails | null = null;
  let status: Message | null = { text: '正在读取任务详情…' };
  let copied: Message | null = null;

  async function read(): Promise<void> {
    try {
      const reply = await request<Partial<AdminTaskDetails>>(`${taskApiBase(row)}/${encodeURIComponent(taskId)}/details`);
      // The task is set after the spread, so a reply without one falls back to the row from the
      // list. The drawing code relies on details.task being there.
      details = { ...reply, task: reply.task ?? row };
      status = null;
    } catch (error) {
      // `details` stays null here, so the dialog keeps its general heading and shows this message
      // with the close button.
      status = { text: messageOf(error, '任务详情暂时无法读取，请关闭后重试'), kind: 'fail' };
    }
    admin.redraw();
  }

  // Both outcomes of the copy become a message, so a refused clipboard doesn't reject this
  // promise, which the button's handler doesn't await.
  async function copyTaskDetailsPrompt(prompt: string): Promise<void> {
    copied = await copyText(prompt).then(
      (): Message => ({ text: '已复制完整提示词', kind: 'ok' }),
      (): Message => ({ text: '复制失败，请在下方选中文字复制', kind: 'fail' }),
    );
    admin.redraw();
  }

  // A fact is replaced by a dash only for null, undefined or an empty string. A value of 0, such
  // as an attempt count, is shown as 0.
  function renderTaskDetails(shown: AdminTaskDetails): VNode {
    const { prompt = '', kind } = shown.task;
    return (
      <div class="dialog-scroll">
        <dl class="task-facts">
          {factsOf(admin, shown, taskId).map(([label, value]) => (
            <div key={label}>
              <dt class="label">{label}</dt>
              <dd>{value == null || value === '' ? '—' : value}</dd>
            </div>
          ))}
        </dl>
        <section class="admin-group" hidden={kind === 'upscale'}>
          <div class="row">
            <h3>完整提示词</h3>
            <span class="hint">{prompt && `${prompt.length} 字符`}</span>
            <StatusLine message={copied} />
            <Button size="s" class="end" disabled={!prompt} onClick={() => copyTaskDetailsPrompt(prompt)}>
              复制提示词
            </Button>
          </div>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long prompt is scrolled by keyboard */}
          <section class="task-text" tabIndex={0} aria-label="完整提示词">
            {prompt || '此任务未记录提示词'}
          </section>
        </section>
        <section class="admin-group">
          <h3>{HEADS[kindOf(shown.task)].lower}</h3>
          <Results admin={admin} details={shown} taskId={taskId} />
        </section>
      </div>
    );
  }

  const dialog = openConsoleDialog(admin, {
    id: 'taskDetailsDialog',
    class: 'wide',
    closeLabel: '关闭任务详情',
    unsaved: false,
    // The callback reads `dialog` when it runs, so it mustn't run before openConsoleDialog has
    // returned: the constant has no value until then.
    onClose: () => dialog.element.querySelectorAll<HTMLMediaElement>('video, audio').forEach(unload),
    content: close => ({
      ...HEADS[details ? kindOf(details.task) : 'unread'],
      body: (
        <>
          <StatusLine message={status} />
          {details && renderTaskDetails(details)}
          <div class="actions">
            <Button onClick={close}>关闭</Button>
          </div>
        </>
      ),
    }),
  });
  // Started after the dialog is open and not awaited. read() turns a failed request into a
  // message, so that failure doesn't surface as an unhandled rejection.
  void read();
}

/**
 * A pending submission is tested before isActive, so it keeps its own heading even if the task
 * also counts as active. The failure heading is left for the remaining rows.
 */
function errorHead(row: AdminTaskRow): { title: string; line: string } {
  if (row.recordKind === 'submission_pending' || row.submissionPending)
    return { title: '提交说明', line: '提交结果尚待确认，请继续查看原任务' };
  if (isActive(row)) return { title: '任务查询说明', line: '当前查询尚未确认最终结果' };
  return { title: '任务错误详情', line: '查看本次任务的失败原因' };
}

export function openTaskError(admin: AdminConsole, row: AdminTaskRow): void {
  openConsoleDialog(admin, {
    id: 'taskErrorDialog',
    unsaved: false,
    content: close => ({
      ...errorHead(row),
      body: (
        <>
          <dl>
            <dt class="label">任务编号</dt>
            <dd>{taskSelectionId(row)}</dd>
          </dl>
          <h3>错误信息</h3>
          <pre class="task-text fail">{taskErrorText(row.error) || '未记录错误详情'}</pre>
          <div class="actions">
            <Button onClick={close}>关闭</Button>
          </div>
        </>
      ),
    }),
  });
}
