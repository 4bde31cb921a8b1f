// Asks the user before a rejected analysis request is sent again, because that may cost money.
// No other module imports this one.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';

export const isAnalysisGatewayError = (error: unknown): boolean =>
  error instanceof Failure && error.code === 'upstream_rejected' && /HTTP\s*50[234]\b/.test(error.message);

export function confirmAnalysisRecovery(error: unknown): Promise<boolean> {
  const status = /HTTP\s*\d+/.exec(messageOf(error))?.[0] ?? '网关错误';
  return siteConfirm({
    variant: 'notice',
    title: 'AI 服务暂时不可用',
    description: `服务商未能完成当前片段（${status}）。已完成的解析结果会保留，仅重试当前失败片段。`,
    note: '重试会重新调用服务商，可能产生费用。若持续失败，请稍后继续，或联系管理员检查对应模型与服务状态。',
    confirmText: '重试当前片段',
  });
}

export const pausedAnalysisError = (): Failure & { recoveryHandled: true } =>
  Object.assign(new Failure('已暂停，已完成内容和草稿已保留。稍后点击原操作即可继续。'), { recoveryHandled: true } as const);
