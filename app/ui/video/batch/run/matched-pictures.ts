// If no assets were extracted for an episode, its shots get their pictures by the names in their texts. This file finds the shots
// that got no picture, and the shots with a name that several pictures share. The user is told about them before paying.
import { nameKey } from '../../../../rules/references.ts';
import type { PlanAsset } from '../../planning/binding-plan.ts';
import type { PlanCache } from '../../planning/plan-cache.ts';
import { batchMediaType, type PlannedShot } from '../../planning/shot-plan.ts';

export function matchedPictures<S extends PlannedShot>(
  shots: readonly S[],
  plans: PlanCache<PlanAsset>,
): { bare: S[]; ambiguous: S[] } {
  const once = new Set<string>();
  const several = new Set<string>();
  for (const asset of plans.library) {
    const key = nameKey(asset.name);
    if (batchMediaType(asset) === 'image') (once.has(key) ? several : once).add(key);
  }
  const matched = shots.filter(shot => !shot.selection);
  const isBare = (shot: S) => plans.of(shot).bindings.every(({ type }) => type !== 'image');
  const isAmbiguous = (shot: S) => {
    const { bindings, unbound, speakers } = plans.of(shot);
    return [...bindings.map(({ name }) => name), ...unbound, ...speakers].some(name => several.has(nameKey(name)));
  };
  return { bare: matched.filter(isBare), ambiguous: matched.filter(shot => !isBare(shot) && isAmbiguous(shot)) };
}
