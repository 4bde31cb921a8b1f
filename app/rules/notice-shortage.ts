import { textOf } from './notice-redaction.ts';

/**
 * Finds out from a text whether a supplier has run out of money. Such texts have many forms, and some only say that this is
 * possible, conditional or ruled out. Only a clear statement may send a customer to the administrator.
 */

const GAP = '[\\s_-]+';
/** English words that follow one another, joined by white space, "_" or "-". */
const row = (...words: string[]) => words.join(GAP);
const MONEY = '(?:balance|quota|credits?|funds|points?)';
const IS = `(?:${GAP}(?:is|are))?`;
const CHINESE_MONEY = '余额|积分|额度|配额|点数|算力';
const GONE = '不足|不够|耗尽|用完|用尽';
const any = (...patterns: string[]) => new RegExp(patterns.join('|'), 'i');

const REFUND = '(?:本次)?(?:余额|积分|点数)(?:已退回|已退还|未退回|未退还|退回中)';
const GATEWAY_FACTS = `${REFUND}|等待退款|退款处理中|退款失败|退款未完成`;
const FACT_SETS = {
  refund: new RegExp(REFUND, 'g'),
  gateway: new RegExp(GATEWAY_FACTS, 'g'),
  funding: new RegExp(`${GATEWAY_FACTS}|本次未扣费|视频尚未提交|继续查询原任务|不会重新生成`, 'g'),
};
export const refundPattern = REFUND;

/** What a text says about refunds, charges and the task, each fact once. These facts must be kept, whatever else is replaced. */
export const factsOf = (text: string, set: keyof typeof FACT_SETS = 'refund'): string[] => [
  ...new Set(text.match(FACT_SETS[set]) ?? []),
];

const resource = any(
  '余额|积分|额度|配额|余量|点数|次数|算力|账号|账户|号池',
  `\\b(?:${MONEY}|accounts?|credentials?|payment|recharge)\\b`,
);
const doubt = any(
  '如果|假如|假设|倘若|若|可能|疑似|也许|或许|不排除|例如|比如|是否|并非|不是|不代表|不等于|不一定|未确认|尚未确认|不能确认|无法确认',
  '\\b(?:if|might|may|could|possibly|perhaps|whether)\\b',
  `\\b(?:${[row('not', 'due', 'to'), row('not', 'caused', 'by'), row('no', 'evidence', 'of'), row('not', 'confirmed')].join('|')})\\b`,
);
const shortage = any(
  `${GONE}|不充足|清零|没号|无号|没钱|已达上限`,
  '(?:号池|账号池|账户池)(?:已经|已|为)?(?:空|无可用|没有可用|暂无可用)',
  `\\b(?:insufficient|exhausted|depleted|empty|low|${row('not', 'enough')}|${row('no', 'available')}|${row('out', 'of')}|${row('payment', 'required')})\\b`,
);
const condition = any(`(?:${GONE})(?:时|的话|也会)`, `\\b${MONEY}${IS}${GAP}not${GAP}(?:insufficient|exhausted|depleted)\\b`);

function doubtful(clause: string): boolean {
  if (!resource.test(clause)) return false;
  const marker = clause.search(doubt);
  const word = clause.search(shortage);
  return (marker >= 0 && (word < 0 || marker < word)) || condition.test(clause);
}

/** Removes clauses that are unsure about money or accounts. Each leaves an empty clause. */
export const creditDiagnosticEvidenceText = (value: unknown): string =>
  textOf(value)
    .split(/[，,；;。！？!?\r\n]+/)
    .map(clause => (doubtful(clause) ? '' : clause))
    .join('；');

const denial = any(
  `(?:未发生|未出现|不存在|没有发生|没有出现|排除|否认)[^；]{0,16}(?:${CHINESE_MONEY})[^；]{0,8}(?:${GONE})`,
  `(?:${GONE})(?:已被|已经|已)?(?:排除|否认)`,
  `(?:${GONE})(?:并非|不是|不属于)[^；]{0,12}(?:原因|问题)`,
  `\\b(?:not|no)${GAP}(?:insufficient|low|${row('out', 'of')})${GAP}${MONEY}\\b`,
  `\\b(?:insufficient|low)${GAP}${MONEY}(?:${GAP}(?:${row('has', 'been')}|was|is))?${GAP}(?:${row('ruled', 'out')}|${row('not', 'the', 'cause')})\\b`,
);

const stated = any(
  `(?:${CHINESE_MONEY}|余量)(?:[\\s：:=_-]|已经|已|可用|剩余)*(?:不足够|不充足|${GONE}|清零|为零)`,
  `(?:没有|暂无|无|缺少)(?:足够|充足)的?(?:${CHINESE_MONEY})`,
  `\\b(?:insufficient|${row('not', 'enough')}|low)(?:${GAP}(?:available|user))?${GAP}${MONEY}\\b`,
  `\\b${MONEY}(?:${GAP}balance)?${IS}${GAP}(?:insufficient|exhausted|depleted|${row('too', 'low')}|${row('not', 'enough')})\\b`,
  `\\b${row('out', 'of', MONEY)}\\b`,
);
const PRE_CHARGE = /(?:^|；)\s*预扣费额度失败\s*；\s*用户剩余额度\s*[:：]\s*[¥￥]?\s*\d+(?:\.\d+)?(?=\s|；|$)/;
const OLD_NOTICE = /^号池(?:已空，联系管理补号|不足[，, ]+请联系管理补号)(?=[；;。]|$)/;

/** Texts about the customer's own wallet, keys or computer. They tell the customer what to do, so they aren't replaced. */
const WALLET_MESSAGES = [
  /^此 API Key 剩余额度不足，请在密钥管理中调整额度/,
  /^本机任务记录保存失败/,
  /^当前账户需要充值后再提交/,
  /^余额不足，任务未开始$/,
  /^余额不足，请充值后重试$/,
  /^余额不足以预扣本次估算费用 \d+(?:\.\d+)?，请充值后重试；完成后按实际 Token 多退少补$/,
  /^结果已保留，余额不足结算，请充值后恢复原请求；不要重新生成$/,
];

/** Returns the notice that a supplier has no money, with the facts of the text (see `factsOf`). Empty for every other text. */
export function upstreamFundingNotice(value: unknown): string {
  const text = textOf(value);
  if (WALLET_MESSAGES.some(message => message.test(text))) return '';
  const clauses = creditDiagnosticEvidenceText(text)
    .split('；')
    .map(clause => (denial.test(clause) ? '' : clause));
  if (!clauses.some(clause => stated.test(clause)) && !PRE_CHARGE.test(clauses.join('；')) && !OLD_NOTICE.test(text)) return '';
  const facts = factsOf(text, 'funding');
  return `号池不足 请联系管理补号${facts.length ? `；${facts.join('；')}。` : ''}`;
}

const exhausted = any(
  // The program's own notice counts too: callers test the text that the customer sees.
  '(?:账号池|账户池|号池)(?:已经|已|为)?(?:空|耗尽|用尽|不足)',
  '(?:没有|暂无|无)(?:任何)?可用的?(?:账号|账户)',
  '(?:账号|账户)(?:资源)?已(?:耗尽|用尽)',
  '(?:上游|供应商)(?:账号|账户)?(?:没号|无号|没钱)',
  `\\b${row('no', 'available')}${GAP}(?:accounts?|credentials?)\\b`,
  `\\bno${GAP}(?:accounts?|credentials?)${GAP}available\\b`,
  `\\b(?:account|credential)${GAP}pool(?:${GAP}is)?${GAP}(?:empty|exhausted|depleted)\\b`,
  `\\blow${GAP}(?:balance|quota|credits?|funds)\\b`,
  `(?:quota|credits?)${GAP}(?:exceeded|exhausted)`,
  '请联系管理员?补充',
  `insufficient(?:${GAP}user)?${GAP}(?:quota|balance|credits?|funds)`,
  `(?:quota|balance|credits?|funds)${IS}${GAP}(?:insufficient|exhausted|depleted|${row('too', 'low')}|${row('not', 'enough')})`,
  '(?:payment|recharge|top[\\s_-]*up)[\\s_-]*required',
  `${row('out', 'of')}${GAP}(?:quota|balance|credits?|funds)`,
  `(?:${CHINESE_MONEY}|余量).{0,12}(?:${GONE})`,
  '(?:上游|接口|生成服务).{0,80}HTTP\\s*402',
);
/** With `strict`, `isInsufficientComputeError` also accepts these. */
const confirmed = any(
  `(?:${CHINESE_MONEY})[\\s：:=_-]*(?:不充足|不足够|已?清零)`,
  `(?:没有|暂无|无|缺少)(?:足够|充足)的?(?:${CHINESE_MONEY})`,
  `\\b(?:${row('not', 'enough')}|insufficient)(?:${GAP}available)?${GAP}${MONEY}\\b`,
  `\\b(?:points?|credits?)(?:${GAP}balance)?${IS}${GAP}(?:insufficient|exhausted|depleted|${row('not', 'enough')})\\b`,
);
const DEVICE_STORAGE = /^本机任务记录保存失败[：，][\s\S]*视频尚未提交(?:；请释放磁盘空间后重试)?$/;

/**
 * True if a text reports exhausted credit, quota, balance or accounts, even if the text only says that this is possible. With
 * `strict`, unsure clauses don't count.
 */
export function isInsufficientComputeError(value: unknown, strict = false): boolean {
  const text = textOf(value);
  if (DEVICE_STORAGE.test(text)) return false;
  if (!strict) return exhausted.test(text);
  return creditDiagnosticEvidenceText(text)
    .split('；')
    .some(clause => exhausted.test(clause) || confirmed.test(clause));
}
