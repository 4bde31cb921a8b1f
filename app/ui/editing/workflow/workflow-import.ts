// Turns the finished shots of a workflow's video run into the page's clips. If the page is reopened, a stored draft restores the
// user's cut. The clips on the page are replaced only after every video has been read.
import { deadline } from '../../../rules/deadline.ts';
import {
  type EditingManifest,
  editingSignature,
  type ManifestClip,
  validateEditingManifest,
} from '../../../rules/workflow/editing-manifest.ts';
import { Failure } from '../../../rules/failure.ts';
import { fileName } from '../../../rules/file-names.ts';
import { productionScope, storedKeys } from '../../../rules/stored-keys.ts';
import type { LibraryAsset } from '../../kit/contracts/projects.ts';
import { readClip } from '../../kit/media/clips/clip.ts';
import { check, type MediaJob } from '../../kit/media/clips/job.ts';
import { stored } from '../../kit/stored.ts';
import type { AiSettings, SignedIn } from '../analysis/ai-settings.ts';
import { type EditClip, LARGEST_CLIP_BYTES, newClip } from '../analysis/clip.ts';
import { NO_DIALOGUE } from '../analysis/clip-list.ts';
import type { Plans } from '../cutting/plans.ts';
import { api } from '../page/api.ts';
import type { Editor } from '../page/editor.ts';
import { workflowAddress } from '../page/embedding.ts';
import { buildPlan } from '../plan/build.ts';
import { type EditingSettings, normalizeSettings } from '../plan/settings.ts';
import type { EditPlan } from '../plan/types.ts';

/**
 * Only the ids of the clips are stored, in the order of the cut. The videos are downloaded again,
 * and `signature` ties the draft to the manifest they came from.
 */
interface WorkflowEditDraft {
  signature: string;
  clipIds: string[];
  settings: EditingSettings;
  plan: EditPlan | null;
}

/**
 * What an import installs on the page. A null `plan` means that one has to be built from the clips
 * and settings.
 */
interface Cut {
  clips: EditClip[];
  settings: EditingSettings;
  plan: EditPlan | null;
}

const READ_MS = 30_000;
/**
 * Covers the request and the reading of the body together.
 */
const DOWNLOAD_MS = 180_000;
/**
 * Matches titles such as 第12集 or 第三集.
 */
const NAMES_EPISODE = /第[0-9一二三四五六七八九十百]+集/;

/**
 * Both waits share one limit, so a slow body can't outlast it. `index` is only used to name the
 * shot in error messages.
 */
async function download(address: string, { owner }: EditingManifest, index: number, job: MediaJob): Promise<Blob> {
  const limit = deadline(job.controller.signal, { totalMs: DOWNLOAD_MS, total: () => new Failure('请求超时') });
  const invalid = () => new Failure(`第 ${index} 镜不是有效视频或超过 8GB`);
  try {
    // A header value can't hold characters such as Chinese ones, so `fetch` would throw without
    // the encoding.
    const headers = { 'X-Workspace-Owner': encodeURIComponent(owner) };
    const reply = await limit.wait(() => fetch(address, { headers, cache: 'no-store', signal: limit.signal }));
    if (!reply.ok) throw new Failure(`第 ${index} 镜读取失败（${reply.status}）`);
    // Refuses an oversized video before its body is read. A missing header counts as 0 and passes,
    // so the size is checked again on the blob.
    if (Number(reply.headers.get('Content-Length')) > LARGEST_CLIP_BYTES) throw invalid();
    const video = await limit.wait(() => reply.blob());
    if (!video.size || video.size > LARGEST_CLIP_BYTES || !video.type.startsWith('video/')) throw invalid();
    return video;
  } finally {
    limit.close();
  }
}

const read = <Reply>(path: string, { owner }: EditingManifest, job: MediaJob) =>
  api<Reply>(path, { owner, timeoutMs: READ_MS, signal: job.controller.signal });

/**
 * Checks the library's record of the asset before downloading its content, and names the shot in
 * the error if the record no longer fits the manifest.
 */
async function fetchClip(
  { index, assetId, version, shot }: ManifestClip,
  manifest: EditingManifest,
  job: MediaJob,
): Promise<EditClip> {
  const path = `/api/library/assets/${encodeURIComponent(assetId)}`;
  const { asset } = await read<{ asset?: LibraryAsset }>(path, manifest, job);
  if (asset?.projectId !== manifest.projectId || asset.kind !== 'video' || asset.version !== version)
    throw new Failure(`第 ${index} 镜归属或版本已变化，请重新归档后转入`);
  const address = `${path}/content?version=${version}`;
  // The address is built here and only compared with the record, so a reply can't send the
  // download elsewhere.
  if (asset.dataUrl !== address) throw new Failure('归档视频地址无效');
  const video = await download(address, manifest, index, job);
  const title = fileName(shot?.title || asset.name || '', 'timelineShot');
  // Shot 7 becomes `007 <title>.mp4`; the zeros keep files in shot order when sorted by name.
  // Every type but WebM gets the ending mp4.
  const name = `${String(index).padStart(3, '0')} ${title}.${video.type === 'video/webm' ? 'webm' : 'mp4'}`;
  const file = new File([video], name, { type: video.type });
  // The id depends only on the asset and its version, so a later import yields the same one and
  // `draftedCut` can find the clip. `workflowAsset` marks the clip as one that can be fetched
  // again, which `saveWorkflowDraft` requires.
  return { ...newClip(`workflow-${assetId}-v${version}`, file, await readClip(file, job)), workflowAsset: assetId };
}

export function createWorkflowImport({ shell, form, router, preview, sounds }: Editor, plans: Plans, ai: AiSettings) {
  const { state, message } = shell;
  const { projectId, episodeId } = workflowAddress();
  // Worked out at every call because the account name can change while the page is open.
  const draftStore = () => stored(storedKeys.workflowEditDraft(ai.username() || 'local', productionScope(projectId, episodeId)));

  // Does nothing while a job or loading is under way, so a half-finished import can't overwrite
  // the draft. An empty clip list passes the check, so a cut from which every clip was removed is
  // saved too.
  function saveWorkflowDraft(): void {
    const { workflowSignature: signature, clips, plan } = state;
    // Local files can't be fetched again from the library.
    if (!signature || !projectId || state.job || state.loading || state.ended || !clips.every(clip => clip.workflowAsset)) return;
    const draft: WorkflowEditDraft = { signature, clipIds: clips.map(clip => clip.id), settings: form.settings(), plan };
    if (!draftStore().set(JSON.stringify(draft))) message('剪辑草稿未能保存到本机，请保持页面开启并导出成片。', true);
  }

  // Returns null if the draft is absent, unreadable, made from another manifest or names a clip
  // that wasn't staged. The import then falls back to `firstCut`.
  function draftedCut(signature: string, staged: EditClip[]): Cut | null {
    try {
      const draft: WorkflowEditDraft = JSON.parse(draftStore().get());
      // Follows the order of the draft: ids [b, a] with staged clips [a, b, c] give [b, a], and c
      // stays out. An id without a clip adds nothing, which the comparison of lengths below
      // detects.
      const clips = draft.clipIds.flatMap(id => staged.filter(clip => clip.id === id));
      if (draft.signature !== signature || clips.length !== draft.clipIds.length) return null;
      return {
        clips,
        settings: normalizeSettings(draft.settings),
        plan: Array.isArray(draft.plan?.segments) ? draft.plan : null,
      };
    } catch {
      return null;
    }
  }

  function firstCut(manifest: EditingManifest, clips: EditClip[]): Cut {
    // One shot without an episode in its title is enough for 'none'.
    const episodeMode = manifest.clips.every(({ shot }) => NAMES_EPISODE.test(shot?.title ?? '')) ? 'filename' : 'none';
    const plain = { mode: 'story', detect: false, subtitles: false, flash: false, episodeMode };
    // `plain` comes last so that it overrides the form; the other settings of the form are kept.
    return { clips, settings: normalizeSettings({ ...form.settings(), ...plain }), plan: null };
  }

  // Downloads one video at a time and leaves the page's state alone. The account is checked before
  // and after, because it may change during the long downloads.
  async function fetchClips(manifest: EditingManifest, job: MediaJob): Promise<EditClip[]> {
    const isOwner = async () => (await read<SignedIn>('/auth/me', manifest, job)).user?.username === manifest.owner;
    if (!(await isOwner())) throw new Failure('登录账号已变化，已停止转入');
    const staged: EditClip[] = [];
    for (const clip of manifest.clips) {
      check(job);
      // The shot number and the progress differ when shots are missing: with shots 1 and 3, the
      // second message names shot 3 and shows 2 / 2.
      message(`正在转入第 ${clip.index} 镜（${staged.length + 1} / ${manifest.clips.length}）`);
      staged.push(await fetchClip(clip, manifest, job));
    }
    if (!(await isOwner()) || state.ended) throw new Failure('账号已变化，已停止转入');
    return staged;
  }

  // Throws if the manifest doesn't fit the account, project or episode, or if clips are present
  // and `replace` isn't set. A manifest that is already on the page is ignored, even while the
  // editor is locked.
  async function importWorkflow(given: unknown, { replace = false } = {}): Promise<void> {
    const manifest = validateEditingManifest(given, ai.username(), projectId, episodeId);
    if (state.ended) throw new Failure('账号或项目已关闭');
    const signature = editingSignature(manifest);
    if (signature === state.workflowSignature) return;
    if (shell.locked()) throw new Failure('剪辑区正在处理任务，请完成后重试');
    if (state.clips.length && !replace) throw new Failure('已有剪辑素材，请先确认是否重新转入');

    await shell.withJob('import', async job => {
      const staged = await fetchClips(manifest, job);
      // With `replace`, the stored draft is passed over and the cut starts afresh.
      const { clips, settings, plan } = (!replace && draftedCut(signature, staged)) || firstCut(manifest, staged);
      // Nothing is awaited from here to the end of the job, so no other task can run between the
      // steps. The old plan is dropped before the clips it was made for are replaced.
      preview.clearSource();
      sounds.setMusic(null);
      form.setSettings(settings);
      plans.dropPlan();
      Object.assign(state, { clips, workflowSignature: signature, dialogue: null, dialogueStatus: NO_DIALOGUE });
      // A restored draft may have no clips; there is nothing to plan then.
      plans.install(plan ?? (clips.length ? buildPlan(clips, settings) : null));
    });
    if (state.clips[0]) preview.selectSource(state.clips[0]);
    router.go('music');
    shell.badge('工作流初剪已就绪');
    // Missing shots 2 and 5 are listed as 缺少第 2、5 镜。
    const missing = manifest.missing.length ? `缺少第 ${manifest.missing.join('、')} 镜。` : '';
    message(`已按原镜头顺序整理 ${state.clips.length} 个视频，保留完整画面与原声。请预览后调整切点、分集或配乐。${missing}`);
  }

  return { importWorkflow, saveWorkflowDraft };
}
