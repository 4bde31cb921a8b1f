// Finds the assets whose picture is no longer in the library. An incomplete or failed listing changes nothing.
import { isPresent } from '../../../../rules/library-items.ts';
import { storedKeys } from '../../../../rules/stored-keys.ts';
import { onLibraryChange } from '../../../kit/assets/library-signal.ts';
import { library } from '../../../kit/assets/project-exchange.tsx';
import type { LibraryAsset } from '../../../kit/contracts/projects.ts';
import { latestRunOnly } from '../../../kit/scope.ts';
import { stored } from '../../../kit/stored.ts';
import { type AssetHost, catalogOf } from '../host.ts';
import type { Scopes } from './image-frame.ts';

const LIST_MS = 30_000;

export const listProject = (projectId: string): Promise<LibraryAsset[]> =>
  library().list({ projectId, signal: AbortSignal.timeout(LIST_MS) });

export function createLibraryCheck(host: AssetHost, { scope, guard }: Scopes, libraryLoaded: (list: LibraryAsset[]) => void) {
  const missing = new Set<string>();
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
    host.render();
  }

  return {
    missing,
    /** Checks the library again after a change of the account, the project, the draft or the library. */
    ensure(): void {
      const now = JSON.stringify(scope());
      if (checked === now) return;
      checked = now;
      checkLibrary().catch(() => undefined);
    },
    close(): void {
      checks.end();
      for (const stop of stops) stop();
    },
  };
}
