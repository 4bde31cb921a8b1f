// Simulates the analysis for automatic editing. The real cloud uses the account's own two AI interfaces. Their provider bills the
// user, so no credits are charged.
import { createHash } from 'node:crypto';
import { isId } from '../../app/rules/records.ts';
import { type Call, isJson, type Json, Refusal, type Route, text } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { transcribe } from './speech.ts';
import { analyse } from './vision.ts';

/** The key itself is never kept: no provider is called. */
interface AiInterface {
  endpoint: string;
  model: string;
  /**
   * Tells whether a key has been entered. Where it is true, `endpoint` is a complete address,
   * because changed() accepts nothing else; the comparison of origins there depends on this.
   */
  keyConfigured: boolean;
}
type Kind = 'vision' | 'transcription';
type Interfaces = Record<Kind, AiInterface>;

const NAMES: Record<Kind, string> = { vision: '画面分析', transcription: '字幕转录' };
const UNSET: AiInterface = { endpoint: '', model: '', keyConfigured: false };
/**
 * Used for accounts without stored settings, so the analysis works before anything has been
 * configured.
 */
const DEFAULT_INTERFACES: Interfaces = {
  vision: { endpoint: 'https://ai.davedu.example/v1/chat/completions', model: 'gpt-5.6', keyConfigured: true },
  transcription: { endpoint: 'https://ai.davedu.example/v1/audio/transcriptions', model: 'whisper-1', keyConfigured: true },
};
/**
 * The least time in milliseconds that an analysis takes at each pace of the cloud.
 */
const WORK_MS = { instant: 0, demo: 700, staged: 3000 };

/**
 * An interface counts as configured only if all three parts are present. Neither the address nor
 * the model is tried out.
 */
const isUsable = ({ endpoint, model, keyConfigured }: AiInterface) => Boolean(endpoint && model && keyConfigured);

/**
 * Works out the new state of one interface from the sent fields and the stored state. It throws a
 * refusal instead of returning a half valid state, and it doesn't store anything itself.
 */
function changed(kind: Kind, sent: unknown, stored: AiInterface): AiInterface {
  const fields = isJson(sent) ? sent : {};
  const endpoint = text(fields.endpoint, 2000);
  const model = text(fields.model, 200);
  const typedKey = text(fields.apiKey) !== '';
  // Three empty fields clear the interface, including its key. An empty key beside a filled
  // address or model means that the stored key stays.
  if (!endpoint && !model && !typedKey) return UNSET;
  if (!endpoint.startsWith('https://') || !URL.canParse(endpoint))
    throw new Refusal(400, `${NAMES[kind]}接口地址须为完整的 https 地址`, { code: 'invalid_endpoint' });
  // A key belongs to the origin it was entered for. Another path on the same host keeps it, but
  // another scheme, host or port needs the key again.
  if (stored.keyConfigured && !typedKey && new URL(stored.endpoint).origin !== new URL(endpoint).origin)
    throw new Refusal(400, `${NAMES[kind]}接口地址已更换，请重新填写 API Key`, { code: 'key_required' });
  return { endpoint, model, keyConfigured: typedKey || stored.keyConfigured };
}

export const editingRoutes = (cloud: Cloud): Route[] => {
  const interfaces = cloud.state.table<Interfaces>('editing-interfaces');
  const answers = cloud.state.table<{ hash: string; reply: Json }>('editing-answers');
  // Work that has begun but has no stored answer yet. It lives only in memory, while finished
  // answers go into the state table.
  const underWay = new Map<string, { hash: string; reply: Promise<Json> }>();
  const own = ({ account }: Call) => interfaces.get(account.username) ?? DEFAULT_INTERFACES;
  const settingsReply = (call: Call) => {
    const settings = own(call);
    const usable = { visionConfigured: isUsable(settings.vision), transcriptionConfigured: isUsable(settings.transcription) };
    return { settings: { ...settings, ...usable } };
  };

  /** A repeated request gets the first one's answer, even while the first is still being worked on. The work isn't done again. */
  async function once(call: Call, kind: Kind, id: unknown, content: string | Buffer, work: () => Promise<Json>): Promise<Json> {
    // This comes before the lookup, so even a repeated request is refused once its interface has
    // been cleared.
    if (!isUsable(own(call)[kind])) throw new Refusal(409, `请先配置${NAMES[kind]}接口`, { code: 'interface_not_configured' });
    if (!isId(id)) throw new Refusal(400, '请求编号无效', { code: 'invalid_request_id' });
    // The key contains the account and the kind, so the same id can be used by two accounts, or
    // for a transcription and a vision request, without a conflict.
    const key = `${call.account.username}:${kind}:${id}`;
    // Storing a hash is enough to notice other content under a used id, without keeping the whole
    // sound or all frames.
    const hash = createHash('sha256').update(content).digest('hex');
    const earlier = answers.get(key) ?? underWay.get(key);
    if (earlier && earlier.hash !== hash) throw new Refusal(409, '请求编号已用于其他内容', { code: 'request_conflict' });
    if (earlier) {
      call.log.replayOf = id;
      // `reply` is a finished value or a promise here. Returning it from an async function waits
      // for either, so a request that joins running work also shares its failure.
      return earlier.reply;
    }
    // Reached only by new work, so the scenario doesn't affect repeats. With `skip` 1, a `used` of
    // 1 passes and a `used` of 2 fails. Nothing is stored for a failure, so the same id can be
    // tried again.
    const failure = call.scenario('editing.fail');
    if (failure && failure.used > Number(failure.options.skip ?? 0)) {
      call.log.refused = id;
      throw new Refusal(502, `${NAMES[kind]}接口暂时没有响应`, { code: 'upstream_failed' });
    }
    // Work and waiting run side by side, so the reply takes as long as the longer of the two. If
    // the work throws, the failure is passed on without waiting for the rest of the pause.
    const reply = Promise.all([work(), cloud.clock.sleep(WORK_MS[cloud.pace])]).then(([result]) => result);
    // There is no await between the lookup above and this line. With one, two equal requests could
    // both find nothing and both do the work.
    underWay.set(key, { hash, reply });
    try {
      // Only a successful reply is stored, and this happens before the entry in `underWay` is
      // removed, so a repeat finds the request in one of the two at each moment.
      answers.set(key, { hash, reply: await reply });
    } finally {
      underWay.delete(key);
    }
    call.log.created = id;
    return reply;
  }

  return [
    { method: 'GET', path: '/api/editing/settings', access: 'account', answer: settingsReply },
    {
      method: 'PUT',
      path: '/api/editing/settings',
      access: 'account',
      answer(call) {
        const stored = own(call);
        // Both interfaces are checked before the table is written. If either is refused, the
        // stored settings of both stay as they were.
        interfaces.set(call.account.username, {
          vision: changed('vision', call.body.vision, stored.vision),
          transcription: changed('transcription', call.body.transcription, stored.transcription),
        });
        return settingsReply(call);
      },
    },
    {
      method: 'DELETE',
      path: '/api/editing/settings',
      access: 'account',
      answer(call) {
        // Stores empty interfaces instead of removing the entry. Without an entry, own() would
        // return the defaults, and the analysis would be configured again.
        interfaces.set(call.account.username, { vision: UNSET, transcription: UNSET });
        return settingsReply(call);
      },
    },
    {
      method: 'POST',
      path: '/api/editing/test',
      access: 'account',
      answer({ body }) {
        const { kind } = body;
        if (kind !== 'vision' && kind !== 'transcription') throw new Refusal(400, '接口类型无效', { code: 'invalid_input' });
        // Tests the typed fields alone: with UNSET as the stored state, an empty key isn't filled
        // in from the account's saved settings.
        if (!isUsable(changed(kind, body, UNSET)))
          throw new Refusal(400, '请填写接口地址、模型名称和 API Key。', { code: 'invalid_input' });
        return { message: `${NAMES[kind]}接口连接成功。` };
      },
    },
    {
      method: 'POST',
      path: '/api/editing/transcribe',
      access: 'account',
      async answer(call) {
        const file = call.form?.get('file');
        if (!(file instanceof Blob)) throw new Refusal(400, '缺少音频文件', { code: 'invalid_audio' });
        const wav = Buffer.from(await file.arrayBuffer());
        // Only the account's own videos are offered, so a clip of another account isn't recognised
        // by its prompt.
        const made = [...cloud.tasks.tasks.values()].filter(task => task.username === call.account.username);
        // The hash covers the sound only. The same file under the same id is a repeat, whatever
        // else the form contains.
        return once(call, 'transcription', call.form?.get('requestId'), wav, async () => ({ segments: transcribe(wav, made) }));
      },
    },
    {
      method: 'POST',
      path: '/api/editing/vision',
      access: 'account',
      // The whole body is hashed, so a change of any field, such as `scope` or `duration`, needs a
      // new request id.
      answer: call =>
        once(call, 'vision', call.body.requestId, JSON.stringify(call.body), async () => ({
          analysis: await analyse(call.body),
        })),
    },
  ];
};
