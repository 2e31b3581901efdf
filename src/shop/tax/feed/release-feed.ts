/** Where official tax packs are published, and the key that verifies them. A build with a feed fills these in. */

/** The REST address of the repository's releases listing. While it is empty there is no catalogue. */
export const RELEASES_API_URL: string = '';

/** The only host that downloads may name. */
export const RELEASE_HOST: string = '';

/** "/<owner>/<repository>/releases/download/" */
export const RELEASE_DOWNLOAD_PATH_PREFIX: string = '';

/** An Ed25519 public key in PEM. While it is empty no signature verifies. */
export const TRUSTED_TAX_PACK_SIGNING_PUBLIC_KEY: string = '';

/** By pack id, the SHA-256 of the compact JSON of an official version that was installed before packs were signed. */
export const LEGACY_TRUSTED_PACK_DIGESTS: Readonly<Record<string, string>> = {};
