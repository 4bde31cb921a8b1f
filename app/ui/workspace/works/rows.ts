// What the works center lists: which files pass its filters, in which order, and what is said about each.
import { resourceOf } from '../../../rules/cloud-paths.ts';
import { isInLibrary, isSkillAsset } from '../../../rules/library-items.ts';
import type { LibraryAsset } from '../../kit/contracts/projects.ts';

/** A file of this computer, a record of an earlier save, or an asset that only the cloud has. */
export interface Work extends LibraryAsset {
  originalName?: string;
  /** For a generated picture: its job's id, "-" and the picture's number in the job. */
  sourceImageId?: string;
  projectName?: string;
  taskNo?: string;
  workNo?: string;
  size?: number;
  contentHash?: string;
  thumbnailUrl?: string;
  fileState?: 'saved' | 'missing' | 'error';
  fileError?: string;
  // Only in records of earlier saves
  assetId?: string;
  state?: string;
  source?: string;
  error?: string;
  unavailableReason?: string;
}

export interface Snapshot {
  assets: Work[];
  downloads: Work[];
  projects: { id: string; name?: string }[];
  /** The cloud's assets that are not on this computer, as last read. */
  cloud: Work[];
  folder?: string;
  bytes?: number;
  recordNotice?: string;
  confirmReferencedTrash?: boolean;
}

export type FileTab = 'all' | 'pending' | 'kept' | 'downloads' | 'cloud';
export type WorkType = 'image' | 'video' | 'skill' | 'audio' | 'prompt';

export interface Filters {
  tab: FileTab;
  type: WorkType;
  /** A project's id, `UNASSIGNED`, or empty for all. */
  project: string;
  search: string;
}

const UNASSIGNED = '__unassigned__';
export const TYPE_WORDS = { image: '图片', video: '视频', audio: '音频', prompt: '文本', skill: 'Skill' } as const;

export const kindOf = ({ kind }: LibraryAsset): Exclude<WorkType, 'skill'> =>
  kind === 'video' || kind === 'audio' || kind === 'prompt' ? kind : 'image';

export const listsFiles = (tab: FileTab): boolean => tab !== 'cloud' && tab !== 'downloads';
export const isMissing = ({ fileState }: Work): boolean => fileState === 'missing' || fileState === 'error';
export const nameOf = (work: Work): string => work.name || work.originalName || '未命名文件';

const givenNumber = ({ workNo, taskNo }: Work): string => String(workNo || taskNo || '').replace(/^#\s*/, '');
export const titleOf = (work: Work): string => givenNumber(work) || nameOf(work);

const numerically = new Intl.Collator('zh-CN', { numeric: true });

function byNumber(works: readonly Work[]): Work[] {
  const numbered = works.map(work => ({ work, number: givenNumber(work) || (/^\d+$/.test(work.name) ? work.name : '') }));
  numbered.sort((a, b) =>
    a.number && b.number ? numerically.compare(a.number, b.number) : Number(!a.number) - Number(!b.number),
  );
  return numbered.map(({ work }) => work);
}

function sourceOf({ assets, downloads, cloud }: Snapshot, tab: FileTab): Work[] {
  if (tab === 'cloud') return cloud;
  if (tab !== 'downloads') return tab === 'all' ? assets : assets.filter(work => isInLibrary(work) === (tab === 'kept'));
  const byId = new Map(assets.map(asset => [asset.id, asset]));
  return downloads.map(record => ({ ...byId.get(record.assetId || record.id), ...record }));
}

export function rows(snapshot: Snapshot, { tab, type, project, search }: Filters): Work[] {
  const wanted = search.trim().toLocaleLowerCase();
  const matches = ({ workNo, taskNo, name, originalName, projectName }: Work) =>
    [workNo, taskNo, name, originalName, projectName].some(text =>
      String(text ?? '')
        .toLocaleLowerCase()
        .includes(wanted),
    );
  const found = sourceOf(snapshot, tab).filter(
    work =>
      (!project || (work.projectId || UNASSIGNED) === project) &&
      (isSkillAsset(work) ? 'skill' : kindOf(work)) === type &&
      (!wanted || matches(work)),
  );
  return type === 'video' && listsFiles(tab) ? byNumber(found) : found;
}

/** The account's projects, followed by projects that aren't in its list but are named by a file. */
export function projectOptions(snapshot: Snapshot | null, chosen: string): { value: string; label: string }[] {
  const names = new Map([
    ['', '全部项目'],
    [UNASSIGNED, '未分类'],
  ]);
  const add = (id = '', name = '') => names.has(id) || names.set(id, name || '未命名项目');
  for (const { id, name } of snapshot?.projects ?? []) add(id, name);
  for (const { projectId, projectName } of snapshot ? [...snapshot.assets, ...snapshot.cloud] : []) add(projectId, projectName);
  add(chosen, snapshot ? '所选项目（暂无作品）' : '…');
  return [...names].map(([value, label]) => ({ value, label }));
}

const MB = 1024 ** 2;
const GB = 1024 ** 3;
export const sizeText = (bytes = 0): string => (bytes >= GB ? `${(bytes / GB).toFixed(2)} GB` : `${(bytes / MB).toFixed(1)} MB`);

export const isSavedRecord = ({ state, fileState }: Work): boolean => state === 'saved' && fileState === 'saved';

export function recordState(record: Work): string {
  const { state, unavailableReason: reason } = record;
  if (isSavedRecord(record)) return '文件在本机';
  if (state === 'discarded') return '已从本地移除';
  if (state === 'missing' || state === 'saved') return '本地文件未找到';
  if (state === 'error') return '本地文件不可用';
  if (state !== 'expired') return '尚未下载';
  return reason === 'deleted' ? '任务记录已删除' : reason === 'unavailable' ? '视频不可用' : '云端文件已到期';
}

const DOWNLOADABLE = new Set(['libraryAsset', 'userVideo', 'jobImage']);

/** Returns the address for downloading a work, or '' if none of its addresses leads to one of the program's own files. */
export function downloadLink({ source, dataUrl }: Work): string {
  // `source` need not be an address of one of the program's files. Then `dataUrl` is tried.
  for (const address of [source, dataUrl]) {
    const url = address ? URL.parse(address, location.origin) : null;
    if (!url || !DOWNLOADABLE.has(resourceOf(url, location.origin)?.kind ?? '')) continue;
    url.searchParams.set('download', '1');
    return url.pathname + url.search;
  }
  return '';
}
