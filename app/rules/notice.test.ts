import { describe, expect, it } from 'vitest';
import { API_KEY_PREFIX } from './brand.ts';
import {
  customerErrorMessage,
  isInsufficientComputeError,
  isPrivateFaceGenerationError,
  notice,
  publicNoticeText,
  redactGenerationDiagnostic,
  referenceProcessingStatusText,
} from './notice.ts';

const FUNDING = '号池不足 请联系管理补号';
const UNKNOWN = '生成失败，未提供具体原因，请联系管理员核查。';
const nested = (levels: number): unknown => (levels ? { error: nested(levels - 1) } : '内容违规');

describe('the text that a customer gets for an error', () => {
  const unreadable = '参考图片“Linghui 封面.png”无法读取：文件已移动；视频尚未提交';
  const cases: [unknown, string][] = [
    // Nothing to tell
    [undefined, ''],
    [42, ''],
    [{ ok: false }, ''],
    ['ok', 'ok'],
    // Codes
    ['content_moderation_failed', '提示词或参考素材未通过内容审核，请修改后重试'],
    ['no_available_accounts', '暂无可用生成账号，请联系管理员处理'],
    [{ code: 'rate_limit_exceeded' }, '请求过于频繁，请稍后重试'],
    ['constructor', 'constructor'],
    // Money: the customer's own wallet, the supplier's, and texts that don't clearly report a shortage
    [{ code: 'insufficient_credits', credits: 1, requiredCredits: 5 }, '当前账户需要充值后再提交'],
    [{ code: 'insufficient_credits', credits: 1, requiredCredits: 5, upstreamStatus: 402 }, FUNDING],
    ['insufficient_balance', FUNDING],
    ['余额不足，积分已退回', `${FUNDING}；积分已退回。`],
    ['Error: insufficient_user_quota, out of credits', FUNDING],
    ['预扣费额度失败, 用户剩余额度: ¥0.12', FUNDING],
    [FUNDING, FUNDING],
    ['并非余额不足', '并非余额不足'],
    ['可能余额不足', '可能余额不足'],
    ['余额不足时也会失败', '余额不足时也会失败'],
    ['未发生余额不足', '未发生余额不足'],
    ['余额不足，任务未开始', '余额不足，任务未开始'],
    [
      '余额不足以预扣本次估算费用 1.25，请充值后重试；完成后按实际 Token 多退少补',
      '余额不足以预扣本次估算费用 1.25，请充值后重试；完成后按实际 Token 多退少补',
    ],
    // A placeholder never hides a reason that another field gives
    ['生成失败，请稍后重试', UNKNOWN],
    ['task_failed', UNKNOWN],
    ['failed；积分已退回', `${UNKNOWN}积分已退回`],
    ['{"error":"failed","detail":"余额不足"}', FUNDING],
    [{ error: '请求失败（HTTP 502）', detail: '画面包含违规内容' }, '画面包含违规内容'],
    [{ error: '接口请求失败（HTTP 502）', detail: '', data: {} }, '接口请求失败（HTTP 502）'],
    [{ status: 'FAILED: 内容违规' }, '内容违规'],
    [{ code: 1203 }, '错误码 1203，未提供具体原因。'],
    [{ message: '', code: { Code: 400, Type: 'FAILED_RESPONSE' } }, 'FAILED_RESPONSE（错误码 400），未提供具体原因。'],
    [{ error: '生成失败；积分已退回', message: '内容违规' }, '内容违规；积分已退回'],
    [nested(8), '内容违规'],
    [nested(9), ''],
    // Known texts of suppliers
    ['Qingchuan 接口返回：内容违规', '内容违规'],
    ['官网任务失败：内容违规。实际扣费待独立核验。', '内容违规。'],
    [`官网任务失败：${'很'.repeat(200)}`, `${'很'.repeat(159)}…`],
    ['生成失败，请稍后重试；如果持续失败，请修改提示词或重新上传素材。', '请修改提示词或更换素材。'],
    ['生图接口请求失败（HTTP 503），请检查后台模型与尺寸配置', '生图服务返回错误（HTTP 503），本次未取得有效图片'],
    ['图片生成超时，请稍后重试', '生图请求超时，可能发生在生成响应或图片下载阶段；具体原因待核查'],
    [
      '晴川未返回视频地址（SSE 无 media_result；模型 sd-2/pro；事件 start、ping。正式版约 1.5 积分/秒，若号积分不足也会表现为无成片）',
      '未返回视频地址，未取得有效成片',
    ],
    [
      '未返回视频地址(SSE 无 media_result; 模型 sd-2/pro; 事件 start. 正式版约 1.5 积分/秒, 若号积分不足也会表现为无成片)',
      '未返回视频地址，未取得有效成片',
    ],
    [
      { error: 'failed；积分已退回', code: { Type: 'FAILED_RESPONSE', Code: 400 } },
      'FAILED_RESPONSE（错误码 400），未提供具体原因。；积分已退回',
    ],
    [
      '上游网关返回 HTML 错误页（HTTP 523）积分已退回',
      '服务器暂时无法连接，请稍后查看原任务；若持续出现，请联系管理员。积分已退回。',
    ],
    // Errors about the customer's own files are changed less, unless the reason is about a face
    [unreadable, unreadable.replace('Linghui', '生成服务')],
    ['参考图片“甲.png”无法读取：sk-abcdefgh12345678 人脸；视频尚未提交', '参考图片“甲.png”无法读取： 人脸；视频尚未提交'],
  ];
  it.each(cases)('is the right one for %j', (value, text) => expect(customerErrorMessage(value)).toBe(text));
});

it('removes credentials, addresses and supplier names from error texts', () => {
  const secrets = [
    'Authorization: Bearer abc.def-123456',
    'authorization=Basic dXNlcjpwYXNz',
    '"api_key": "k-998877"',
    "password='hunter two'",
    'refresh_token=rt998877',
    'client_secret=cs998877',
    'sk-live998877665544',
    `${API_KEY_PREFIX}998877665544`,
    'eyJhbGciOi998877.eyJzdWIi998877.c2ln998877',
    'https://user:pw@api.example.com/v1?key=998877',
    'wss://socket998877.example.net/x',
    'api998877.example.cloud:8443/v1/videos',
    '10.99.88.77:8080',
    '[fe80::99:8877]:443',
    'ops998877@example.org',
    '/home/service998877/app.log',
    'D:\\service998877\\app.log',
    'provider_name: Shop998877',
    '渠道：Shop998877',
    'request_id=req-998877',
    'Kontony SD2 接口',
    '菜狗 AI',
  ];
  const leaked = /99\.?88|998877|99:8877|abc\.def|dXNl|hunter|user:pw|example|Kontony|菜狗/;
  for (const secret of secrets) {
    const text = `画面生成中断，${secret} 请更换素材`;
    for (const shown of [customerErrorMessage(text), customerErrorMessage({ detail: [text] })]) {
      expect(shown, secret).not.toMatch(leaked);
      expect(shown, secret).toContain('画面生成中断');
      expect(shown, secret).toContain('请更换素材');
    }
  }
});

it('changes only credentials, web addresses and supplier names in a notice', () => {
  const cases: [string, string][] = [
    ['Linghui 接口繁忙', '生成服务繁忙'],
    ['Bearer abc123', 'Bearer [已隐藏]'],
    ['api_key: "abc"', 'api_key=[已隐藏]"'],
    ['已保存到 D:\\视频，访问 https://a.example/b?c=1，完成', '已保存到 D:\\视频，访问 [地址已隐藏]，完成'],
    ['me@example.com 10.0.0.1', 'me@example.com 10.0.0.1'],
    ['Military H3O jdk', 'Military H3O jdk'],
  ];
  for (const [text, shown] of cases) expect(notice.text(text)).toBe(shown);
  expect(publicNoticeText('来自 Foo+Bar 的提示', [' foo+bar '])).toBe('来自 生成服务 的提示');
});

it('also hides encoded addresses, more host names and official sites if `wide` is true', () => {
  const text = '见 https:\\/\\/a.example\\/b，https%3A%2F%2Fa.example%2Fb，shop.store 与官网 Meitu';
  expect(redactGenerationDiagnostic(text, [], true)).toBe('见 [地址已隐藏]，[地址已隐藏]，[地址已隐藏] 与生成服务 生成服务');
  expect(redactGenerationDiagnostic('ab abc ab-c', ['ab', 'ab-c'])).toBe('生成服务 abc 生成服务');
});

it('recognises a supplier without credit, and with `strict` ignores a shortage that is only possible', () => {
  const cases: [string, boolean, boolean][] = [
    [customerErrorMessage('HTTP 403 余额不足'), true, true],
    ['账号池已空', true, true],
    ['quota exceeded', true, true],
    ['接口返回 HTTP 402', true, true],
    ['可能余额不足', true, false],
    ['本机任务记录保存失败：空间额度不足，视频尚未提交', false, false],
    ['HTTP 401 登录已失效', false, false],
  ];
  for (const [text, wide, strict] of cases)
    expect([isInsufficientComputeError(text), isInsufficientComputeError(text, true)], text).toEqual([wide, strict]);
});

it('recognises a refused face, but not an error of the program’s own face masking', () => {
  expect(isPrivateFaceGenerationError('input contains real_person')).toBe(true);
  expect(isPrivateFaceGenerationError(referenceProcessingStatusText('no_face'))).toBe(false);
  expect(isPrivateFaceGenerationError('提交失败：处理第 2 张参考图时人脸模型出错；视频尚未提交')).toBe(false);
  expect(referenceProcessingStatusText('__proto__')).toBe('此任务未保存人脸处理记录');
});

it('stays quick on long hostile texts', () => {
  const started = performance.now();
  for (const part of ['a.', 'a-', ':', '[::', 'a@', ' ；', '余额 ', 'x '])
    customerErrorMessage(part.repeat(200_000 / part.length));
  expect(performance.now() - started).toBeLessThan(10_000);
});
