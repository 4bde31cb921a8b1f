// Creates the features of the image page and gives each what it needs.
import { Failure } from '../../rules/failure.ts';
import type { RestartOptions } from '../kit/contracts/page.ts';
import { createImageGalleryMedia } from '../kit/media/gallery-media.tsx';
import { createAccount } from './account.ts';
import { ImageBatchEditor } from './batch/editor.ts';
import { Composer } from './composer/composer.ts';
import { ImageSettings } from './composer/settings.ts';
import { reloadFailedPreview, showImageJob } from './gallery/elements.ts';
import { Gallery, previewSource } from './gallery/gallery.ts';
import { ImageJobs } from './jobs/jobs.ts';
import { SubmissionLock } from './jobs/submission-lock.ts';
import type { ImageResultRecord } from './records/record.ts';
import { ImageResults } from './records/results.ts';
import { browserStore, libraryStore } from './saving/asset-stores.ts';
import { LibrarySaves } from './saving/library-saves.ts';
import { LocalSaves } from './saving/local-saves.ts';
import { SavedAssets } from './saving/saved-assets.ts';
import { READY, Session, type SessionOptions } from './session.ts';

interface PageOptions extends SessionOptions {
  /** The gallery's list that scrolls. */
  grid: Element | null;
  /** True inside the script studio. */
  embedded: boolean;
}

export type ImagePage = ReturnType<typeof createImagePage>;

/**
 * Each feature receives the ones built above it, so the order of the declarations matters. Some
 * callbacks also use `account` or `composer`, which are declared further down. They must not run
 * before this function has got that far, because reading a `const` before its declaration throws.
 */
export function createImagePage({ grid, embedded, ...options }: PageOptions) {
  const session = new Session(options);
  const results = new ImageResults(session);
  // Draws at once because a job's records may just have been listed, and the search for the job
  // needs their elements on the page.
  const show = (jobId: string, focus: boolean) => {
    if (embedded || !grid) return;
    session.drawNow();
    showImageJob(jobId, { focus });
  };

  // Both kinds of saving below share this one store, so they agree on where an asset is.
  const store = session.library ? libraryStore(session.library) : browserStore();
  const localSaves = new LocalSaves({ session, results, onSaved: reloadFailedPreview });
  const savedAssets = new SavedAssets({ session, results, store });
  const media = createImageGalleryMedia<ImageResultRecord>(grid, {
    prepareOriginal: record => localSaves.ensureLocalImage(record),
    // A change replaces a record by a new object, so the one passed in may be old. The current one
    // is looked up by id, and the old one serves only if the record is no longer listed.
    thumbnailSource: record => previewSource(results.get(record.id) ?? record),
  });
  const librarySaves = new LibrarySaves({ session, results, localSaves, savedAssets, store, media });

  const jobs: ImageJobs = new ImageJobs({
    session,
    results,
    onAnswer: () => localSaves.saveReadyImagesLocally(),
    onOtherAccount: () => void account.loadAccount(),
    onRetry: jobId => show(jobId, true),
  });
  const gallery = new Gallery({ session, results, jobs, localSaves, librarySaves, media });

  const batch = new ImageBatchEditor({
    onChange: () => session.redraw('composer'),
    onClear: () => session.setStatus('已移除 TXT 和未提交的批量草稿；已提交任务不受影响。', 'success'),
  });
  const lock = new SubmissionLock(held => batch.setLocked(held));
  // Runs after construction, since it reads `settings` itself. The batch editor is told in both
  // cases, but the composer's reference is dropped only when references aren't allowed.
  const settings: ImageSettings = new ImageSettings(session, () => {
    if (!settings.referencesAllowed) composer.clearReference();
    batch.setReferenceEnabled(settings.referencesAllowed);
  });
  const composer = new Composer({ session, settings, batch, jobs, lock, embedded, onSubmitted: jobId => show(jobId, false) });

  const account = createAccount({
    session,
    // Only starts the read. `loadPersistedResults` in the steps below picks up the same promise.
    onAsk: () => results.readAhead(),
    onLeave() {
      composer.leave();
      settings.config = null;
      // A submission may still be running for the old account. Releasing makes its `isMine` return
      // false, so when it ends it doesn't release a lock that the next account has taken
      // meanwhile.
      lock.release();
      // Also replaces the stored state, so a late write for the old account can't mark the next
      // account's records as stored.
      results.forget();
      gallery.select([]);
      gallery.closePreview();
      session.setStatus(READY);
    },
    onEnter() {
      media.reset(session.owner);
      composer.enterAccount();
    },
    steps: [
      () => session.projects?.ready(),
      () => results.loadPersistedResults(),
      () => Promise.all([savedAssets.syncSavedAssets(), settings.loadImageConfig()]),
      () => {
        // Runs after the step that loads the records, because both calls work on that list. Images
        // that arrive later are saved through `onAnswer`.
        jobs.resumePendingJobs();
        localSaves.saveReadyImagesLocally();
      },
    ],
  });

  const isWorking = () => lock.held || jobs.generating > 0 || localSaves.busy || gallery.resultActionBusy || composer.slot.busy;

  return {
    session,
    results,
    localSaves,
    savedAssets,
    librarySaves,
    jobs,
    gallery,
    batch,
    lock,
    settings,
    composer,
    account,

    // The records stay listed, since they belong to the account and not to one project.
    projectChanged(): void {
      composer.enterProject(session.projectId);
      gallery.select([]);
      gallery.closePreview();
    },

    /** True if the page can be reloaded for an update without the user noticing. */
    isIdle: (): boolean => !isWorking() && (embedded || (!batch.active && !composer.hasContent)),

    async prepareRestart({ discardUnsaved }: RestartOptions): Promise<true> {
      // Applies even with `discardUnsaved`: that option gives up drafts, not work in progress.
      if (isWorking()) throw new Failure('图片仍在生成、上传或保存，请完成后再更新。');
      // The studio's frame holds only a copy of the image page's draft, which the user can neither see nor clear there.
      if (!discardUnsaved && !embedded) {
        if (batch.active) throw new Failure('批量图片提示词仍在编辑，请先保存或关闭批量编辑后再更新。');
        if (!composer.hasDraftScope && composer.hasContent) throw new Failure('图片提示词尚未关联项目，请先保存内容再更新。');
        if (!composer.saveImageProjectDraft()) throw new Failure('图片提示词未能保存到本机，请检查存储空间后再更新。');
      }
      // Rejects only if the database fails and the journal couldn't be written either. A journal
      // alone is enough for the restart.
      await results.persistResults();
      return true;
    },
  };
}
