/**
 * Finds the projects that still use an asset. Only fields that are meant for references are searched, so an id that happens to
 * stand in free text doesn't count as a use.
 */
import { resourceOf } from '../rules/cloud-paths.ts';
import { isId, isObject, objectOf, own, stringOf } from '../rules/records.ts';

/** One document of a project: a draft, a pending change, a storyboard, a script-asset store, a video queue's run or a script. */
export interface ProjectReferenceDocument {
  project: { id: string; name: string };
  value: unknown;
  /** True if the project needs only the files. It can put an asset back that the user has taken out of the library. */
  filesOnly?: boolean;
  /** True if the stored record is damaged. Any file of the project may then be in use. */
  unreadable?: boolean;
}

export interface ProjectUse {
  id: string;
  name: string;
}

/** The parts of the account's project records that are searched. */
export interface ReferenceRecords {
  projects?: Record<string, { id: string; name: string }>;
  documents?: Record<string, { value?: unknown }>;
  removed?: string[];
}

const words = (text: string): ReadonlySet<string> => new Set(text.split(/\s+/));
/** Fields whose text is an id. */
const idFields = words('assetId libraryId cloudAssetId sourceAssetId sourceImageId taskId referenceId firstFrameId lastFrameId');
/** Fields that contain references. A text in them is an id, and an object in them has an `id`. */
const collections = words(
  `assets refs references referenceIds assetIds images saved chosen choices shotChoices characterLooks looks areas effects
  source relay bindings selectedAssets selectedAssetIds`,
);
/** Fields that map shots to assets. Every text in them is an asset's id, whatever its key is. */
const choiceMaps = words('choices shotChoices');
const texts = words('text prompt description script sourceText systemPrompt instructions assetNames');
const addresses = words('dataUrl url contentUrl mediaUrl imageUrl videoUrl localVideoUrl');
const passedOver = words('assetAliases excludedAssetIds');

/** The id in an address. `excludable` is true for library assets: a draft's `excludedAssetIds` applies to no other addresses. */
function addressTarget(address: string): { id: string; excludable: boolean } | null {
  if (!/^(?:https?:\/\/|\/)/i.test(address)) return null;
  const base = 'https://local.invalid';
  const found = URL.canParse(address, base) ? resourceOf(new URL(address, base), null) : null;
  if (!found || !isId(found.id)) return null;
  if (found.kind === 'libraryAsset') return { id: found.id, excludable: true };
  if (found.kind === 'jobImage') return { id: `${found.id}-${found.index}`, excludable: false };
  return found.kind === 'userVideo' ? { id: found.id, excludable: false } : null;
}

/** Calls `visit` for the ids that the document refers to. */
function walkReferences(document: unknown, excluded: ReadonlySet<unknown>, visit: (id: string) => void): void {
  const mention = (id: string) => {
    if (!excluded.has(id)) visit(id);
  };
  const walk = (value: unknown, reference: boolean, choices: boolean): void => {
    if (typeof value === 'string') {
      if (reference) mention(value);
      return;
    }
    if (Array.isArray(value)) {
      for (const item of value) walk(item, reference, false);
      return;
    }
    if (!isObject(value)) return;
    const id = value['id'];
    if (reference && typeof id === 'string') {
      if (excluded.has(id)) return;
      visit(id);
    }
    for (const [field, inner] of Object.entries(value)) {
      if (passedOver.has(field) || texts.has(field)) continue;
      if (choices && typeof inner === 'string') mention(inner);
      if (idFields.has(field)) walk(inner, true, false);
      else if (addresses.has(field) && typeof inner === 'string') {
        const target = addressTarget(inner);
        if (target && !(target.excludable && excluded.has(target.id))) visit(target.id);
      } else if (collections.has(field)) walk(inner, true, choiceMaps.has(field));
      else if (typeof inner === 'object') walk(inner, false, choices);
    }
  };
  walk(document, false, false);
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : Object.values(objectOf(value)));

const add = (map: Map<string, Set<string>>, from: string, to: string) => {
  const known = map.get(from);
  if (known) known.add(to);
  else map.set(from, new Set([to]));
};

export function projectReferences(
  data: ReferenceRecords,
  ids: readonly string[],
  additional: readonly ProjectReferenceDocument[],
  assets: Readonly<Record<string, { sourceImageId?: string; taskId?: string }>>,
): Map<string, ProjectUse[]> {
  const uses = new Map(ids.map(id => [id, new Map<string, ProjectUse>()]));

  // Other ids that a draft may contain for an asset: its source picture, its task or an alias. Each maps to the assets' own ids.
  const leads = new Map<string, Set<string>>();
  for (const id of uses.keys()) {
    const asset = own(assets, id);
    for (const source of [asset?.sourceImageId, asset?.taskId]) if (source) add(leads, source, id);
  }
  const removed = new Set(data.removed);
  const drafts = Object.entries(data.projects ?? {}).map(([id, { name }]) => ({
    project: { id, name },
    value: own(data.documents ?? {}, `${id}:draft`)?.value,
  }));
  const documents = [...drafts, ...additional].filter(({ project, value }) => project?.id && value && !removed.has(project.id));
  for (const { value } of documents)
    for (const alias of listOf(objectOf(value)['assetAliases'])) {
      const { id, cloudAssetId } = objectOf(alias);
      if (typeof id === 'string' && typeof cloudAssetId === 'string') add(leads, id, cloudAssetId);
    }

  for (const { project, value } of documents) {
    const use = { id: project.id, name: stringOf(project.name) || '未命名项目' };
    const visited = new Set<string>();
    const visit = (id: string): void => {
      if (visited.has(id)) return;
      visited.add(id);
      uses.get(id)?.set(use.id, use);
      leads.get(id)?.forEach(visit);
    };
    walkReferences(value, new Set(listOf(objectOf(value)['excludedAssetIds'])), visit);
  }
  return new Map([...uses].map(([id, projects]) => [id, [...projects.values()]]));
}
