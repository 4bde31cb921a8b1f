// The export and its results. Each episode is written as soon as it is rendered. If the export fails or is cancelled, the
// finished episodes stay on the disk and in the list.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { splitName } from '../../../rules/file-names.ts';
import {
  abort,
  check,
  createJob,
  dispose,
  isCancellation,
  isCancelled,
  type MediaJob,
  type OnStatus,
} from '../../kit/media/clips/job.ts';
import { exportJianying, type JianyingExport, type JianyingVideo } from '../../kit/media/jianying-export.ts';
import { unload } from '../../kit/media/media.ts';
import type { EditingHost } from '../host.ts';
import type { Sound } from '../media/flash-sound.ts';
import { exportSrt } from '../plan/captions.ts';
import type { EditingSettings } from '../plan/settings.ts';
import type { Episode } from '../plan/types.ts';
import { createElement } from '../preview/elements.ts';
import { type RenderedEpisode, renderEpisode } from '../render/episode.ts';
import { exportObstacle } from './checks.ts';
import { chooseOutputDirectory, type ExportFolder, newExportFolder, writeOutputFile } from './folder.ts';

/** An output without the addresses that only this page can use. */
export interface OutputRecord {
  id: string;
  name: string;
  /**
   * The wanted name. The file on disk can carry a number if the name was taken; `savedPath` has
   * the name actually used.
   */
  filename: string;
  /** Once the output is saved, this is the file on the disk, so that the episodes don't fill the page's memory. */
  blob: Blob;
  /**
   * Null if subtitles are off or the episode has no cues.
   */
  srtBlob: Blob | null;
  size: number;
  duration: number;
  width: number;
  height: number;
  /**
   * Empty until a save has succeeded, subtitles included.
   */
  savedPath: string;
  /**
   * Cleared at the start of each save attempt, so it describes only the latest one.
   */
  saveError: string;
  warnings: string[];
}

export interface EditOutput extends OutputRecord {
  /**
   * An object URL, which keeps its blob alive until it is revoked. `remove` and `replaceBytes` do
   * that.
   */
  url: string;
  srtUrl: string;
}

/** What the export needs from the page's other players. */
interface OtherPlayers {
  sounds(): { music: Sound | null; flashSound: Sound | null };
  /** Stops the timeline and any sound that the user is trying out. */
  silence(): void;
}

type TransferOptions = Pick<JianyingExport<JianyingVideo>, 'name' | 'status' | 'signal'>;

/** Checks the job too, because a player or disk that fails can also report an `AbortError`. */
const wasCancelled = (job: MediaJob | undefined, error: unknown) =>
  job !== undefined && isCancelled(job) && isCancellation(error);

/**
 * Each call creates new object URLs, so the result has to end up in `list`, where `remove` can
 * find and revoke them.
 */
const withAddresses = (record: OutputRecord): EditOutput => ({
  ...record,
  url: URL.createObjectURL(record.blob),
  srtUrl: record.srtBlob ? URL.createObjectURL(record.srtBlob) : '',
});

/**
 * If the conversion failed, the blob is still WebM, so the file gets that extension whatever
 * format the settings ask for, and the failure joins the warnings.
 */
function outputOf(episode: Episode, index: number, rendered: RenderedEpisode, settings: EditingSettings): EditOutput {
  const { blob, duration, width, height, cues, conversionFailure } = rendered;
  const name = `第${index + 1}集`;
  return withAddresses({
    id: crypto.randomUUID(),
    name,
    filename: `${name}.${conversionFailure ? 'webm' : settings.format}`,
    blob,
    srtBlob: settings.subtitles && cues.length ? new Blob([exportSrt(cues)], { type: 'text/plain;charset=utf-8' }) : null,
    size: blob.size,
    duration,
    width,
    height,
    savedPath: '',
    saveError: '',
    warnings: [...episode.warnings, ...rendered.warnings, ...(conversionFailure ? [conversionFailure] : [])],
  });
}

/**
 * Keeps the list of results, the selection and the player in step. Changes to the selection go
 * through `selectWhere` and removals through `remove`, while `whileBusy` or a job locks the page
 * during slow work.
 */
export class Outputs {
  readonly player = createElement('video', 'autoEditPreview', '导出视频预览');
  /** In the order of the episodes. */
  list: EditOutput[] = [];
  /**
   * Holds ids, not outputs, so a selection stays valid when `replaceBytes` changes an output's
   * blob and address.
   */
  readonly selectedOutputs = new Set<string>();
  /** The output that the player shows. */
  shown: EditOutput | null = null;

  /**
   * Set only while `send` is running, so `cancelTransfer` does nothing at other times.
   */
  private transfer: AbortController | null = null;

  constructor(
    private readonly host: EditingHost,
    private readonly otherPlayers: OtherPlayers,
  ) {
    // While a job runs, playback is stopped again at once; otherwise the other players fall silent
    // so that two sounds don't overlap.
    this.player.addEventListener('play', () => (host.state.job ? this.player.pause() : otherPlayers.silence()));
  }

  showOutput(index: number): void {
    const output = this.list[index];
    // Callers rely on this for index 0 of an empty list and for -1 from `findIndex`: the player
    // then stays as it was and nothing is redrawn.
    if (!output) return;
    this.shown = output;
    this.player.src = output.url;
    this.player.hidden = false;
    this.host.render();
  }

  allSelected(): boolean {
    // Without the length test, an empty list would count as fully selected, because `every` is
    // true for no elements.
    return this.list.length > 0 && this.list.every(({ id }) => this.selectedOutputs.has(id));
  }

  select(id: string, on: boolean): void {
    this.selectWhere(output => (output.id === id ? on : this.selectedOutputs.has(output.id)));
  }

  selectOnly(id: string): void {
    this.selectWhere(output => output.id === id);
  }

  toggleAll(): void {
    // A partial selection is completed first: with 2 of 3 selected, this selects all 3, and the
    // next call clears them.
    const on = !this.allSelected();
    this.selectWhere(() => on);
  }

  /** Files that were saved stay on disk. */
  deleteSelectedOutputs(): void {
    const chosen = this.chosen('请先选择要删除的成片。');
    if (!chosen) return;
    this.remove(chosen);
    this.showOutput(0);
    // Needed when the list is now empty, because `showOutput` then returns without redrawing.
    this.host.render();
    this.host.message(`已从结果列表移除 ${chosen.length} 个成片；文件夹中已保存的文件保留。`);
  }

  /** Removes all outputs after a change, because they show the project as it was before. The caller redraws the page. */
  clearOutputs(): void {
    if (this.list.length) this.host.badge('方案待复核');
    this.remove(this.list);
  }

  restore(records: readonly OutputRecord[]): void {
    this.clearOutputs();
    this.list = records.map(withAddresses);
    this.showOutput(0);
  }

  /** A second call cancels the running export. */
  async exportEpisodes(): Promise<void> {
    const { host } = this;
    const { state } = host;
    // This has to come before the `locked` test, because the running export itself locks the page
    // and a second call could then never cancel it.
    if (state.job?.kind === 'export') return abort(state.job);
    if (host.dialogueIsStale()) return host.message('剪辑顺序或时长已变化，请重新对齐对白轨，或移除旧对白轨后导出。', true);
    if (host.locked()) return;
    const episodes = host.episodes();
    const obstacle = exportObstacle(host, episodes, this.otherPlayers.sounds().music);
    if (obstacle) {
      host.message(obstacle.text, true);
      if (obstacle.place) host.reveal(...obstacle.place);
      return;
    }
    const directory = await this.askForDirectory();
    // The page can be cleaned up while the picker is open, so this is tested again after the wait.
    if (directory && !host.ended()) await this.runExport(episodes, directory);
  }

  async saveSelectedOutputs(): Promise<void> {
    const chosen = this.chosen('请先选择要保存的成片。');
    if (!chosen) return;
    try {
      await this.whileBusy(async () => {
        const folder = await newExportFolder(await chooseOutputDirectory());
        // One after the other, and the first failure ends the loop. Outputs saved before it keep
        // their `savedPath`.
        for (const output of chosen) await this.saveOutput(output, folder);
        this.showOutput(this.list.findIndex(output => chosen.includes(output)));
        this.host.message(`已保存 ${chosen.length} 个成片及字幕至 ${folder.name}。`);
      });
    } catch (error) {
      // `saveOutput` gets no job here and turns its errors into a `Failure`, so a cancellation
      // comes from choosing or creating the folder.
      if (isCancellation(error)) this.host.message('已取消保存。');
      else this.host.message(`保存失败：${messageOf(error, '文件夹不可写')}`, true);
    }
  }

  async sendOutputsToJianying(): Promise<void> {
    const chosen = this.chosen('请先选择要送入剪映的成片。');
    if (!chosen) return;
    const videos = chosen.map(({ filename, blob, duration, width, height }) => ({
      name: filename,
      file: blob,
      duration,
      width,
      height,
    }));
    try {
      await this.send(videos, { name: '自动剪辑成片', status: text => this.host.message(text) });
    } catch (error) {
      this.host.message(messageOf(error), true);
    }
  }

  /** For a page that embeds this one. The caller has to handle failures. */
  async exportOriginalClips({ name = '原始镜头', status, signal }: Partial<TransferOptions> = {}) {
    const { host } = this;
    // An embedding page may call this before the editing page has started, so the lock and the
    // clips are only looked at afterwards.
    await host.ready;
    if (host.locked() || host.ended()) throw new Failure('剪辑区正在处理任务或已关闭，请稍后重试。');
    if (!host.state.clips.length) throw new Failure('请先导入视频。');
    const videos = host.state.clips.map(({ name, file, duration, width, height }) => ({ name, file, duration, width, height }));
    return this.send(videos, { name, status, signal });
  }

  cancelTransfer(): void {
    this.transfer?.abort();
  }

  private selectWhere(isWanted: (output: EditOutput) => boolean): void {
    if (this.host.locked()) return;
    // Evaluated before the set is cleared, because the test in `select` reads the current
    // selection. Clearing first would drop every other selected output.
    const wanted = this.list.filter(isWanted);
    this.selectedOutputs.clear();
    for (const { id } of wanted) this.selectedOutputs.add(id);
    this.host.render();
  }

  /** Returns the selected outputs in the list's order, or null if the page is locked or none is selected. */
  private chosen(whenNone: string): EditOutput[] | null {
    if (this.host.locked()) return null;
    const chosen = this.list.filter(({ id }) => this.selectedOutputs.has(id));
    if (!chosen.length) this.host.message(whenNone, true);
    return chosen.length ? chosen : null;
  }

  private remove(outputs: readonly EditOutput[]): void {
    // The player lets go of its address before the addresses are revoked. The whole selection is
    // cleared too, even when some outputs stay in the list.
    unload(this.player);
    this.player.hidden = true;
    this.shown = null;
    for (const address of outputs.flatMap(({ url, srtUrl }) => [url, srtUrl])) if (address) URL.revokeObjectURL(address);
    this.list = this.list.filter(output => !outputs.includes(output));
    this.selectedOutputs.clear();
  }

  /**
   * Locks the page during `work` and unlocks it even after a failure. Calls must not be nested,
   * because the inner one would unlock the page while the outer one still works.
   */
  private async whileBusy<T>(work: () => Promise<T>): Promise<T> {
    const { host } = this;
    host.state.configBusy = true;
    host.render();
    try {
      return await work();
    } finally {
      host.state.configBusy = false;
      host.render();
    }
  }

  private async send(items: JianyingVideo[], options: TransferOptions) {
    this.transfer = new AbortController();
    // Either `cancelTransfer` or the caller's own signal ends the transfer. Below, `signal` comes
    // after the spread options so that the combined signal replaces the caller's.
    const signal = AbortSignal.any([this.transfer.signal, ...(options.signal ? [options.signal] : [])]);
    try {
      return await this.whileBusy(() => exportJianying({ ...options, items, load: async item => item, signal }));
    } finally {
      this.transfer = null;
    }
  }

  /**
   * Returns null after a cancellation as well as a failure. The user has been told by then, so the
   * caller just stops.
   */
  private async askForDirectory(): Promise<FileSystemDirectoryHandle | null> {
    try {
      this.host.message('请选择成片保存文件夹。');
      return await this.whileBusy(chooseOutputDirectory);
    } catch (error) {
      if (isCancellation(error)) this.host.message('已取消选择文件夹，尚未开始导出。');
      else this.host.message(messageOf(error), true);
      return null;
    }
  }

  private async runExport(episodes: readonly Episode[], directory: FileSystemDirectoryHandle): Promise<void> {
    const { host } = this;
    const job = createJob('export');
    this.otherPlayers.silence();
    host.state.job = job;
    host.render();
    host.badge('按集导出中');
    let folder: ExportFolder | undefined;
    try {
      folder = await newExportFolder(directory, job);
      // The old results go only once the new folder exists, so a failure to create it leaves them
      // in place.
      this.remove(this.list);
      // Episodes run strictly in order, and an error in one skips the rest.
      for (const index of episodes.keys()) await this.exportEpisode(episodes, index, folder, job);
      host.badge('全部导出完成');
      host.message(`已完成 ${this.list.length} 集，视频和字幕已自动保存到 ${folder.name}，无需再次下载。`);
    } catch (error) {
      // Read before `dispose` in the finally block, while the job still shows whether the user
      // cancelled it.
      const cancelled = wasCancelled(job, error);
      host.badge(cancelled ? '已取消' : '导出失败');
      host.message(
        `${cancelled ? '导出已取消' : messageOf(error)}${this.list.length ? '；已完成集数仍可下载。' : ''}`,
        !cancelled,
      );
      // Runs after every failure, because the browser refuses to remove a folder that has files in
      // it and that refusal is ignored. `folder` is undefined if creating it failed.
      void folder?.removeIfEmpty();
    } finally {
      dispose(job);
      // Clears only its own job, so that a job set by other code in the meantime isn't lost.
      if (host.state.job === job) host.state.job = null;
      host.render();
    }
  }

  private async exportEpisode(episodes: readonly Episode[], index: number, folder: ExportFolder, job: MediaJob): Promise<void> {
    const { host } = this;
    const episode = episodes[index]!;
    const settings = host.settings();
    const { music, flashSound } = this.otherPlayers.sounds();
    const report: OnStatus = (text, progress) => {
      // A progress of 0.456 gives "46% · ", and 0 still gives "0% · "; only undefined leaves the
      // percentage out.
      const percent = progress === undefined ? '' : `${Math.round(progress * 100)}% · `;
      host.message(`第 ${index + 1}/${episodes.length} 集 · ${percent}${text}`);
    };
    const rendered = await renderEpisode(
      episode,
      host.state.clips,
      settings,
      job,
      report,
      music,
      flashSound,
      host.state.dialogue,
    );
    check(job);
    const output = outputOf(episode, index, rendered, settings);
    // Added before saving, so that a failed save leaves the rendered episode in the list to be
    // saved again. `saveOutput` also looks for it there before it swaps the blob.
    this.list = [...this.list, output];
    host.render();
    try {
      await this.saveOutput(output, folder, job);
    } catch (cause) {
      // `saveOutput` has already put the reason into `saveError`. A cancellation passes through
      // unchanged so that `runExport` can recognise it.
      throw isCancellation(cause) ? cause : new Failure(`${output.saveError}；已生成成片保留，可勾选后重新保存。`, { cause });
    } finally {
      this.showOutput(index);
    }
    check(job);
    // Stop here: the next episode would most likely fail in the same way, after the same long wait.
    if (rendered.conversionFailure) throw new Failure(rendered.conversionFailure);
  }

  private async saveOutput(output: EditOutput, folder: ExportFolder, job?: MediaJob): Promise<void> {
    output.saveError = '';
    try {
      const { file, name } = await writeOutputFile(folder.handle, output.filename, output.blob, job);
      // Uses the name the video really got, so that players can pair the two: a video saved as
      // "第1集 (1).mp4" asks for "第1集 (1).srt".
      if (output.srtBlob) await writeOutputFile(folder.handle, `${splitName(name)[0]}.srt`, output.srtBlob, job);
      output.savedPath = `${folder.name}/${name}`;
      // Failing to read the file back doesn't fail the save; the output then just keeps its blob
      // in memory.
      const saved = await file.getFile().catch(() => null);
      // An output that has left the list would get a new address that `remove` never revokes.
      if (saved && this.list.includes(output)) this.replaceBytes(output, saved);
    } catch (cause) {
      // Without a job this is false, so an `AbortError` from the disk is reported as a failed
      // save.
      if (wasCancelled(job, cause)) {
        output.saveError = '保存已取消，可重新选择文件夹保存。';
        throw cause;
      }
      const failure = new Failure(messageOf(cause, '文件夹无写入权限'), { cause });
      output.saveError = `保存失败：${failure.message}`;
      throw failure;
    }
  }

  private replaceBytes(output: EditOutput, saved: File): void {
    const old = output.url;
    output.blob = saved;
    output.url = URL.createObjectURL(saved);
    // The player moves to the new address before the old one is revoked, or it could lose its
    // source while loading.
    if (this.shown === output) this.player.src = output.url;
    URL.revokeObjectURL(old);
  }
}
