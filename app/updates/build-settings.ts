/** Settings that are made when a release is built. */

/**
 * The public Ed25519 key, in PEM form, that checks the signature of every page bundle, installer and delta plan. The build puts
 * `DAVEDU_UPDATE_KEY` here; a build without one accepts no update.
 */
export const PUBLIC_KEY: string = process.env.DAVEDU_UPDATE_KEY ?? '';
