/** One limit for the UI's requests to outside servers, in milliseconds. */
export const DEFAULT_TIMEOUT_MS = 30_000
