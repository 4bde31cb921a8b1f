// Projects that earlier versions made for automatic runs. No new ones are made, but the assets in their drafts still count as
// used: they are listed under the names that the project gave them, and can't be removed while the project needs them.
import { type JsonObject, isObject, objectOf, own, stringOf } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import type { LibraryAsset, LocalProject } from '../contracts/projects.ts';
import { stored } from '../stored.ts';

const PREFIX = 'davedu-automation-';
const FORMAT = 'davedu-automation-project';

export const isAutomationId = (id: unknown): boolean => stringOf(id).startsWith(PREFIX);

export interface AutomationProject {
  project: LocalProject;
  /** The asset ids that the draft lists and doesn't exclude, in its order. */
  assets: string[];
  names: JsonObject;
  /** Assets of the project that stand for another asset. Each has the original's id in `cloudAssetId`. */
  aliases: JsonObject;
}

export function readAutomationProject(project: LocalProject, value: unknown): AutomationProject {
  const draft = isObject(value) && value['format'] === FORMAT ? value : {};
  const ids = (list: unknown) => (Array.isArray(list) ? list.filter(id => typeof id === 'string') : []);
  const excluded = new Set(ids(draft['excludedAssetIds']));
  return {
    project,
    assets: ids(draft['assets']).filter(id => !excluded.has(id)),
    names: objectOf(draft['assetNames']),
    aliases: objectOf(draft['assetAliases']),
  };
}

/** Returns the edit of a draft that a page has stored and the library hasn't confirmed yet, and otherwise the library's value. */
export function latestDraft(owner: string, project: string, reply: { revision?: unknown; value?: unknown }): unknown {
  try {
    const { revision, value, synced } = JSON.parse(stored(storedKeys.workflowDraft(owner, project)).get()) as JsonObject;
    return revision === reply.revision && JSON.stringify(value) !== synced ? value : reply.value;
  } catch {
    return reply.value;
  }
}

/** Adds what these projects know about the listed assets: which projects use them, their names and their aliases. */
export function mergeAutomationProjects(
  assets: Map<string, LibraryAsset>,
  projects: readonly AutomationProject[],
  owner: string,
): void {
  const active = new Set(projects.flatMap(each => each.assets));
  for (const { project, assets: listed, names, aliases } of projects) {
    for (const id of listed) {
      const asset = assets.get(id);
      if (!asset) continue;
      asset['projectUses'] = [...((asset['projectUses'] as string[] | undefined) ?? []), project.name];
      if (asset.projectId === project.id) asset.name = stringOf(own(names, id)) || asset.name;
    }
    for (const alias of Object.values(aliases).filter(isObject)) {
      const id = stringOf(alias['id']);
      if (!id || alias['projectId'] !== project.id || !active.has(id) || assets.has(id)) continue;
      assets.set(id, {
        ...alias,
        id,
        name: stringOf(own(names, id)) || stringOf(alias['name']),
        projectName: project.name,
        projectAlias: true,
        mediaMissing: !assets.has(stringOf(alias['cloudAssetId'])),
        cloudSaved: true,
        sourceImageOwner: owner,
      });
    }
  }
}

/** The first project that needs one of the assets, directly or through aliases. */
export function projectUsing(ids: readonly string[], projects: readonly AutomationProject[]): LocalProject | undefined {
  const target = new Map<string, string>();
  for (const { aliases } of projects)
    for (const alias of Object.values(aliases).filter(isObject))
      target.set(stringOf(alias['id']), stringOf(alias['cloudAssetId']));
  const selected = new Set(ids);
  const depends = (id: string): boolean => {
    const seen = new Set<string>();
    for (let at: string | undefined = id; at && !seen.has(at); at = target.get(at)) {
      if (selected.has(at)) return true;
      seen.add(at);
    }
    return false;
  };
  return projects.find(({ assets }) => assets.some(depends))?.project;
}
