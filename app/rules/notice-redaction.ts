import { cut } from './text.ts';

/**
 * Hides credentials, addresses and suppliers in texts. The order of the rules matters: later ones rely on what earlier ones have
 * replaced. Some quantifiers have limits, because a long text could make a search slow.
 */

export const SERVICE = '生成服务';
const HIDDEN = {
  credential: '[凭据已隐藏]',
  key: '[密钥已隐藏]',
  value: '[已隐藏]',
  service: '[服务信息已隐藏]',
  number: '[诊断编号已隐藏]',
  address: '[地址已隐藏]',
  path: '[路径已隐藏]',
} as const;

type Rule = readonly [pattern: RegExp, text: string];
const apply = (text: string, rules: readonly Rule[]): string =>
  rules.reduce((result, [pattern, replacement]) => result.replace(pattern, replacement), text);

const escapeRegExp = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&');

/** These names also occur inside other words, so they count only as whole words. */
const WHOLE_NAMES = 'Qingchuan|Sixi|Yuexi|Jinghong|Shengsuanyun|Qora|Wanzhou|Wanxiang|Chaosheng|Mili|Wudao|Nimbus|JD|ZX|Alin|H3';
const ANY_NAMES = [
  'Modelink(?:\\s*Studio)?|DesignKit|Fotor(?:ib)?|Aether|AstraShot',
  '晴川|四喜|月汐|惊鸿|胜算云|万相|晚舟|雾岛|万舟|潮生|悟道|米粒',
  'DerODO|MealCC|MealICC|Kontony(?:\\s*SD2)?|VideoGoGo|Dramacc|予光|MiniMaxH3|Viraldance|Vinted(?:\\s*牛来)?|Alliex|9yAPI',
  'Xinbi(?:\\s*API)?|KSYUN|Ygai|AI007|Xingliu|Weijin|Qinnaonao|Bagege|Shishi|Linghui|Caigou(?:\\s*AI)?|菜狗(?:\\s*AI)?',
  '星流|微金(?:\\s*ONE\\s*API)?|囡囡|巴格格|石石科技|新币|金山云|牛来|阿林|阿霖|灵绘|灵汇|Runway',
].join('|');
const SUPPLIERS: Rule = [new RegExp(`(?:\\b(?:${WHOLE_NAMES})\\b|${ANY_NAMES})(?:\\s*(?:视频)?接口)?`, 'gi'), SERVICE];

const SECRET_KEY = /\b(?:sk[-_]|rz_)[A-Za-z0-9_-]{8,}/g;
const CAIGOU = '(?:菜狗(?:\\s*AI)?|Caigou(?:\\s*AI)?|生成服务)';
const OLD_UPLOAD: Rule = [
  new RegExp(`${CAIGOU}\\s*素材上传连接中断，结果待核对；视频尚未提交，请先在\\s*${CAIGOU}\\s*素材管理检查`, 'gi'),
  '素材上传连接中断，上传结果待核对；视频尚未提交，请联系管理员核查',
];

/** For the program's own notices. Hides only credentials, web addresses and supplier names. */
export function publicNoticeText(value: unknown, providerNames: readonly string[] = []): string {
  let text = apply(textOf(value), [[/(?:\bAuthorization\s*[:=]\s*)?\bBasic\s+[^\s,;；。"'}]+/gi, HIDDEN.credential], OLD_UPLOAD]);
  for (const name of providerNames.map(one => one.trim()).filter(Boolean))
    text = text.replace(new RegExp(escapeRegExp(name), 'gi'), SERVICE);
  return apply(text, [
    [/\bBearer\s+(?!\[已隐藏\])[^\s,;"'}]+/gi, `Bearer ${HIDDEN.value}`],
    [SECRET_KEY, HIDDEN.key],
    [/\b(api[_-]?key|authorization|access[_-]?token)\b\s*["']?\s*[:=]\s*["']?(?!\[已隐藏\])[^\s,;"'}]+/gi, `$1=${HIDDEN.value}`],
    [/https?:\/\/[^\s<>"'，；。]+/gi, HIDDEN.address],
    SUPPLIERS,
  ]);
}

/** Any value as trimmed text; an absent one is empty. */
export const textOf = (value: unknown): string => {
  try {
    return String(value ?? '').trim();
  } catch {
    return ''; // an object without a text form has nothing to show
  }
};

const ASSIGNED = `\\s*["']?\\s*[:=]\\s*(?:"[^"\\r\\n]*"|'[^'\\r\\n]*'|[^\\s,;；。}]+)`;
const ADDRESS_END = '[^\\s<>"\'，；。]';
const hostRule = (endings: string, boundary = ''): Rule => [
  new RegExp(`\\b(?:[a-z0-9-]{1,63}\\.){1,30}(?:${endings})${boundary}(?::\\d+)?(?:/${ADDRESS_END}*)?`, 'gi'),
  HIDDEN.address,
];
const ENDINGS = 'com|net|org|cn|io|ai|dev|app|top|xyz|cc|cloud|test|invalid';
const hosts = {
  page: hostRule(ENDINGS),
  wide: hostRule(`${ENDINGS}|site|store|online|tech|pro|vip|co|me|tv|us|uk|hk`, '(?![A-Za-z0-9-])'),
};

const ENCODED_ADDRESS: Rule = [new RegExp(`(?:https?|wss?|ftp)%3a%2f%2f${ADDRESS_END}+`, 'gi'), HIDDEN.address];
const OFFICIAL_SITES: readonly Rule[] = [
  [/官网|官方网站|官方平台/g, SERVICE],
  [/\b(?:Roboneo|Meitu)\b|美图/gi, SERVICE],
];

const diagnosticRules = (host: Rule): readonly Rule[] => [
  [/(?:\bAuthorization\s*[:=]\s*)?\b(?:Bearer|Basic)\s+(?!\[)[^\s,;；。"'}]+/gi, HIDDEN.credential],
  [
    new RegExp(
      `\\b(?:[a-z0-9]{1,32}[_-]){0,4}(?:api[_-]?key|access[_-]?token|refresh[_-]?token|authorization|cookie|password|secret(?:[_-]?key)?|credential|token)\\b${ASSIGNED}`,
      'gi',
    ),
    HIDDEN.credential,
  ],
  [
    new RegExp(
      `\\b(?:provider|supplier|vendor|upstream[_-]?model|endpoint|base[_-]?url|channel)(?:[_-]?(?:name|id))?\\b${ASSIGNED}`,
      'gi',
    ),
    HIDDEN.service,
  ],
  [/(?:供应商|渠道|上游模型|接口地址|上游名称)\s*[：:=]\s*[^\s,;；。]+/g, HIDDEN.service],
  [/\b(?:request|trace|log|ray)[ _-]?id\b\s*[:=]\s*[A-Za-z0-9_:-]+/gi, HIDDEN.number],
  [/\b[A-Za-z0-9._%+-]{1,64}@[A-Za-z0-9.-]{1,253}\.[A-Za-z]{2,}/g, HIDDEN.address],
  [new RegExp(`(?:https?|wss?|ftp)://${ADDRESS_END}+`, 'gi'), HIDDEN.address],
  host,
  [/\b\d{1,3}(?:\.\d{1,3}){3}\b(?::\d+)?/g, HIDDEN.address],
  [/\[(?:[0-9a-f]{0,4}:){2,8}[0-9a-f:]{0,45}\](?::\d+)?/gi, HIDDEN.address],
  [SECRET_KEY, HIDDEN.credential],
  [/\beyJ[A-Za-z0-9_-]+\.[A-Za-z0-9_-]+\.[A-Za-z0-9_-]+/g, HIDDEN.credential],
  [/(?:\b[A-Za-z]:\\|\/(?:srv|home|var|etc|opt)\/)[^\s"'，；。]*/gi, HIDDEN.path],
];
const diagnostics = { page: diagnosticRules(hosts.page), wide: diagnosticRules(hosts.wide) };

/**
 * For texts that come from a supplier. `identities` are names of configured services. `wide` also finds encoded addresses, more
 * kinds of host names and the names of official sites.
 */
export function redactGenerationDiagnostic(value: unknown, identities: readonly string[] = [], wide = false): string {
  let text = textOf(value)
    .replace(/[\x00-\x08\x0b-\x1f\x7f]/g, '')
    .trim();
  if (wide) text = apply(text.replaceAll('\\/', '/'), [ENCODED_ADDRESS]);
  const names = [...new Set(identities.map(one => one.trim()).filter(Boolean))].sort((a, b) => b.length - a.length);
  for (const name of names) {
    const whole = /^[A-Za-z0-9_-]+$/.test(name);
    text = text.replace(
      new RegExp(whole ? `(?<![A-Za-z0-9_])${escapeRegExp(name)}(?![A-Za-z0-9_])` : escapeRegExp(name), 'gi'),
      SERVICE,
    );
  }
  if (wide) text = apply(text, OFFICIAL_SITES);
  return cut(publicNoticeText(apply(text, diagnostics[wide ? 'wide' : 'page'])), 4000);
}

const SHORTER: readonly Rule[] = [
  [/当前账号的视频任务名额已满[，,]请稍后续发/g, '当前生成任务数已达上限，请稍后重试'],
  [/生成服务返回积分不足，请联系管理员核查该任务使用的账户积分/g, '本次生成可用积分不足，请联系管理员核查'],
  [/生成服务返回可用额度不足，请联系管理员核查额度/g, '生成额度不足，请联系管理员核查'],
  [/生成服务返回余额不足，请联系管理员核查余额/g, '本次生成可用余额不足，请联系管理员核查'],
  [/生成服务当前没有可用账号，请联系管理员检查账号状态/g, '暂无可用生成账号，请联系管理员处理'],
  [/生成服务请求频率超过限制，请稍后重试/g, '请求过于频繁，请稍后重试'],
  [/(?:上游|供应商|服务商|提供方|生成服务)的?(?:返回|提示|报告|表示|反馈)?了?/g, ''],
  [/\b(?:upstream|provider|supplier|vendor)\b(?:\s(?:returned|reported|response)\b)?\s*[:：]?/gi, ''],
  [/\[(?:地址|路径|凭据|密钥|服务信息|诊断编号)已隐藏\]/g, ''],
  [/(?:Bearer|Basic|api[_-]?key|authorization|access[_-]?token)\s*[=:]?\s*(?:\[已隐藏\])?/gi, ''],
  [/请联系管理员按任务编号核查/g, '请联系管理员核查'],
  [/未返回具体原因/g, '未提供具体原因'],
  [/^[，,；;：:\s]+/, ''],
  [/(?<![；;，,\s])[；;，,\s]+$/, ''],
  [/[；;](?:\s*[；;])+/g, '；'],
];

/** Shortens known phrases, and removes the placeholders of hidden parts. */
export const conciseGenerationDiagnostic = (value: unknown): string => apply(textOf(value), SHORTER).trim();
