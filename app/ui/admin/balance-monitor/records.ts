// The cloud's records of the upstream platforms whose balances it watches.

export const ADAPTERS = {
  newapi: {
    choice: 'New API · 账户余额',
    balance: '账户剩余余额',
    help: '填写个人设置里的账户访问令牌，模型调用 Key 不一定有查询权限。',
  },
  workbench: {
    choice: 'New API / 工作台 · Key 配额',
    balance: 'Key 剩余配额',
    help: '使用 /api/usage/token 查询 Key 剩余配额，适用于支持此协议的平台。',
  },
  kontony: {
    choice: 'Kontony · 账户余额',
    balance: 'API 剩余积分',
    help: '填写 Kontony 的 API Key，保存后自动查询 API 积分。余额低于或等于预警线时提醒。',
  },
  custom: {
    choice: '其他平台 · 自定义查询',
    balance: '剩余额度',
    help: '按上游文档选择鉴权方式，填写查询路径和余额字段；这里只查询余额。',
  },
  gateway: { choice: '插件只读渠道', balance: '剩余额度', help: '来自插件的只读渠道；在这里设置预警线并启用。' },
};

export interface BalanceMonitorEntry {
  id: string;
  name: string;
  origin: string;
  adapter: string;
  userId?: string;
  path?: string;
  field?: string;
  authType?: string;
  unit: string;
  /** The shown balance is the platform's raw value divided by this. */
  divisor?: number;
  threshold: number;
  enabled: boolean;
  allowHttp?: boolean;
  /** True if a credential is stored. */
  configured: boolean;
  revision: unknown;
  status: string;
  balance?: number | null;
  unlimited?: boolean;
  error?: string;
  failures?: number;
  successAt?: number | string | null;
}

export interface BalanceNotificationSettings {
  enabled: boolean;
  /** True if a token is stored. */
  configured: boolean;
  /** Seconds until a problem that lasts is reported again. */
  cooldown: number;
}

export interface BalanceMonitorSnapshot {
  monitors: BalanceMonitorEntry[];
  /** Newest first. */
  events: { message: string; created_at: number | string }[];
  notifications: BalanceNotificationSettings;
  preview?: boolean;
  lastScheduled?: number | null;
  serverTime: number;
}
