/*
 * Fixes which tabs the console can have, their texts and icons, and how the navigation groups and
 * orders them. The keys of `pageInfo` become `TabKey`, which the console uses for its tabs and the
 * page for its headings. The finance tabs share one sidebar entry, so the sidebar list mixes tab
 * keys with entries of other kinds.
 */
import type { IconName } from '../../kit/design/icon.tsx';

export interface PageInfo {
  title: string;
  subtitle: string;
  /** Replaces `subtitle` for administrators other than the super administrator. */
  ordinarySubtitle?: string;
  icon: IconName;
}

/**
 * `satisfies` checks each entry but keeps the exact keys, from which `TabKey` is derived. A
 * `Record<string, PageInfo>` annotation would make every string a valid tab.
 */
export const pageInfo = {
  overview: { title: '运营概览', subtitle: '查看今天的核心经营情况', icon: 'layout-dashboard' },
  users: { title: '用户管理', subtitle: '搜索用户并管理充值、余额和账号状态', icon: 'users' },
  tasks: { title: '图片与视频任务', subtitle: '按类型查看任务、完整提示词、生成耗时和失败原因', icon: 'clapperboard' },
  api: { title: 'API配置', subtitle: '按上游服务管理 Provider、模型能力和价格', icon: 'network' },
  imageApi: { title: 'AI 模型', subtitle: '管理生图与推理模型', icon: 'image' },
  studioStyles: { title: '画风管理', subtitle: '统一维护剧本制作的公共画风与分类提示词', icon: 'palette' },
  ledger: {
    title: '余额流水',
    subtitle: '查看充值、余额修正、消费和退款记录',
    ordinarySubtitle: '查看余额修正、消费和退款记录',
    icon: 'wallet-cards',
  },
  payments: { title: '在线充值', subtitle: '配置扫码支付并查看自动到账订单', icon: 'wallet-cards' },
  rechargeAudit: { title: '管理员充值记录', subtitle: '查看每位管理员给哪些用户充值及充值金额', icon: 'wallet-cards' },
  business: {
    title: '经营统计',
    subtitle: '查看真实充值收入、余额折算收入、成本与利润',
    ordinarySubtitle: '查看成本和任务扣款统计',
    icon: 'wallet-cards',
  },
  announcement: { title: '系统公告', subtitle: '启用后自动弹窗提醒，更新公告会再次通知用户', icon: 'megaphone' },
  customerService: { title: '客服设置', subtitle: '设置客服二维码与微信群二维码', icon: 'message-circle' },
  creativeActivity: { title: '创作使用记录', subtitle: '查看剧本、SKILL、提示词、调用结果和当次配置', icon: 'book-open' },
} satisfies Record<string, PageInfo>;

export type TabKey = keyof typeof pageInfo;

/** The tabs behind the sidebar's entry "财务管理", with their labels in the tab bar. */
export const FINANCE_TABS = [
  { value: 'ledger', label: '余额流水' },
  { value: 'payments', label: '在线充值' },
  { value: 'rechargeAudit', label: '人工充值' },
  { value: 'business', label: '经营汇总' },
] as const;

export const isFinanceTab = (key: TabKey): boolean => FINANCE_TABS.some(tab => tab.value === key);

/**
 * In display order. `finance`, `balanceMonitor` and `adminRewards` aren't tab keys, so the sidebar
 * must handle them before it looks up a tab.
 */
export const SIDEBAR = [
  'overview',
  'users',
  'tasks',
  'api',
  'imageApi',
  'studioStyles',
  'finance',
  'announcement',
  'customerService',
  'balanceMonitor',
  'adminRewards',
  'creativeActivity',
] as const;
