// Reads what a conversation knows about its project. A conversation without a project sends its requests under a hidden project.
import { objectOf } from '../../../rules/records.ts';
import { lockNames, productionScope, storedKeys } from '../../../rules/stored-keys.ts';
import { defaultConfig, type PromptConfig } from '../../../rules/workflow-core.ts';
import { type EpisodeSeries, seriesKey, storyboardKey } from '../../../rules/workflow/series.ts';
import { library } from '../../kit/assets/project-exchange.tsx';
import type { LocalProject } from '../../kit/contracts/projects.ts';
import { withLock } from '../../kit/locks.ts';
import { LocalProjectDocument, stored } from '../../kit/stored.ts';
import { type DocumentReply, workflowRequest } from '../../kit/workflow/documents.ts';
import type { ProjectMaterial } from './bounds.ts';

interface ScriptData {
  text?: string;
  shots?: ProjectMaterial['shots'];
}

interface ChatWorkspaceProject {
  id?: string;
  ready?: boolean;
}

/** Reads a record that another page has stored. A damaged record counts as missing. */
function storedRecord<Value>(key: string): Partial<Value> | undefined {
  try {
    return objectOf(JSON.parse(stored(key).get())) as Partial<Value>;
  } catch {
    return undefined;
  }
}

const storedValue = <Value>(key: string) => storedRecord<{ value: Value }>(key)?.value;

const DISK_ONLY = '?storage=local';

async function readLibrary(owner: string, projectId: string, query = '') {
  const read = <Value>(kind: string) =>
    workflowRequest<DocumentReply<Value | null>>(`/${encodeURIComponent(projectId)}/${kind}${query}`, { owner });
  const [config, draft, assets] = await Promise.all([
    read<PromptConfig>('config'),
    read<ScriptData>('draft'),
    library().list({ projectId }),
  ]);
  return { config: config.value, draft: draft.value, assets: assets.filter(asset => asset.projectId === projectId) };
}

/**
 * Call this once before `projectMaterial`. The library then copies missing records from the cloud to the disk, and restores
 * missing files. That writes all records of the account, which is too much for every turn. So later reads use the disk only.
 */
export async function prepareMaterial(owner: string, projectId: string): Promise<void> {
  await readLibrary(owner, projectId);
}

/** Reads the project again for every turn, because other pages may have changed the script since the last one. */
export async function projectMaterial(owner: string, project: LocalProject): Promise<ProjectMaterial> {
  const { config: libraryConfig, draft, assets } = await readLibrary(owner, project.id, library().isLocal() ? DISK_ONLY : '');
  const series = storedRecord<EpisodeSeries>(seriesKey(owner, project.id));
  const episode = series?.episodes?.find(({ id }) => id === series.active);
  const script =
    storedRecord<ScriptData>(storyboardKey(owner, productionScope(project.id, episode?.id))) ??
    (episode ? undefined : (storedValue<ScriptData>(storedKeys.workflowDraft(owner, project.id)) ?? draft));
  const config =
    storedValue<PromptConfig>(storedKeys.workflowForm(owner, project.id)) ??
    storedValue<PromptConfig>(storedKeys.workflowConfig(owner, project.id)) ??
    libraryConfig ??
    defaultConfig();
  return {
    project: project.name,
    episode: episode?.name ?? '原有制作',
    style: [config.prompts?.global, config.requirements].filter(Boolean).join('\n'),
    script: script?.text ?? '',
    shots: script?.shots ?? [],
    assets,
  };
}

export const workspaceProjectId = (owner: string): string =>
  storedRecord<ChatWorkspaceProject>(storedKeys.chatWorkspace(owner))?.id ?? '';

/** Returns the id of the account's hidden project. The lock prevents several pages from creating one at the same time. */
export function prepareWorkspaceProject(owner: string, guard: () => void, signal: AbortSignal): Promise<string> {
  const check = () => {
    guard();
    signal.throwIfAborted();
  };
  const prepare = async () => {
    check();
    const doc = new LocalProjectDocument<ChatWorkspaceProject>(storedKeys.chatWorkspace(owner));
    const id = doc.value.id || `davedu-chat-workspace-${crypto.randomUUID()}`;
    if (!doc.value.id) doc.save({ id, ready: false });
    if (doc.value.ready) return id;
    await workflowRequest('', { method: 'POST', owner, signal, body: JSON.stringify({ id, name: 'AI 对话草稿' }) });
    check();
    doc.save({ ...doc.value, ready: true });
    return id;
  };
  return withLock(lockNames.chatWorkspace(owner), prepare, signal);
}
