// Copies a generated image into its project's folder. The cloud deletes the image after a while; the program then serves the copy
// at the image's own address.
import { sha256 } from '../../rules/bytes.ts';
import { HEADER_NAMES } from '../../rules/cloud-paths.ts';
import { Failure } from '../../rules/failure.ts';
import { objectOf } from '../../rules/records.ts';
import type { LibraryAsset, RozudovuLibrary } from './contracts/projects.ts';
import { forgetOrderedImages } from './ordered-images.ts';

const SAVE_MS = 180_000;
const PROBE_MS = 15_000;
/** The cloud no longer has the picture, or the user has removed its copy: it can't be copied any more. */
export const GONE = 410;

/** The HTTP status of a file, without reading the file. 0 when no answer comes. */
export const probeFile = (address: string, owner?: string): Promise<number> =>
  fetch(address, {
    method: 'HEAD',
    credentials: 'same-origin',
    cache: 'no-store',
    headers: owner === undefined ? {} : { [HEADER_NAMES.owner]: encodeURIComponent(owner) },
    signal: AbortSignal.timeout(PROBE_MS),
  }).then(
    ({ status }) => status,
    () => 0,
  );

export const isSuccess = (status: number): boolean => status >= 200 && status < 300;

interface ImageOrigin {
  owner: string;
  projectId: string;
  /** The job's id, "-" and the image's number. */
  id: string;
}

/** The same image always gets the same id, so that a save repeated after a lost answer writes the same file. */
export const localAssetId = async ({ owner, projectId, id }: ImageOrigin): Promise<string> =>
  `image-${(await sha256(JSON.stringify([owner, projectId, id]))).slice(0, 40)}`;

export interface ImageToCopy extends ImageOrigin {
  assetId?: string;
  /** Where the library reads the image. */
  address: string;
  name?: string;
  prompt?: string;
  kind?: string;
}

/** The library downloads the image itself. The copy appears among the project's assets only after the user chooses to keep it. */
export async function copyImage(library: Pick<RozudovuLibrary, 'request'>, image: ImageToCopy): Promise<LibraryAsset> {
  try {
    const asset = await copy(library, image);
    void forgetOrderedImages([image]);
    return asset;
  } catch (error) {
    if (objectOf(error)['status'] === GONE) void forgetOrderedImages([image]);
    throw error;
  }
}

async function copy(library: Pick<RozudovuLibrary, 'request'>, image: ImageToCopy): Promise<LibraryAsset> {
  const { owner, projectId, id, address, name, prompt = '', kind = 'reference' } = image;
  const assetId = image.assetId ?? (await localAssetId(image));
  const body = {
    id: assetId,
    name: name || '生成图片',
    kind,
    projectId,
    dataUrl: address,
    prompt,
    sourceImageId: id,
    sourceImageOwner: owner,
    inLibrary: false,
    reviewState: 'pending',
  };
  const { asset } = await library.request<{ asset?: LibraryAsset }>('/assets', {
    method: 'POST',
    body: JSON.stringify(body),
    headers: { [HEADER_NAMES.owner]: encodeURIComponent(owner) },
    signal: AbortSignal.timeout(SAVE_MS),
  });
  if (asset?.localSaved !== true || asset.id !== assetId || asset.projectId !== projectId)
    throw new Failure('本地保存尚未确认，请重试');
  return asset;
}
