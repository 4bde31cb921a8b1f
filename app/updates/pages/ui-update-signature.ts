/** Checks who has published a page bundle. */
import { Failure } from '../../rules/failure.ts';
import { type PageBundleManifest, SIGNING_CONTEXTS } from '../../rules/releases.ts';
import { PUBLIC_KEY } from '../build-settings.ts';
import { verifySigned } from '../signature.ts';

export { PUBLIC_KEY } from '../build-settings.ts';

export type SignedManifest = PageBundleManifest & Required<Pick<PageBundleManifest, 'signature'>>;

/** The identifier is the hash of the files, so the signature covers them, too. */
export const signingBytes = ({ id, runtime }: Pick<PageBundleManifest, 'id' | 'runtime'>, issuedAt: number): Buffer =>
  Buffer.from(JSON.stringify({ context: SIGNING_CONTEXTS.pages, id, runtime, issuedAt }));

/** Pass a validated manifest only. Otherwise its identifier could be that of other files. */
export function verifyUiSignature(manifest: PageBundleManifest, publicKey: string = PUBLIC_KEY): SignedManifest {
  const genuine = verifySigned(manifest.signature, publicKey, issuedAt => signingBytes(manifest, issuedAt));
  if (!genuine) throw new Failure('页面更新发布签名无效，请使用官方完整安装包');
  return manifest as SignedManifest;
}
