/**
 * Stores the masking mode that a page sends for an account's model, and returns it when a page asks. Submissions don't use this
 * mode: they follow the cloud's policy.
 */
import { readRecord, writeRecord } from '../disk/record-file.ts';
import { userMessageOf } from '../road/user-message.ts';
import { urlOf } from '../rules/cloud-paths.ts';
import { type EyeMaskMode, isMaskMode, UNKNOWN_MODE } from '../rules/eye-mask.ts';
import { Failure, refuse } from '../rules/failure.ts';
import { serial } from '../rules/queue.ts';
import { own, setOwn } from '../rules/records.ts';

interface EyeMaskPreferencesOptions {
  file: string;
  origin: string;
  /**
   * Without this, all modes are stored under the one owner 'local'.
   */
  getOwner?: () => string;
}

interface EyeMaskPreferences {
  /** Returns undefined for requests that aren't about these settings. */
  handle(request: Request): Promise<Response | undefined>;
  getMode(model: string): Promise<EyeMaskMode>;
}

const answer = (mode: EyeMaskMode) =>
  Response.json({ ok: true, mode, localOnly: true }, { headers: { 'Cache-Control': 'no-store' } });

export function createEyeMaskPreferences({ file, origin, getOwner }: EyeMaskPreferencesOptions): EyeMaskPreferences {
  const inTurn = serial();
  // A JSON array keeps owner and model apart whatever characters they contain: anna and a give
  // ["anna","a"].
  const keyOf = (model: string) => JSON.stringify([getOwner ? getOwner() : 'local', model]);
  const read = () => readRecord<Record<string, unknown>>(file, {});

  const getMode = (model: string): Promise<EyeMaskMode> => {
    // The key is made before queueing, so a change of account while this read waits doesn't affect
    // it.
    const key = keyOf(model);
    return inTurn(async () => {
      const mode = own(await read(), key);
      // A missing entry, or a stored value that is no longer a known mode, counts as 'classic'.
      return isMaskMode(mode) ? mode : 'classic';
    });
  };

  // Checks everything before it joins the queue, so a slow or invalid body doesn't hold up other
  // reads and writes.
  const save = async (model: string, request: Request): Promise<EyeMaskMode> => {
    if (!model) throw new Failure('请先选择已添加的模型');
    const { mode } = (await request.json()) as { mode?: unknown };
    if (!isMaskMode(mode)) throw new Failure(UNKNOWN_MODE);
    const key = keyOf(model);
    // Reading, changing and writing the file must share one turn. Otherwise two saves could start
    // from the same contents, and the later write would drop the earlier mode. A failed read ends
    // the turn before anything is written.
    await inTurn(async () => {
      const modes = await read();
      setOwn(modes, key, mode);
      await writeRecord(file, modes, { indent: 0 });
    });
    return mode;
  };

  return {
    getMode,
    async handle(request) {
      const url = urlOf(request);
      // Both origin and path must match. Undefined leaves the request to the caller.
      if (url.origin !== origin || url.pathname !== '/api/desktop/eye-mask-settings') return undefined;
      if (request.method !== 'GET' && request.method !== 'POST') return new Response(null, { status: 405 });
      try {
        const model = url.searchParams.get('model') ?? '';
        // The limit holds for reading and saving. An empty model is refused only when saving.
        if (model.length > 300) throw new Failure('模型标识过长');
        return answer(request.method === 'GET' ? await getMode(model) : await save(model, request));
      } catch (error) {
        // Any error from the steps above, including a body that isn't JSON, becomes a 422 reply
        // instead of a rejected promise.
        return refuse(422, userMessageOf(error));
      }
    },
  };
}
