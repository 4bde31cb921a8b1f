// Finds the assets whose picture is no longer in the library, and those whose file can't be found. An incomplete or failed answer
// changes nothing.
import { isPresent } from '../../../../rules/library-items.ts';
import { storedKeys } from '../../../../rules/stored-keys.ts';
import { onLibraryChange } from '../../../kit/assets/library-signal.ts';
import { library } from '../../../kit/assets/project-exchange.tsx';
import type { StudioImageResult } from '../../../kit/contracts/image.ts';
import type { LibraryAsset } from '../../../kit/contracts/projects.ts';
import { poll } from '../../../kit/page/visible.ts';
import { latestRunOnly } from '../../../kit/scope.ts';
import { stored } from '../../../kit/stored.ts';
import type { StudioAsset } from '../../core/types.ts';
import { type AssetHost, catalogOf } from '../host.ts';
import type { Scopes } from './image-frame.ts';

const LIST_MS = 30_000;
/** Disks are connected and disconnected without any notice to the page. */
const FILES_MS = 15_000;

/** Why a picture can't be shown. A missing file may come back with its disk, so only a deleted one is certainly gone. */
export type PictureLoss = 'deleted' | 'missing';

export const listProject = (projectId: string): Promise<LibraryAsset[]> =>
  library().list({ projectId, signal: AbortSignal.timeout(LIST_MS) });

interface CheckOptions {
  libraryLoaded(list: LibraryAsset[]): void;
  resultOf(asset: StudioAsset): StudioImageResult | undefined;
}

export function createLibraryCheck(host: AssetHost, { scope, guard }: Scopes, { libraryLoaded, resultOf }: CheckOptions) {
  const missing = new Set<string>();
  /** Undefined until the first answer. */
  let lost: Map<string, PictureLoss> | undefined;
  /** Pictures that came back while the image page took them for missing. It is told only once: it may have another reason. */
  const cameBack = new Set<string>();
  /** Pictures that only the cloud's library has, so they have no file here. Undefined until the first complete listing. */
  let inCloud: Set<string> | undefined;
  const checks = latestRunOnly();
  /** The scope of the last check; empty once the library has changed. */
  let checked = '';

  function changed(): void {
    checked = '';
    checks.end();
    if (host.view.step === 'assets') host.render();
  }
  const stops = [onLibraryChange(changed), stored(storedKeys.libraryChanged).onChange(text => text === null && changed())];

  async function checkLibrary(): Promise<void> {
    const began = scope();
    const turn = checks.begin();
    const list = await listProject(began.projectId);
    guard(began);
    if (!turn.current() || library().lastWarning) return;
    libraryLoaded(list);
    const present = new Set(list.filter(isPresent).map(item => item.id));
    missing.clear();
    for (const asset of catalogOf(host))
      for (const id of [asset.libraryId, asset.previousImage?.libraryId]) if (id && !present.has(id)) missing.add(id);
    inCloud = new Set(list.filter(item => !item.localSaved).map(item => item.id));
    host.render();
    await checkFiles();
  }

  async function checkFiles(): Promise<void> {
    const began = scope();
    const elsewhere = inCloud;
    if (!elsewhere || !library().isLocal()) return;
    const shown = catalogOf(host).flatMap(asset => (asset.previousImage ? [asset, { ...asset, ...asset.previousImage }] : asset));
    const ids = shown.flatMap(asset => {
      const result = resultOf(asset);
      const made = result?.localSaved || result?.localSaveState === 'missing' ? result.assetId : undefined;
      return [asset.libraryId, made].filter(id => id && !elsewhere.has(id));
    });
    if (!ids.length) return;
    const answer = await library().request<Record<PictureLoss, string[]>>('/assets/lost', {
      method: 'POST',
      body: JSON.stringify({ ids: [...new Set(ids)] }),
    });
    guard(began);
    const found = new Map([
      ...answer.missing.map(id => [id, 'missing'] as const),
      ...answer.deleted.map(id => [id, 'deleted'] as const),
    ]);
    const [before, isFirst] = [lost ?? new Map<string, PictureLoss>(), !lost];
    lost = found;
    const back = shown.flatMap(asset => {
      const { localSaveState, assetId } = resultOf(asset) ?? {};
      const isBack = localSaveState === 'missing' && assetId && !found.has(assetId) && !cameBack.has(assetId);
      return isBack ? assetId : [];
    });
    for (const id of back) cameBack.add(id);
    for (const id of found.keys()) cameBack.delete(id);
    if (!back.length && JSON.stringify([...found]) === JSON.stringify([...before])) return;
    host.render();
    // The image page, too, has to look for its files again.
    if (!isFirst || back.length) library().changed();
  }
  const files = poll(checkFiles, { everyMs: FILES_MS, when: () => host.view.step === 'assets' && checked !== '' });

  return {
    missing,
    lossOf: (id: string | undefined): PictureLoss | undefined => lost?.get(id ?? ''),
    /** Checks the library again after a change of the account, the project, the draft or the library. */
    ensure(): void {
      const now = JSON.stringify(scope());
      if (checked === now) return;
      checked = now;
      checkLibrary().catch(() => undefined);
    },
    close(): void {
      checks.end();
      files.stop();
      for (const stop of stops) stop();
    },
  };
}
