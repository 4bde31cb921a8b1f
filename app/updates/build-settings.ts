/** Settings that are made when a release is built. */

/**
 * The public Ed25519 key, in PEM form, for checking the signatures of page bundles, installers and delta plans. The build puts
 * `DAVEDU_UPDATE_KEY` here; a build without this key accepts no update.
 */
export const PUBLIC_KEY: string = process.env.DAVEDU_UPDATE_KEY ?? '';
