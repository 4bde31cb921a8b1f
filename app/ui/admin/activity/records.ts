// The cloud's records of what users did with the creative services.
import { Failure } from '../../../rules/failure.ts';
import { type JsonObject, own } from '../../../rules/records.ts';
import type { SkillPackage } from '../../../rules/skill-package.ts';
import { messageInReply, request, withUserMessage } from '../../kit/request.ts';
import { withQuery } from '../frame/request.ts';

/**
 * Holds the labels for action and state codes, the shapes of a record and its detail, and the
 * request that fetches them. The list and the detail dialog both read through readActivity and
 * differ only in query, time limit and expected type. The keys of the two tables also serve as
 * filter values sent to the server, and their order is the order of the options.
 */
export const ACTIONS = {
  adapt: '网文转剧本',
  split: '切分镜头',
  extract: '提取资产',
  analyze: '分析分镜',
  associate: '关联资产',
  prompt: '生成提示词',
  creative: '创作推理',
  settings: '保存配置',
  test: '接口测试',
  'creative-route-save': '模型路由',
  'script-save': '剧本文档',
  'skill-save': '保存 SKILL',
  'script-assets-v1': '历史资产提取',
  'script-prompt-v1': '历史提示词',
  'workflow-storyboard-v1': '历史剧本/分镜',
  'workflow-creative-v1': '历史创作推理',
};

/**
 * The code completed is left out on purpose of the options: stateLabel maps it to succeeded, and
 * an entry here would add a second choice with the same label.
 */
export const STATES = {
  succeeded: '成功',
  failed: '失败',
  processing: '处理中',
  unconfirmed: '待核对',
  replayed: '原请求重放',
  saved: '已保存',
  published: '已发布',
  unlisted: '已下架',
};

/**
 * A code without a label is shown as it is, so a new server code stays readable.
 */
export const actionLabel = (code: string): string => own(ACTIONS, code) ?? code;
export const stateLabel = (code: string): string => own(STATES, code === 'completed' ? 'succeeded' : code) ?? code;

export interface CreativeActivityRecord {
  id: string;
  created_at: string;
  username: string;
  loginName?: string;
  action: string;
  title: string;
  status: string;
  project_id?: string;
  request_id?: string;
  source?: string;
  error?: string;
}

/**
 * An absent or null skillPackage means the Skill is text only, and the dialog then offers just the
 * prompt for download.
 */
export interface SkillAsset {
  id?: string;
  name?: string;
  prompt?: string;
  version?: number;
  skillNote?: string;
  skillPackage?: SkillPackage | null;
}

export interface CreativeActivityDetail {
  record: CreativeActivityRecord;
  snapshot?: {
    note?: string;
    assets?: SkillAsset[];
    asset?: SkillAsset;
    input?: JsonObject;
    result?: unknown;
    scriptText?: unknown;
    document?: JsonObject;
    configuration?: unknown;
    /** The requests that really went to a model. */
    attempts?: unknown[];
  } | null;
  receipt?: { status: string; response_status?: number; updated_at?: string; result?: unknown } | null;
}

const FAILED = '记录读取失败';

/**
 * The type T is the caller's claim about the reply; only ok is checked here, not the other fields.
 */
export async function readActivity<T>(
  query: Record<string, string | number>,
  timeoutMs: number,
  signal: AbortSignal,
): Promise<T> {
  const options = { timeoutMs, signal, message: messageInReply, fallback: FAILED, unreadableText: FAILED };
  const reply = await request<T & { ok?: boolean }>(withQuery('/api/admin/creative-activity', query), options).catch(error => {
    throw withUserMessage(error);
  });
  // Anything but a literal true counts as failure, including an empty reply. The server's own
  // message is preferred, with FAILED as the last resort.
  if (reply?.ok !== true) throw new Failure(messageInReply(reply) || FAILED);
  return reply;
}
