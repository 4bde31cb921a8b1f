// Checks each kind of request, and makes the simulated model's answer, mostly from the text that was sent.
import { ASSET_KINDS, type AssetKind, isAssetKind } from '../../app/rules/asset-kinds.ts';
import { chatConversation } from '../../app/rules/chat-conversation.ts';
import { type CreativeInput, validateCreativeInput } from '../../app/rules/creative-tasks.ts';
import { Failure } from '../../app/rules/failure.ts';
import { objectOf } from '../../app/rules/records.ts';
import { isKnownAssets, validateAdaptationRequest, validateStudioRequest } from '../../app/rules/script/requests.ts';
import { isFilled } from '../../app/rules/text.ts';
import { type Call, type Json, listOf, Refusal, raw } from '../core/http.ts';
import { chatAnswer } from './chat.ts';
import type { Models } from './models.ts';
import { answered, failed, type Outcome, type Work } from './requests.ts';
import { segmentBoundaries } from './story/boundaries.ts';
import { extractAssets } from './story/extraction.ts';
import { adaptNovel } from './story/screenplay.ts';
import { describeShot, type Shot, type ShotOrder, splitIntoShots } from './story/shots.ts';
import type { Styles } from './styles.ts';

const invalid = (message: string) => new Refusal(400, message, { code: 'invalid_input' });

/** Runs one of the app's own checks, and refuses the request if it fails. */
function checked<T>(check: () => T): T {
  // Only a `Failure` becomes a 400 with its own message. Other errors pass through unchanged, so
  // that a bug in a check isn't reported as bad input.
  try {
    return check();
  } catch (error) {
    throw error instanceof Failure ? invalid(error.message) : error;
  }
}

/**
 * Entries of an unknown kind are left out rather than refused. `extract` and `shotOrder` check the
 * list before they call this.
 */
const knownAssetsOf = (body: Json): { kind: AssetKind; name: string }[] =>
  listOf(body.knownAssets)
    .map(objectOf)
    .flatMap(({ kind, name }) => (isAssetKind(kind) ? [{ kind, name: raw(name) }] : []));

/**
 * While this scenario applies to the request, each kind of answer is spoiled in its own way, for
 * example with text that isn't in the source or with an empty prompt.
 */
const rewrites = (call: Call): boolean => Boolean(call.scenario('studio.rewrite', { key: raw(call.body.requestId) }));

/** Returns the shots that end within the first `characters` of the text (by default, half of it), but at least one shot. */
function firstShots(shots: readonly Shot[], text: string, characters: unknown): Json {
  // Without a number from the scenario, a text of 30 characters has a limit of 15. With three
  // adjoining shots of 10 characters, the first ends at 10 and is kept; the second would end at
  // 20, so the loop stops with `count` 1 and `covered` 10.
  const limit = Number(characters ?? text.length / 2);
  let covered = 0;
  let count = 0;
  for (const shot of shots) {
    // The search starts where the last shot ended, so a sentence that occurs twice in the text is
    // matched to its later place the second time.
    const end = text.indexOf(shot.text, covered) + shot.text.length;
    // While `count` is 0 the limit is ignored, which is what guarantees one shot even if the first
    // is longer than the limit.
    if (count && end > limit) break;
    covered = end;
    count++;
  }
  return {
    shots: shots.slice(0, count),
    coveredCharacters: count < shots.length ? covered : text.length,
    totalCharacters: text.length,
  };
}

function splitOutcome(call: Call, order: ShotOrder): Outcome {
  const shots = splitIntoShots(order);
  const facts = { key: raw(call.body.requestId) };
  // An answer of one shot can't be partial, so keep the scenario for a longer text.
  const partial = shots.length > 1 ? call.scenario('studio.partial', facts) : undefined;
  if (partial) {
    // The cap keeps the answer partial whatever number the scenario asks for: if the trimmed text
    // has 30 characters, the limit is at most 29, so a last shot that ends at 30 is left out.
    const characters = Math.min(Number(partial.options.characters ?? order.text.length / 2), order.text.trimEnd().length - 1);
    const details = { type: 'split_coverage_incomplete', ...firstShots(shots, order.text, characters) };
    return failed(502, 'AI 分镜未覆盖全部原文，请重试', { code: 'invalid_upstream', details });
  }
  // Unlike the partial case, this has no cap and accepts a single shot, so the shots sent may
  // cover the whole text.
  const broken = call.scenario('studio.cut-output', facts);
  if (broken) {
    const { reason = 'transport_error', characters } = broken.options;
    const details = { type: 'split_stream_recovery', reason, ...firstShots(shots, order.text, characters) };
    return failed(502, '模型输出中断，已保留完整收到的分镜', { code: 'invalid_upstream', details });
  }
  // Changes copies of the shots, whose texts then no longer match the source word for word.
  const given = rewrites(call) ? shots.map(shot => ({ ...shot, text: `随后，${shot.text}` })) : shots;
  return answered({ promptPolicyVersion: 1, shots: given });
}

/** The simulation doesn't look at pictures: every one gets this prompt. */
const REVERSE_PROMPT =
  '电影感画面，主体位于画面中央，前景与远景层次分明；平视机位，柔和的侧逆光勾出轮廓，冷色环境衬托暖色高光，材质细腻，背景自然虚化，写实插画风格。';

/** The answer to a creative task, or undefined if there is no rule for this task. */
function creativeAnswer({ task, text, frames }: CreativeInput): Json | undefined {
  // Decided by the label of the first frame alone, before the text is read and whatever the task
  // is.
  if (frames?.[0]?.label === '待反推的图片') return { content: REVERSE_PROMPT };
  const numbered = objectOf(task === 'chat' && chatConversation(text)?.context).numberedPromptLines;
  // Without numbered lines this isn't a request to divide a text, and `creative` goes on to the
  // ordinary chat answer.
  if (!Array.isArray(numbered)) return undefined;
  // The boundaries travel as JSON inside the `content` string, not as fields of the answer.
  return { content: JSON.stringify({ shots: segmentBoundaries(numbered.map(line => raw(objectOf(line).text))) }) };
}

export function createAnswers(models: Models, styles: Styles) {
  // `split` and `analyze` both call this before they pick a model, so an invalid body gives a 400
  // even if no model is available. Of the known assets, only the characters' names are passed on.
  function shotOrder({ body }: Call): ShotOrder {
    checked(() => validateStudioRequest(body, raw(body.projectId)));
    const knownPeople = knownAssetsOf(body).flatMap(asset => (asset.kind === 'character' ? [asset.name] : []));
    return { text: raw(body.text), context: raw(body.continuityContext), knownPeople, style: styles.wordsOf(body.styleRef) };
  }

  return {
    /** Doesn't use `validateStudioRequest`: the image page sends no project, and may ask for any combination of asset kinds. */
    extract(call: Call): Work {
      const { body } = call;
      // Filtering the app's own list, not the one sent, drops unknown kinds and duplicates and
      // gives a fixed order.
      const kinds = ASSET_KINDS.filter(kind => listOf(body.kinds).includes(kind));
      if (!isFilled(body.text, 12000)) throw invalid('请提供 1–12000 字的剧本片段');
      if (!kinds.length || (body.mode !== 'all' && body.mode !== 'key') || !isKnownAssets(body.knownAssets ?? []))
        throw invalid('资产提取参数无效');
      const model = models.serving(call, 'extract', 'assets');
      // The words of the chosen style come first, and the first 600 characters of the sent
      // `designStyle` are used if there are none. Other design versions get no style at all.
      const designStyle =
        body.designVersion === 1 ? styles.wordsOf(body.styleRef) || raw(body.designStyle).slice(0, 600) : undefined;
      const assets = extractAssets({
        text: body.text,
        kinds,
        keyOnly: body.mode === 'key',
        known: knownAssetsOf(body),
        designStyle,
      });
      // Its evidence is a sentence that says it isn't in the source, so an app that checks the
      // quotes should reject this asset.
      const invented = { kind: kinds[0], name: '陌生人', description: '', evidence: ['这句话不在原文里。'] };
      return { model, outcome: answered({ assets: rewrites(call) ? [invented, ...assets] : assets }) };
    },

    split(call: Call): Work {
      const order = shotOrder(call);
      return { model: models.serving(call, 'split', 'storyboard'), outcome: splitOutcome(call, order) };
    },

    analyze(call: Call): Work {
      const order = shotOrder(call);
      const model = models.serving(call, 'analyze', 'storyboard');
      return { model, outcome: answered({ prompt: rewrites(call) ? '' : describeShot(order) }) };
    },

    adapt(call: Call): Work {
      const { body } = call;
      if (!isFilled(body.text, 12000)) throw invalid('请提供 1–12000 字的网文原文');
      checked(() => validateAdaptationRequest(body, raw(body.projectId), raw(body.text)));
      const model = models.serving(call, 'adapt', 'reasoning');
      const screenplay = adaptNovel(body.text, Number(body.episodeNumber));
      return { model, outcome: answered(rewrites(call) ? { ...screenplay, script: '' } : screenplay) };
    },

    creative(call: Call): Work {
      const input = checked(() => validateCreativeInput(call.body));
      const model = models.serving(call, 'chat', 'chat');
      // The special cases are tried first, then the chat. A task that neither covers is refused
      // below, and as a thrown `Refusal` it costs nothing.
      const answer = creativeAnswer(input) ?? (input.task === 'chat' ? chatAnswer(input) : undefined);
      if (!answer) throw new Refusal(503, '此创作任务尚未开通，请联系管理员', { code: 'not_configured' });
      // Replaces the whole answer, so a chat's `imagePrompt` and `conversationSummary` are lost as
      // well.
      const given = rewrites(call) ? { content: '抱歉，我换了一种说法。' } : answer;
      return { model, outcome: answered({ ...given, route: { model: model.id } }) };
    },
  };
}
