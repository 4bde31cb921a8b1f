// A route that the user has confirmed for a queue: a shot that has certainly failed is tried again with one backup model, within
// the user's cost limit. Every attempt reserves its estimated price before it is sent.
// No screen uses this module: nothing in the program creates such a route.
import { Failure } from '../failure.ts';
import { money } from '../prices.ts';
import { own, setOwn } from '../records.ts';
import {
  nextVideoSettings,
  OVERRIDE_FIELDS,
  type VideoAutoRoute,
  type VideoRoutePlan,
  type VideoRunSettings,
  type VideoServiceModel,
  type VideoSubmitRequest,
  type WorkflowVideoJob,
  type WorkflowVideoRun,
} from './video-run.ts';
import { attemptPrice, validateVideoSettings } from './video-settings.ts';

type Models = readonly VideoServiceModel[];

const PRICE_TOLERANCE = 0.000_000_1;
const BACKUP_DELAY_MS = 1000;

const refused = (message: string) => new Failure(message, { status: 422 });
const fits = (route: VideoAutoRoute, amount: number) => route.committed + amount <= route.maxCost + PRICE_TOLERANCE;

/** The price of one attempt. */
export function routePrice(settings: VideoRunSettings, models: Models): number {
  const price = attemptPrice(settings, models);
  if (price === null) throw refused('自动路由需要明确的模型价格，请刷新模型目录');
  return money(price);
}

export function buildVideoRoute(run: WorkflowVideoRun, models: Models, backupModel: string, maxCost: number): VideoAutoRoute {
  if (!Number.isFinite(maxCost) || maxCost <= 0) throw new Failure('请填写大于零的本轮费用上限');
  if (run.jobs.some(job => job.request || job.taskId || (job.state !== 'pending' && job.state !== 'retry')))
    throw new Failure('自动路由须在新批次尚未提交时配置，已有任务请使用失败镜头换模型');
  const jobs: Record<string, VideoRoutePlan> = {};
  let sum = 0;
  for (const job of run.jobs) {
    const primary = nextVideoSettings(run, job);
    if (primary.model === backupModel) throw new Failure('备用模型不能与主模型相同');
    const backup = { ...primary, model: backupModel, retries: 0 };
    validateVideoSettings(primary, models, job);
    validateVideoSettings(backup, models, job);
    const plan = { primary, primaryCost: routePrice(primary, models), backupCost: routePrice(backup, models), backup };
    sum += plan.primaryCost * (1 + primary.retries) + plan.backupCost;
    setOwn(jobs, job.id, plan);
  }
  const maximum = money(sum);
  if (maximum > maxCost) throw new Failure(`含全部重试与备用模型最多预计 ${maximum}，超过费用上限 ${maxCost}`);
  return { enabled: true, maximum, maxCost, committed: 0, reservations: {}, jobs, createdAt: Date.now() };
}

/** The route and the confirmed price of this attempt. Null if the run has no route. */
export function routePlan(
  { autoRoute: route }: WorkflowVideoRun,
  job: WorkflowVideoJob,
  request: VideoSubmitRequest | null | undefined,
): { route: VideoAutoRoute; amount: number } | null {
  if (!route?.enabled) return null;
  const plan = own(route.jobs, job.id);
  if (!plan) throw refused('镜头已变更，请关闭自动路由后手动生成，或新建批次重新配置');
  const [planned, amount] = job.autoRouteUsed ? [plan.backup, plan.backupCost] : [plan.primary, plan.primaryCost];
  if (OVERRIDE_FIELDS.some(field => request?.settings[field] !== planned[field]))
    throw refused('生成参数已变化，请关闭自动路由或重新配置');
  return { route, amount };
}

/** Refuses a request with other settings or a higher price than the user has confirmed. */
export function validateRouteCatalog(
  run: WorkflowVideoRun,
  job: WorkflowVideoJob,
  request: VideoSubmitRequest,
  models: Models,
): void {
  const plan = routePlan(run, job, request);
  if (!plan) return;
  validateVideoSettings(request.settings, models, job);
  if (routePrice(request.settings, models) > plan.amount + PRICE_TOLERANCE)
    throw refused('模型价格已上涨，请关闭自动路由后重新核对费用，或新建批次重新配置');
}

/** A repeated request with the same key doesn't reserve its price again. */
export function reserveRouteAttempt(run: WorkflowVideoRun, job: WorkflowVideoJob, request = job.request): void {
  const plan = routePlan(run, job, request);
  if (!plan || !request || own(plan.route.reservations, request.key) !== undefined) return;
  const { route, amount } = plan;
  if (!fits(route, amount)) throw new Failure('已达到自动路由费用上限', { status: 402 });
  setOwn(route.reservations, request.key, amount);
  route.committed = money(route.committed + amount);
}

/** Call this after all of the job's own attempts have certainly failed. Returns true if the job now uses its backup model. */
export function tryVideoFallback({ autoRoute: route, mode }: WorkflowVideoRun, job: WorkflowVideoJob, now = Date.now()): boolean {
  const plan = route?.enabled && own(route.jobs, job.id);
  if (!plan || job.autoRouteUsed || mode !== 'running') return false;
  if (!fits(route, plan.backupCost)) {
    job.error = `${job.error ?? ''}；备用模型预计费用超过本轮上限`;
    return false;
  }
  Object.assign(job, {
    autoRouteUsed: true,
    nextSettings: { ...plan.backup },
    attempt: (job.attempt ?? 0) + 1,
    state: 'retry',
    taskId: '',
    images: null,
    media: null,
    relay: null,
    request: null,
    nextAt: now + BACKUP_DELAY_MS,
    error: '原模型已确认失败，按已确认路由切换备用模型',
  } satisfies Partial<WorkflowVideoJob>);
  return true;
}
