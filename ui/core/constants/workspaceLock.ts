/** How a key is made from a workspace's passphrase. A lock record keeps the iterations it was made with. */
export const DEFAULT_PBKDF2_ITERATIONS = 600_000
export const SALT_BYTES = 16
/** Lies encrypted in the lock record: a passphrase that decrypts it is the right one. */
export const VERIFIER_PLAINTEXT = 'vorn-workspace-lock'

/** Fields of a model provider's credentials that are encrypted. Custom headers often carry a token. */
export const ENCRYPTABLE_PROVIDER_CREDENTIAL_FIELDS = ['apiKey', 'token', 'accessKeyId', 'secretAccessKey', 'sessionToken', 'customHeaders'] as const
