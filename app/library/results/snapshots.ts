/**
 * What pages see of the results: the works center gets every file of the account, the video list gets the videos of a project.
 * A listing only compares file sizes: it never opens a video and never asks the cloud.
 */
import { userMessageOf } from '../../road/user-message.ts';
import { own } from '../../rules/records.ts';
import { assignWorkNumbers, cleanTaskNo } from '../../rules/work-numbers.ts';
import { type AssetVersion, type Catalog, dto, type LibraryAsset, pageText, pairKey } from '../asset.ts';
import { versionsOf } from '../commit.ts';
import { readFileInfo } from '../file-looks.ts';
import type { MediaLibrary, TransferProgress } from '../media-library.ts';
import { withPackage } from '../skill-files.ts';
import { isMissing } from '../../disk/record-file.ts';
import type { SeenFolders } from '../project-places.ts';
import { linkFailure } from '../storage.ts';
import { type JournalHandle, journalNotice, type TaskJournal } from './journal.ts';
import type { LocalResults } from './local-results.ts';
import type { LocalResultRow, UpscaleJob } from './rows.ts';

/** The files of this many assets are looked up in parallel. */
const GROUP_SIZE = 1024;

async function inGroups<T, R>(items: readonly T[], work: (item: T) => Promise<R>): Promise<R[]> {
  const done: R[] = [];
  for (let at = 0; at < items.length; at += GROUP_SIZE)
    done.push(...(await Promise.all(items.slice(at, at + GROUP_SIZE).map(work))));
  return done;
}

const numberedData = new WeakMap<JournalHandle, TaskJournal>();

/** The journal with all work numbers, as the next write will assign them. */
function numbered(handle: JournalHandle): TaskJournal {
  const known = numberedData.get(handle);
  if (known) return known;
  const data = structuredClone(handle.data);
  assignWorkNumbers(data);
  numberedData.set(handle, data);
  return data;
}

interface FoundFile {
  path: string;
  size: number;
  problem?: 'gone' | 'incomplete' | 'unreadable';
  message?: string;
}

/** What one listing reads once for all its files. */
interface Listing {
  library: MediaLibrary;
  owner: string;
  catalog: Readonly<Catalog>;
  folders: SeenFolders;
}

async function findFile(listing: Listing, asset: LibraryAsset, record: AssetVersion): Promise<FoundFile> {
  const { library, owner, catalog, folders } = listing;
  let path = '';
  try {
    path = await library.resolveRecord(owner, record, asset, catalog, folders);
    const { kind, size } = await readFileInfo(path);
    if (kind === 'link') throw linkFailure();
    if (kind === 'file' && size === record.size) return { path, size };
    return { path, size: kind === 'file' ? size : 0, problem: 'incomplete' };
  } catch (error) {
    library.assertOwner(owner);
    return { path, size: 0, problem: isMissing(error) ? 'gone' : 'unreadable', message: userMessageOf(error) };
  }
}

const assetIdOf = (row: LocalResultRow): string => row.assetId || row.id;

// The account

type FileState = 'saved' | 'missing' | 'error';

/** The fields that a listing adds to those of the asset. */
interface AssetState {
  taskNo: string;
  workNo: string;
  fileState: FileState;
  fileError: string;
  localSaved: boolean;
}

interface ListedAsset {
  asset: LibraryAsset;
  state: AssetState;
}

/** The entry of an asset as JSON, without the package of a Skill. */
export interface ListedText {
  asset: LibraryAsset;
  state: string;
  text: Buffer;
}

const ASSET_TEXTS = {
  gone: ['missing', '文件已移动或删除'],
  incomplete: ['error', '本地文件不完整，请重新下载或导入'],
  unreadable: ['error', ''],
} as const;

function stateOf(asset: LibraryAsset, file: FoundFile | undefined): { fileState: FileState; fileError: string } {
  if (asset.kind === 'prompt') return { fileState: 'saved', fileError: '' };
  if (!file) return { fileState: 'missing', fileError: '' };
  if (!file.problem) return { fileState: 'saved', fileError: '' };
  const [fileState, text] = ASSET_TEXTS[file.problem];
  return { fileState, fileError: text || file.message || '' };
}

function download(row: LocalResultRow, listed: ListedAsset | undefined): object {
  const isBack = row.state === 'expired' && listed?.state.fileState === 'saved';
  if (row.state === 'discarded' || (row.state === 'expired' && !isBack)) return row;
  if (listed) {
    const { id, name, projectId } = listed.asset;
    const { fileState, fileError } = listed.state;
    return { ...row, assetId: id, name, projectId, state: fileState, error: fileError };
  }
  if (row.state === 'saved') return { ...row, state: 'missing', error: '未找到本地文件，请重新下载' };
  return row.protocol === 2 ? row : { ...row, state: 'paused', error: '', note: '旧任务尚未指定项目' };
}

/** Safe as a cache key: changing an asset always creates a new object. */
const assetTexts = new WeakMap<LibraryAsset, ListedText>();

/** The entry as JSON. It is kept until the asset or its state changes: encoding takes longer than looking at the file. */
function textOf({ asset, state }: ListedAsset): ListedText {
  const stateText = JSON.stringify(state);
  const known = assetTexts.get(asset);
  if (known?.state === stateText) return known;
  // `pageText` always says that the file is saved here (`localSaved`), so use it only if that is true.
  const { localSaved, ...more } = state;
  const text = localSaved
    ? Buffer.concat([pageText(asset).subarray(0, -1), Buffer.from(`,${JSON.stringify(more).slice(1)}`)])
    : Buffer.from(JSON.stringify({ ...dto(asset), ...state }));
  const listed = { asset, state: stateText, text };
  assetTexts.set(asset, listed);
  return listed;
}

const COMMA = Buffer.from(',');

function withAssets(fields: object, texts: readonly Buffer[]): Buffer<ArrayBuffer> {
  const entries = texts.flatMap((text, index) => (index ? [COMMA, text] : [text]));
  return Buffer.concat([Buffer.from(`${JSON.stringify(fields).slice(0, -1)},"assets":[`), ...entries, Buffer.from(']}')]);
}

/**
 * Returns all files of the account, as JSON. Each file is looked at every time, because another program may have changed it.
 * `named` is the mark of the list that the page already has. If that list is still known, only the assets that have changed
 * since are returned.
 */
export async function accountSnapshot(local: LocalResults, owner: string, named: string | null): Promise<Buffer<ArrayBuffer>> {
  const { library } = local;
  const catalog = await library.snapshot(owner);
  const handle = await local.snapshot(owner);
  const rows = Object.values(numbered(handle).results);
  const rowsByAsset = new Map(rows.map(row => [assetIdOf(row), row]));
  const listing: Listing = { library, owner, catalog, folders: new Map() };
  const sizes = new Map<string, number>();

  const assets = await inGroups(Object.values(catalog.assets), async (asset): Promise<ListedAsset> => {
    let current: FoundFile | undefined;
    for (const record of versionsOf(asset)) {
      if (!record.relative) continue;
      const file = await findFile(listing, asset, record);
      if (record.version === asset.version) current = file;
      if (file.size) sizes.set(file.path, file.size);
    }
    library.assertOwner(owner);
    const { fileState, fileError } = stateOf(asset, current);
    const row = rowsByAsset.get(asset.id);
    const taskNo = cleanTaskNo(row?.taskNo);
    return { asset, state: { taskNo, workNo: row?.workNo ?? '', fileState, fileError, localSaved: fileState === 'saved' } };
  });

  const assetsById = new Map(assets.map(listed => [listed.asset.id, listed]));
  const projects = Object.values(catalog.projects).filter(project => !project.removed);
  library.assertOwner(owner);
  const fields = {
    ok: true,
    owner,
    folder: library.accountRoot(owner),
    downloads: rows.map(row => download(row, assetsById.get(assetIdOf(row)))),
    recordNotice: journalNotice(handle.data),
    projects: projects.map(({ id = '', name }) => ({ id, name })),
    bytes: [...sizes.values()].reduce((sum, size) => sum + size, 0),
    automaticSaving: true,
    automaticVideoSaving: true,
    confirmReferencedTrash: true,
  };
  const texts = assets.map(textOf);
  const whole = async (listed: readonly ListedText[]) => {
    const entries = [];
    for (const { asset, text } of listed) entries.push(await withPackage(library, owner, asset, text));
    return entries;
  };
  if (named === null) return withAssets(fields, await whole(texts));
  const byId = Object.fromEntries(assets.map(({ asset }, index) => [asset.id, texts[index]!]));
  const { changed, ...marks } = local.sentLists.changes(owner, byId, named);
  return withAssets({ ...fields, ...marks, local: changed.length }, await whole(changed));
}

// A project

/** One video as its card shows it. */
export interface ProjectResult {
  id: string;
  optionalUpscaleId: string;
  taskId: string;
  requestKey: string;
  versionGroupId: string;
  sourceTaskId: string;
  taskNo: string;
  workNo: string;
  workVersion: number;
  numberPending: boolean;
  numberedFilename: string;
  projectId: string;
  projectName: string;
  name: string;
  state: string;
  progress: TransferProgress | null;
  assetId: string;
  filePath: string;
  error: string;
  unavailableReason: string;
  upscale: UpscaleJob | null;
  upscaleAttempt: number;
  localVideoUrl: string;
  deliveryVerified?: boolean;
}

const RESULT_TEXTS = { gone: '文件已移动或删除，请重试保存', incomplete: '文件不完整，请重试保存', unreadable: '' } as const;

async function projectResult(listing: Listing, { results }: TaskJournal, row: LocalResultRow): Promise<ProjectResult> {
  const { library, owner, catalog } = listing;
  const upscaled = row.upscale?.status === 'succeeded' && row.primaryResultId ? own(results, row.primaryResultId) : undefined;
  const delivered = upscaled ?? row;
  const upscaling = row.upscale !== undefined && !upscaled;
  const asset = upscaling ? undefined : own(catalog.assets, assetIdOf(delivered));

  let state: string = upscaling ? 'upscale_waiting' : delivered.state;
  let error = (upscaling ? row.upscale?.error : delivered.error) ?? '';
  let unavailableReason = delivered.unavailableReason ?? '';
  let filePath = '';
  if (state === 'saved' || (state === 'expired' && asset)) {
    const file = asset?.relative ? await findFile(listing, asset, asset) : undefined;
    if (file && !file.problem) {
      filePath = file.path;
      // If the task expired while its file was away, it counts as saved again: the file is back.
      [state, error, unavailableReason] = ['saved', '', ''];
    } else if (state === 'saved') {
      state = 'missing';
      error = file?.problem ? RESULT_TEXTS[file.problem] || file.message || '' : '未找到本地文件，请重试保存';
    }
  }
  library.assertOwner(owner);
  const transfer = library.resultTransfers.get(pairKey(owner, delivered.taskId));
  const taskNo = cleanTaskNo(row.taskNo);
  const workNo = row.workNo ?? '';
  return {
    id: delivered.id,
    optionalUpscaleId: row.optionalUpscaleId ?? '',
    taskId: row.taskId,
    requestKey: row.requestKey ?? '',
    versionGroupId: row.versionGroupId ?? '',
    sourceTaskId: row.sourceTaskId ?? '',
    taskNo,
    workNo,
    workVersion: row.workVersion ?? 0,
    numberPending: Boolean(row.numberPending),
    numberedFilename: asset?.numberedFile?.name ?? '',
    projectId: row.projectId,
    projectName: own(catalog.projects, row.projectId)?.name ?? row.projectName,
    name: workNo || taskNo || asset?.name || row.name,
    state,
    progress: transfer ? { downloadedBytes: transfer.downloadedBytes, totalBytes: transfer.totalBytes } : null,
    assetId: asset?.id ?? '',
    filePath,
    error,
    unavailableReason,
    upscale: row.upscale ?? null,
    upscaleAttempt: upscaled?.upscaleAttempt ?? 0,
    localVideoUrl: state === 'saved' && asset ? dto(asset).dataUrl : '',
  };
}

export async function projectSnapshot(local: LocalResults, owner: string, projectId: string): Promise<object> {
  const { library } = local;
  const journal = numbered(await local.snapshot(owner));
  const catalog = await library.snapshot(owner);
  const listing: Listing = { library, owner, catalog, folders: new Map() };
  const here = (record: { projectId: string }) => !projectId || record.projectId === projectId;
  // An upscaled video is shown on the card of its source, unless the user ordered it separately.
  const rows = Object.values(journal.results).filter(
    row => row.protocol === 2 && !row.sourceOnly && here(row) && (!row.upscaleSourceTaskId || row.optionalUpscaleId),
  );
  const entries = await inGroups(rows, async row => ({ row, entry: await projectResult(listing, journal, row) }));
  library.assertOwner(owner);
  return {
    ok: true,
    owner,
    automaticVideoSaving: true,
    numberedFilenames: true,
    saveFailure: local.writeFailure(),
    results: entries
      .filter(({ row }) => !row.optionalUpscaleId)
      .map(({ row, entry }) => ({ ...entry, deliveryVerified: row.upscaleDone === true })),
    optionalResults: entries.filter(({ row }) => row.optionalUpscaleId).map(({ entry }) => entry),
    bindings: Object.values(journal.bindings)
      .filter(here)
      .map(({ requestKey = '', projectId = '', taskId = '', name = '', versionGroupId = '', sourceTaskId = '' }) => ({
        requestKey,
        projectId,
        taskId,
        name,
        versionGroupId,
        sourceTaskId,
      })),
  };
}
