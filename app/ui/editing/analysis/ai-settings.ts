// The signed-in account and its two AI interfaces. The cloud keeps the keys. A typed key stays in its field until it is saved.
import { messageOf } from '../../../rules/failure.ts';
import { notice } from '../../../rules/notice.ts';
import { workspace } from '../../kit/page/frame-client.ts';
import { installPackageCache } from '../../kit/projects/package-cache.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import type { Plans } from '../cutting/plans.ts';
import { api } from '../page/api.ts';
import type { Editor } from '../page/editor.ts';
import { workflowAddress } from '../page/embedding.ts';
import { answeredWindows, isAnalysed, notAnalysed } from './clip.ts';

/**
 * The kinds that fillConfig resets and hasUnsavedFields compares. `fields`, `lines` and the body
 * sent by saveConfig name both kinds by hand, so a new kind has to be added there as well.
 */
export const INTERFACE_KINDS = ['vision', 'transcription'] as const;
export type InterfaceKind = (typeof INTERFACE_KINDS)[number];

/**
 * Holds the text exactly as it stands in the inputs. Spaces around it are cut off when it is
 * compared or sent.
 */
interface InterfaceFields {
  endpoint: string;
  model: string;
  apiKey: string;
}

/**
 * The reply holds no key, just `keyConfigured`. Whether analysis may start is read from the two
 * flags below, not from a filled endpoint or model.
 */
type AiConfig = Partial<Record<InterfaceKind, { endpoint?: string; model?: string; keyConfigured?: boolean }>> & {
  visionConfigured?: boolean;
  transcriptionConfigured?: boolean;
};

export interface SignedIn {
  user?: { username: string; loginName?: string } | null;
}

/**
 * Without an outcome the line is neutral, as while a request is still running.
 */
export interface StatusLine {
  text: string;
  outcome?: 'ok' | 'fail';
}

const SETTINGS_PATH = '/api/editing/settings';

const ANALYSE_AGAIN = {
  variant: 'notice',
  title: '清除已完成的分析？',
  description: '接口已保存。保留则继续使用现有分析；清除后可重新分析全部素材，由服务商重新计费。',
  confirmText: '清除分析',
  cancelText: '保留分析',
} as const;

export type AiSettings = ReturnType<typeof createAiSettings>;

export function createAiSettings({ shell, form }: Pick<Editor, 'shell' | 'form'>, plans: Pick<Plans, 'invalidatePlan'>) {
  const { state } = shell;
  let user: SignedIn['user'] = null;
  let config: AiConfig = {};
  // Becomes true once the settings have been read successfully. After a failure, or without an
  // account, it stays false, so makeSure asks for the account again and notices a sign-in that
  // happened meanwhile.
  let isRead = false;
  // The key starts empty even if one is saved. Any typed key therefore counts as an unsaved
  // change.
  const savedFields = (kind: InterfaceKind): InterfaceFields => ({
    endpoint: config[kind]?.endpoint ?? '',
    model: config[kind]?.model ?? '',
    apiKey: '',
  });
  const fields = { vision: savedFields('vision'), transcription: savedFields('transcription') };
  const lines: Record<InterfaceKind | 'config', StatusLine> = {
    vision: { text: '' },
    transcription: { text: '' },
    config: { text: '' },
  };

  // Replaces the whole line, so leaving out the outcome also removes an earlier success or failure
  // mark.
  function say(line: keyof typeof lines, text: string, outcome?: StatusLine['outcome']): void {
    lines[line] = { text: notice.text(text), outcome };
    shell.draw();
  }

  /** Also says it in the status strip, because other views may still show a message that asks for these settings. */
  function tell(text: string): void {
    say('config', text, 'ok');
    shell.message(text);
  }

  // Overwrites what was typed, including the keys, and drops old test results. So it runs just
  // after a successful reply. Empty settings leave both kinds unconfigured. The general `config`
  // line is kept.
  function fillConfig(settings: AiConfig | null | undefined): void {
    config = settings ?? {};
    for (const kind of INTERFACE_KINDS) {
      fields[kind] = savedFields(kind);
      lines[kind] = { text: '' };
    }
  }

  // Trims a copy, so that spaces don't vanish from an input while the user is still typing.
  function typed(kind: InterfaceKind): InterfaceFields {
    const { endpoint, model, apiKey } = fields[kind];
    return { endpoint: endpoint.trim(), model: model.trim(), apiKey: apiKey.trim() };
  }

  // Clears the busy flag even if the work fails, and still passes the failure on. The caller has
  // to catch it, as analyze does for makeSure.
  async function whileBusy(work: () => Promise<void>): Promise<void> {
    state.configBusy = true;
    shell.render();
    await work().finally(() => {
      state.configBusy = false;
      shell.render();
    });
  }

  // The parentheses are needed, because a statement that begins with a brace would be read as a
  // block. If the request fails, `user` keeps its old value.
  async function readUser(): Promise<void> {
    ({ user } = await api<SignedIn>('/auth/me', { timeoutMs: 15_000 }));
  }

  async function readConfig(): Promise<void> {
    fillConfig((await api<{ settings?: AiConfig }>(SETTINGS_PATH, { timeoutMs: 15_000 })).settings);
    isRead = true;
  }

  // The account comes first, because the preferences, the workspace owner and the package cache
  // are chosen by its name. If a later step fails, `isRead` stays false and makeSure can still
  // read the settings before an analysis.
  async function loadConfig(): Promise<void> {
    try {
      await readUser();
      form.restorePreferences(user?.username ?? '');
      // Leaving here still runs `finally`, so the page also stops loading for a visitor without an
      // account.
      if (!user) return;
      workspace()?.setOwner(user.username);
      const { projectId } = workflowAddress();
      if (projectId) await installPackageCache(user.username, projectId);
      await readConfig();
    } catch (error) {
      // If the account request itself failed, the preferences were not restored above. With a
      // known user that step has already been taken.
      if (!user) form.restorePreferences('');
      say('config', notice.error(error), 'fail');
    } finally {
      state.loading = false;
      shell.render();
    }
  }

  /** If the settings couldn't be read when the page opened, reads them now, so that they aren't reported as missing. */
  async function makeSure(): Promise<void> {
    if (isRead) return;
    await whileBusy(async () => {
      await readUser();
      if (user) await readConfig();
    });
  }

  /** Analyses are paid for, so they stay after the settings were changed, unless the user wants to repeat them. */
  async function offerNewAnalysis(): Promise<void> {
    // Without analysed clips no question appears. The lock is tested last, because another task
    // may have started while the dialog was open.
    if (!state.clips.some(isAnalysed) || !(await siteConfirm(ANALYSE_AGAIN)) || shell.locked()) return;
    // notAnalysed is called for each clip, so that the clips don't share one subtitle list or one
    // record of windows.
    for (const clip of state.clips) Object.assign(clip, notAnalysed());
    plans.invalidatePlan();
    shell.render();
    tell('分析已清除，请重新分析当前素材。');
  }

  // Saves or deletes both interfaces together; there is no request for a single kind. A failure
  // leaves the typed fields as they are, so the user can try again.
  async function saveConfig(remove: boolean): Promise<void> {
    if (shell.locked()) return;
    if (!user) return say('config', '请先返回首页登录，再保存当前账号的 AI 接口。', 'fail');
    const question = { variant: 'danger', description: '删除当前账号保存的两个 AI 接口配置？' };
    if (remove && (!(await siteConfirm(question)) || shell.locked())) return;
    // Read after the dialog. A key that wasn't typed again goes out as an empty text.
    const json = { vision: typed('vision'), transcription: typed('transcription') };
    let isSaved = false;
    await whileBusy(async () => {
      try {
        const sent = remove ? { method: 'DELETE' } : { method: 'PUT', json };
        // Fills the fields from the reply instead of the typed text, which also empties the key
        // fields.
        fillConfig((await api<{ settings?: AiConfig }>(SETTINGS_PATH, { ...sent, timeoutMs: 30_000 })).settings);
        // Finished windows survive a change or deletion of the interface. Unanswered requests are
        // dropped, so the next attempt builds them anew.
        for (const clip of state.clips) Object.assign(clip, answeredWindows(clip));
        tell(remove ? 'AI 配置已删除。' : '已加密保存到当前账号，尚未发起模型调用。');
        isSaved = !remove;
      } catch (error) {
        say('config', notice.error(error), 'fail');
      }
    });
    // Asked after whileBusy has ended, so the page isn't marked busy while the dialog waits. A
    // deletion skips the question.
    if (isSaved) await offerNewAnalysis();
  }

  // Tests what is typed, not what is saved, and saves nothing. Since a saved key isn't in the
  // field, it must be typed again for a test.
  async function testConfig(kind: InterfaceKind): Promise<void> {
    say(kind, '已点击，正在准备测试…');
    if (shell.locked()) return say(kind, '当前页面仍在加载或已有任务进行中，请稍后再试。', 'fail');
    if (!user) return say(kind, '请先登录后再测试接口。', 'fail');
    const sent = typed(kind);
    if (Object.values(sent).includes('')) return say(kind, '请填写接口地址、模型名称和 API Key。', 'fail');
    await whileBusy(async () => {
      say(kind, '正在请求上游接口，请稍候…');
      // Both outcomes end in a status line, so a failed test doesn't reject. An empty message in
      // the reply also gives the default text.
      await api<{ message?: string }>('/api/editing/test', { method: 'POST', json: { kind, ...sent }, timeoutMs: 40_000 }).then(
        reply => say(kind, reply.message || '接口连接成功。', 'ok'),
        error => say(kind, messageOf(error, '测试失败，请检查接口地址、模型和 Key。'), 'fail'),
      );
    });
  }

  function configState(): string {
    // Loading is tested first, because `user` is still null then and the account would look signed
    // out.
    if (state.loading) return '正在读取服务状态…';
    if (!user) return 'AI 分析需要先在首页登录；本地编剪可直接使用。';
    const word = (configured?: boolean) => (configured ? '已配置' : '未配置');
    return `画面理解：${word(config.visionConfigured)} · 语音识别：${word(config.transcriptionConfigured)}`;
  }

  return {
    fields,
    lines,
    loadConfig,
    makeSure,
    saveConfig,
    testConfig,
    configState,
    // A function, because fillConfig replaces the `config` object; a plain property would keep
    // showing the first one. `fields` and `lines` can be handed out directly, as just their
    // entries are replaced.
    config: () => config,
    username: () => user?.username ?? '',
    accountText: () => (state.loading ? '正在读取账号…' : user?.loginName || user?.username || '未登录'),
    // Comparing as JSON works because both functions list endpoint, model and key in the same
    // order. A saved model “m” typed as “ m ” is no change.
    hasUnsavedFields: () => INTERFACE_KINDS.some(kind => JSON.stringify(typed(kind)) !== JSON.stringify(savedFields(kind))),
    type(kind: InterfaceKind, change: Partial<InterfaceFields>): void {
      Object.assign(fields[kind], change);
      // The result of an earlier test doesn't apply to the changed field.
      lines[kind] = { text: '' };
      shell.draw();
    },
  };
}
