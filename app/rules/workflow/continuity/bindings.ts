// Finds the characters and scenes that a shot's text doesn't show, and removes their pictures from the shot. Chooses voices for
// the speakers. No screen uses this module. Only tests and other unused modules import it.
import { setOwn } from '../../records.ts';
import { bindingCandidates, type Presence, type PresenceState, shotPresence } from './presence.ts';
import {
  assetOfKey,
  type CharacterVoice,
  type ContinuityData,
  type ContinuityShot,
  identityName,
  identityNames,
  isSameAsset,
  keptSelections,
  keyOf,
  type NamedAsset,
  type Picture,
  type Selections,
  sourceText,
} from './records.ts';
import { cleanBindingDeclarations } from './shot-lines.ts';

export interface ShotBindingPlan {
  shot: ContinuityShot;
  speakers: PresenceState[];
  warnings: { key: string; name: string; issue: string; ambiguous: boolean }[];
  /** Absent characters and scenes that the shot still used or declared. */
  removed: PresenceState[];
}

function chooseVoices(shot: ContinuityShot, { states, body }: Presence, voices: readonly CharacterVoice[]) {
  // Leave out the automatic choices, because they are made again each time.
  const selected = keptSelections(shot.characterVoices, (key, id) => {
    const state = states.get(key);
    const isGone = body && state && !state.visible && !state.speaking;
    return !isGone && shot.autoCharacterVoices?.[key] !== id;
  });
  const automatic: Selections = {};
  const warnings: ShotBindingPlan['warnings'] = [];
  for (const speaker of states.values()) {
    const { key, name } = speaker;
    if (!speaker.speaking || selected[key] || shot.disabledAutoVoices?.includes(key)) continue;
    const [voice, another] = voices.filter(
      one => one.characterKey === key || identityNames(speaker).includes(identityName(one.characterName)),
    );
    if (another) warnings.push({ key, name, issue: '有多个音频版本，请选择', ambiguous: true });
    else if (voice) setOwn(automatic, key, voice.id);
    else warnings.push({ key, name, issue: '尚未导入参考音频（可不用音频继续）', ambiguous: false });
  }
  return { characterVoices: { ...selected, ...automatic }, autoCharacterVoices: automatic, warnings };
}

/** Returns a corrected copy of the shot and what was corrected. The given shot is not changed. */
export function reconcileShotBindings(
  shot: ContinuityShot,
  data: ContinuityData = {},
  library: readonly Picture[] = [],
  projectId?: string,
): ShotBindingPlan {
  const candidates = bindingCandidates(shot, data, library, projectId);
  const presence = shotPresence(shot, candidates);
  const states = [...presence.states.values()];
  const source = sourceText(shot);
  const normalised = identityName(source);
  const analysed = new Set(shot.analysis?.assets?.map(keyOf));
  // If the analysis found something that the text never names, assume that it is present: the text doesn't say otherwise.
  const isImplied = (state: PresenceState) =>
    analysed.has(state.key) && !identityNames(state).some(name => normalised.includes(name));
  const absent = presence.body ? states.filter(state => !state.visible && !isImplied(state)) : [];
  const absentKeys = new Set(absent.map(({ key }) => key));
  const isAbsent = (asset: NamedAsset) => absentKeys.has(keyOf(candidates.find(known => isSameAsset(known, asset)) ?? asset));
  const isPresentKey = (key: string) => !isAbsent(assetOfKey(key));

  const versions = Object.entries(shot.assetVersions ?? {});
  const manual = library.filter(asset => shot.manualRefs?.includes(asset.id));
  const excluded = new Set([
    ...manual.filter(asset => asset.projectId === projectId && isAbsent(asset)).map(({ id }) => id),
    ...versions.flatMap(([, binding]) => (isAbsent(binding) ? binding.groupReferenceIds : [])),
    ...(data.characterLooks ?? []).filter(look => !isPresentKey(look.characterKey)).map(look => look.referenceId),
    ...(data.sceneAreas ?? []).filter(area => !isPresentKey(area.sceneKey)).map(area => area.referenceId),
  ]);
  const speakers = states.filter(state => state.speaking);
  const projectVoices = (data.characterVoices ?? []).filter(voice => voice.projectId === projectId);
  const { warnings, ...voices } = chooseVoices(shot, presence, projectVoices);

  // Cleaning also makes the separators uniform. To ignore that difference, compare with a text from which no name was removed.
  const evenedOut = cleanBindingDeclarations(source, []);
  const cleaned = cleanBindingDeclarations(source, absent.flatMap(identityNames));
  const leftTrace = ({ key, name }: PresenceState) =>
    analysed.has(key) ||
    shot.characterVoices?.[key] ||
    manual.some(asset => keyOf(asset) === key) ||
    cleanBindingDeclarations(source, [name]) !== evenedOut;

  const reconciled: ContinuityShot = {
    ...shot,
    ...voices,
    ...(shot.analysis && {
      analysis: { ...shot.analysis, assets: (shot.analysis.assets ?? []).filter(asset => !isAbsent(asset)) },
    }),
    ...(cleaned !== evenedOut && { prompt: cleaned }),
    characterLooks: keptSelections(shot.characterLooks, isPresentKey),
    sceneAreas: keptSelections(shot.sceneAreas, isPresentKey),
    assetVersions: Object.fromEntries(versions.filter(([, binding]) => !isAbsent(binding))),
    manualRefs: (shot.manualRefs ?? []).filter(id => !excluded.has(id)),
    speakingCharacters: speakers.map(({ name, aliases = [] }) => ({ kind: 'character', name, aliases })),
  };
  return { shot: reconciled, speakers, warnings, removed: absent.filter(leftTrace) };
}

export function applyShotBindings(
  shot: ContinuityShot,
  data?: ContinuityData,
  library?: readonly Picture[],
  projectId?: string,
): ShotBindingPlan {
  const plan = reconcileShotBindings(shot, data, library, projectId);
  const original = sourceText(shot);
  const isRewritten = plan.shot.prompt !== shot.prompt;
  Object.assign(shot, plan.shot);
  if (isRewritten) shot.bindingOriginalPrompt ||= original;
  if (plan.removed.length)
    shot.bindingCleanup = [...new Set([...(shot.bindingCleanup ?? []), ...plan.removed.map(({ name }) => name)])];
  return plan;
}
