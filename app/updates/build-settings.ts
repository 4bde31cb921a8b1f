/** Settings that are made when a release is built. */

/**
 * The Ed25519 key, in PEM form, that every page bundle, installer and delta plan must be signed for. The build puts
 * `DAVEDU_UPDATE_KEY` here; a build without one accepts no update.
 */
export const PUBLIC_KEY: string = process.env.DAVEDU_UPDATE_KEY ?? '';
