/**
 * The makers' public key (Ed25519, base64), by which their releases are known. `scripts/release.mjs` makes the pair.
 * Without it nothing is installed. Who serves releases of their own names their key in ZIDEZAREZI_RELEASE_KEY.
 */
const RELEASE_KEY = ''

export const releaseKey = process.env.ZIDEZAREZI_RELEASE_KEY || RELEASE_KEY
