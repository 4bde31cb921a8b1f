export class AssetThumbnails {
  get(_key: string, _file: string, _video: boolean): Promise<Uint8Array<ArrayBuffer>> {
    throw new Error('not written yet');
  }
}
