// Proposes references from the names in a shot's text. If several pictures fit, the user is asked: nothing is guessed.
// No screen uses this module. Only tests and other unused modules import it.
import { own } from '../../records.ts';
import { matchReferenceCandidates } from '../../reference-matching.ts';
import { escapeRegExp } from '../../references.ts';
import { shotPresence } from './presence.ts';
import {
  type AssetIdentity,
  type ContinuityShot,
  findPicture,
  identityName,
  identityNames,
  isCharacterOrScene,
  keyOf,
  type NamedAsset,
  type Picture,
  projectPictures,
  sourceText,
} from './records.ts';

interface NamedReferences {
  refs: string[];
  /** Names for which the user has to choose a picture. */
  ambiguous: string[];
}

interface AutomaticReferences {
  shotId: string;
  refs: Picture[];
  issues: string[];
}

/**
 * A picture without image data is left out, so an id that points to one is treated below like an
 * id that no longer exists.
 */
const readablePictures = (library: readonly Picture[], projectId: string) =>
  projectPictures(library, projectId).filter(picture => picture.dataUrl);

/**
 * Whether the text contains the name. Both must be normalised. A name of one character counts only with delimiters on both sides,
 * and a Latin name only as a whole word.
 */
export function mentions(text: string, name: string): boolean {
  // The delimiters keep a single character from matching inside a longer word: 李 is found in “李，走”
  // but not in “小李走”. Both callers below drop empty names first, because an empty name would match
  // two adjacent commas.
  if (name.length < 2) return new RegExp(`(?:^|[\\s@，,、:：])${escapeRegExp(name)}(?:$|[\\s，,、:：。])`).test(text);
  // Needs no escaping, since none of the admitted characters is special here. Latin letters and
  // digits next to the name prevent a match: “cat” is found in “看cat跑” and “cat_2”, but not in
  // “cats”.
  if (/^[a-z0-9 _-]+$/.test(name)) return new RegExp(`(?<![a-z0-9])${name}(?![a-z0-9])`, 'i').test(text);
  return text.includes(name);
}

/**
 * Returns one plan per shot, in the order of `shots`; `automaticVideoReferences` pairs them by
 * index.
 */
export function namedReferencePlan(
  shots: readonly ContinuityShot[],
  library: readonly Picture[],
  projectId: string,
  identities: readonly AssetIdentity[] = [],
): NamedReferences[] {
  const pictures = readablePictures(library, projectId);
  // Pictures that belong to a version of a main asset stay out of the groups by name. The loop
  // over `identities` handles them, and grouping them too could report one asset twice.
  const managed = new Set(identities.flatMap(({ versions }) => versions.map(version => version.referenceId)));
  const groups = new Map<string, Picture[]>();
  for (const picture of pictures) {
    const name = identityName(picture.name);
    const group = groups.get(name) ?? [];
    if (name && !managed.has(picture.id) && !group.some(({ id }) => id === picture.id)) groups.set(name, [...group, picture]);
  }
  // The identities come last because `shotPresence` keeps the last candidate for a key. An
  // identity, with its aliases, thus replaces a picture of the same kind and name.
  const candidates = [...projectPictures(library, projectId).filter(isCharacterOrScene), ...identities];

  return shots.map(shot => {
    const { states, body } = shotPresence(shot, candidates);
    // Other kinds, such as props, pass without a presence check. So does everything if the text
    // has no body lines to judge by.
    const isVisible = (asset: NamedAsset) => !isCharacterOrScene(asset) || !body || states.get(keyOf(asset))?.visible;
    const isManual = (id: string) => shot.manualRefs?.includes(id);
    // Covers more than `shotPresence`, which reads just the prompt if there is one. A character
    // named only in `text` is found here but can still fail `isVisible`.
    const text = identityName(`${shot.text ?? ''}\n${shot.prompt ?? ''}`);
    const refs: string[] = [];
    const ambiguous: string[] = [];
    for (const [name, [first, another]] of groups) {
      if (!first || !mentions(text, name) || !isVisible(first)) continue;
      if (another) ambiguous.push(first.name);
      else refs.push(first.id);
    }
    for (const identity of identities) {
      const { id, kind, name, versions } = identity;
      const isChosen = own(shot.assetVersions ?? {}, id) || versions.some(version => isManual(version.referenceId));
      if (isChosen || !identityNames(identity).some(one => mentions(text, one)) || !isVisible(identity)) continue;
      const picture = findPicture(pictures, projectId, versions[0]?.referenceId, kind);
      if (versions.length !== 1) ambiguous.push(`${name}（请选择版本）`);
      else if (picture) refs.push(picture.id);
      else ambiguous.push(`${name}（参考图失效）`);
    }
    return { refs: refs.filter(id => !isManual(id)), ambiguous };
  });
}

export function automaticVideoReferences(
  shots: readonly ContinuityShot[],
  library: readonly Picture[],
  projectId: string,
  identities: readonly AssetIdentity[] = [],
): AutomaticReferences[] {
  const pictures = readablePictures(library, projectId);
  const plans = namedReferencePlan(shots, library, projectId, identities);
  const propose = (shot: ContinuityShot, named: NamedReferences | undefined): { ids: string[]; issues: string[] } => {
    // An existing list is final, even an empty one: nothing found by name is added to it.
    if (Array.isArray(shot.videoReferenceIds)) return { ids: shot.videoReferenceIds, issues: [] };
    const { matches, issues } = matchReferenceCandidates(sourceText(shot), pictures, { mode: 'explicit' });
    // The set keeps the first occurrence, so the manual references stay in front.
    return {
      ids: [...new Set([...(shot.manualRefs ?? []), ...matches.map(({ asset }) => asset.id), ...(named?.refs ?? [])])],
      issues: [
        ...issues.map(({ name, status }) => (status === 'missing' ? `${name}：缺少素材` : `${name}：有同名素材，请选择`)),
        ...(named?.ambiguous ?? []).map(name => `${name}：请选择素材版本`),
      ],
    };
  };
  return shots.map((shot, index) => {
    const { ids, issues } = propose(shot, plans[index]);
    const refs = ids.flatMap(id => pictures.find(picture => picture.id === id) ?? []);
    // Ids without a readable picture were dropped above: three ids with one deleted picture give
    // two references, and 2 < 3 raises the issue.
    if (refs.length < ids.length) issues.push('已选素材失效，请重新选择');
    return { shotId: shot.id, refs, issues: [...new Set(issues)] };
  });
}
