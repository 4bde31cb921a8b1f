// Moves content between the pages of one project: a text to the script workbench, a file into the library, an asset out of it.
// An operation gets its account and project, and checks them again after reading, so that nothing is saved into another project
// that was opened in between.
import './project-exchange.css';
import { isAssetKind } from '../../../rules/asset-kinds.ts';
import { sha256 } from '../../../rules/bytes.ts';
import { Failure } from '../../../rules/failure.ts';
import { usable } from '../../../rules/library-items.ts';
import { extensionOf } from '../../../rules/media-types.ts';
import { objectOf, stringOf } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import type { LibraryAsset, RozudovuLibrary } from '../contracts/projects.ts';
import { Button } from '../design/button.tsx';
import { openDialog } from '../design/dialog.tsx';
import { Icon } from '../design/icon.tsx';
import { openPage } from '../page/frame-client.ts';
import { withUserMessage } from '../request.ts';
import { stored } from '../stored.ts';

const CHANGED = '项目或登录已变化，请重新打开';
const READ_LIMIT_MS = 60_000;
const GONE = 410;
/**
 * Tested against whole names and against bare extensions such as .png. Only the end counts, so a
 * name like 灯.v2 has no media ending.
 */
const MEDIA_ENDING = /\.(?:png|jpe?g|webp|gif|avif|bmp|wav|mp3|m4a|ogg|aac|flac|mp4|webm|mov)$/i;
const MEDIA_LABELS = { image: '图片', audio: '音频', video: '视频' } as const;

type MediaType = keyof typeof MEDIA_LABELS;
/**
 * Gives undefined for a missing type and for types such as application/pdf, which callers treat as
 * unusable.
 */
const mediaTypeOf = (mimeType = ''): MediaType | undefined =>
  (['image', 'audio', 'video'] as const).find(type => mimeType.startsWith(`${type}/`));

/** The page's library client. */
export function library(): RozudovuLibrary {
  if (!window.rozudovuLibrary) throw new Failure(CHANGED);
  return window.rozudovuLibrary;
}

/**
 * Throws unless the page still shows exactly this account and project, and the project is no
 * canvas. It runs synchronously, so callers repeat it after each wait that precedes a save or a
 * result: the user may have switched in the meantime.
 */
export function checkProject(owner: string, projectId: string): void {
  const projects = window.DaveduProjects;
  if (!owner || !projectId || !projects || projects.owner() !== owner || projects.id() !== projectId) throw new Failure(CHANGED);
  if (projects.requireCurrent().projectKind === 'canvas') throw new Failure('画布项目与创作项目独立保存');
}

/**
 * A name that already has a media ending is kept unchanged. Otherwise the ending comes from the
 * MIME type, so 灯 with image/png becomes 灯.png, and a type without a known ending is refused.
 */
function mediaFileName(name: string, type: string): string {
  if (MEDIA_ENDING.test(name)) return name;
  const extension = extensionOf(type);
  if (!MEDIA_ENDING.test(extension) || extension === '.bmp') throw new Failure('暂不支持此素材格式');
  return (name || '项目素材') + extension;
}

/** A text that is sent to the script workbench. */
interface ScriptTransfer {
  owner: string;
  projectId: string;
  text: string;
  name: string;
  id: string;
  studioAssets?: unknown;
}

/** Offers a text to the project's script workbench and goes there. */
export function sendScript(script: Omit<ScriptTransfer, 'id' | 'name'> & { name?: string; sourceId?: string }): void {
  const { owner, projectId, text, name = '提取的剧本', sourceId, studioAssets } = script;
  checkProject(owner, projectId);
  if (!text.trim()) throw new Failure('没有可提取的文字');
  // With a sourceId, sending the same source again overwrites its stored entry. Without one, each
  // call leaves a new entry.
  const id = sourceId || crypto.randomUUID();
  const transfer: ScriptTransfer = { owner, projectId, text, name, id, studioAssets };
  // The text travels through local storage and the address carries only its id. The page must not
  // open if storing failed, because there would be nothing under that id.
  if (!stored(storedKeys.projectExtract(owner, projectId, id)).set(JSON.stringify(transfer)))
    throw new Failure('本机草稿空间不足，文字尚未发送');
  openPage(`/novel-script.html?project=${encodeURIComponent(projectId)}&extract=${encodeURIComponent(id)}`);
}

interface ProjectMedia {
  owner: string;
  projectId: string;
  blob: Blob;
  name: string;
  /** The id of the source. Saving the same source again gives the same asset. */
  id?: string;
  prompt?: string;
  kind?: string;
  signal?: AbortSignal;
}

/**
 * Reads the blob into a data address, then saves it under an id derived from its source. Project
 * checks surround the slow steps, and a refusal because of an earlier deletion leads to one more
 * attempt under a fresh id.
 */
export async function saveProjectMedia(media: ProjectMedia): Promise<LibraryAsset & { duplicate?: boolean }> {
  const { owner, projectId, blob, name, id, prompt = '', kind, signal } = media;
  checkProject(owner, projectId);
  const type = mediaTypeOf(blob.type);
  if (!blob.size || !type) throw new Failure('请选择有效的图片、音频或视频');
  // The caller's kind counts only for pictures, and an unknown one becomes 'reference'. Audio and
  // video use their media type as the kind.
  const imageKind = isAssetKind(kind) ? kind : 'reference';
  const now = Date.now();
  // The hash covers the project as well as the source, so one source saved in two projects gives
  // two assets. Without a source id, every save makes a new asset.
  const asset = {
    id: id ? `extract-${await sha256(`${projectId}:${id}`)}` : crypto.randomUUID(),
    projectId,
    name,
    originalName: mediaFileName(name, blob.type),
    mimeType: blob.type,
    kind: type === 'image' ? imageKind : type,
    prompt,
    dataUrl: await library().fileData(blob),
    createdAt: now,
    updatedAt: now,
  };
  // Hashing and reading the file took time, so the project is checked again right before the save.
  checkProject(owner, projectId);
  try {
    // Hands over a copy, so the retry below starts from unchanged fields.
    return await library().save({ ...asset }, { signal });
  } catch (error) {
    if (objectOf(error).status !== GONE) throw error;
    // The user has deleted what was saved from this source before. The library never takes the id of a deleted asset again.
    await library().discardPending(asset.id);
    checkProject(owner, projectId);
    // The derived id stays refused, so a random one is needed here. A later save of this source
    // takes the same path and makes another asset.
    return library().save({ ...asset, id: crypto.randomUUID() }, { signal });
  }
}

interface PickOptions {
  includeVideo?: boolean;
  mediaType?: MediaType;
}

function pickNote({ includeVideo, mediaType }: PickOptions): string {
  if (mediaType === 'image') return '选择一份图片，原素材保留在项目库。';
  return includeVideo ? '选择图片、音频或视频加入画布，原素材保留在项目库。' : '选择一份图片或音频，原素材保留在项目库。';
}

function Choice({ asset, onChoose }: { asset: LibraryAsset; onChoose(): void }) {
  const type = mediaTypeOf(asset.mimeType) ?? 'image';
  const label = `${MEDIA_LABELS[type]} · ${asset.name || '未命名素材'}`;
  return (
    <button type="button" title={label} onClick={onChoose}>
      <span class="picture">
        {type === 'image' && (
          <img src={stringOf(asset['thumbnailUrl']) || asset.dataUrl} alt="" loading="lazy" decoding="async" />
        )}
        {type !== 'image' && <Icon name={type === 'audio' ? 'audio-lines' : 'clapperboard'} />}
      </span>
      <span class="one-line">{label}</span>
    </button>
  );
}

/** Lets the user choose one of the project's assets. Returns null if they close the dialog. */
export async function pickProjectMedia(
  owner: string,
  projectId: string,
  options: PickOptions = {},
): Promise<LibraryAsset | null> {
  checkProject(owner, projectId);
  const assets = (await library().list({ projectId })).filter(asset => {
    const type = mediaTypeOf(asset.mimeType);
    // Videos need includeVideo even if mediaType is 'video'; with mediaType alone the list would
    // be empty.
    const wanted = type !== undefined && (type !== 'video' || options.includeVideo);
    return wanted && asset.kind !== 'prompt' && usable(asset, { projectId, type: options.mediaType });
  });
  checkProject(owner, projectId);
  return new Promise(resolve => {
    // Resolves before closing, because closing may run onClose, which resolves with null. A
    // promise keeps its first result, so the chosen asset wins. `dialog` is already set by then,
    // since this runs only on a click.
    const choose = (asset: LibraryAsset | null) => {
      resolve(asset);
      dialog.close();
    };
    const dialog = openDialog({
      label: '提取项目素材',
      class: 'project-media-picker',
      unsaved: false,
      onClose: () => resolve(null),
      body: (
        <>
          <h2>提取项目素材</h2>
          <p class="hint">{pickNote(options)}</p>
          <div class="project-media-choices">
            {assets.map(asset => (
              <Choice key={asset.id} asset={asset} onChoose={() => choose(asset)} />
            ))}
            {!assets.length && <p class="muted">项目中还没有可选素材，请先在素材库上传，或从创作结果中存入。</p>}
          </div>
          <div class="actions">
            <Button onClick={() => choose(null)}>取消</Button>
          </div>
        </>
      ),
    });
  });
}

/**
 * Turns a library asset back into a file. The address may be a data address or one of the page's
 * own origin, and the result is checked by the type of what was really read.
 */
export async function projectMediaFile(
  owner: string,
  projectId: string,
  asset: Pick<LibraryAsset, 'projectId' | 'name' | 'dataUrl'> & { originalName?: unknown },
): Promise<File> {
  checkProject(owner, projectId);
  if (asset.projectId !== projectId) throw new Failure('素材不属于当前项目');
  const address = asset.dataUrl ?? '';
  // An empty address would resolve to the page itself and pass as its own origin, so it is
  // excluded first. //elsewhere.test/a.png resolves to another host and fails. Data addresses have
  // no matching origin and get their own test.
  const ownOrigin = address !== '' && URL.parse(address, location.href)?.origin === location.origin;
  if (!ownOrigin && !/^data:(?:image|audio|video)\//i.test(address)) throw new Failure('素材地址无效，请重新存入项目素材库');
  const unreadable = '素材读取失败，请检查原文件后重试';
  let blob: Blob;
  try {
    // Header values can't hold characters such as Chinese ones, so the account name is encoded.
    const headers = { 'X-Workspace-Owner': encodeURIComponent(owner) };
    const reply = await fetch(address, { credentials: 'same-origin', headers, signal: AbortSignal.timeout(READ_LIMIT_MS) });
    if (!reply.ok) throw new Failure(unreadable, { status: reply.status });
    blob = await reply.blob();
  } catch (error) {
    // A read that exceeds the time limit rejects with a DOMException, whose own text would mean
    // little to the user.
    throw error instanceof DOMException ? new Failure(unreadable, { cause: error }) : withUserMessage(error);
  }
  checkProject(owner, projectId);
  // Also stops a successful reply that is no media, such as an HTML page.
  if (!blob.size || !mediaTypeOf(blob.type)) throw new Failure('素材文件格式不正确');
  const name = typeof asset.originalName === 'string' && asset.originalName ? asset.originalName : asset.name;
  return new File([blob], mediaFileName(name, blob.type), { type: blob.type });
}
