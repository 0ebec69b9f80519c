/*
 * Stores access tokens under keys that share a prefix, so that all of them can be listed or
 * deleted together. When a single read, save or removal fails, the error becomes a
 * HalyxServiceError with a text for the user; readAll and forgetAll pass on the store's errors
 * from listing and deleting.
 */
import type { SecureStore } from '#main/shell/secureStore.ts'
import type { HalyxTokenScope } from '#shared/channels/pairing.ts'
import { HalyxServiceError } from './halyxServiceError.ts'

const KEY_START = 'vornHalyx.accessToken:'
const MAX_ID_LENGTH = 512

/**
 * The id is encoded from its UTF-8 bytes, so the key needs no escaping: "ws 1" becomes d3MgMQ
 * after the prefix. It is not trimmed, so an added space makes another key.
 */
function keyOf({ workspaceId }: HalyxTokenScope): string {
  if (!workspaceId?.trim() || workspaceId.length > MAX_ID_LENGTH)
    throw new HalyxServiceError('HALYX_INVALID_WORKSPACE', 'Studio could not identify the workspace for this Vorn Halyx connection.')
  return KEY_START + Buffer.from(workspaceId).toString('base64url')
}

async function orFail<T>(message: string, operation: Promise<T>): Promise<T> {
  try {
    return await operation
  }
  catch (cause) {
    throw new HalyxServiceError('HALYX_SECURE_STORAGE_FAILED', message, { cause })
  }
}

/** One token for each workspace that is paired, among the device's secrets. */
export function createHalyxTokens(secrets: SecureStore) {
  return {
    // keyOf runs before orFail is entered, so a bad workspace id keeps its own error code instead
    // of counting as a storage failure.
    read: async (scope: HalyxTokenScope) => orFail('Studio could not read the saved Vorn Halyx connection.', secrets.get(keyOf(scope))),
    async save(scope: HalyxTokenScope, token: string) {
      if (!token?.trim())
        throw new HalyxServiceError('HALYX_INVALID_TOKEN', 'Vorn Halyx returned an invalid access token.')
      await orFail('Studio could not securely save the Vorn Halyx connection.', secrets.set(keyOf(scope), token))
    },
    forget: async (scope: HalyxTokenScope) => orFail('Studio could not remove the saved Vorn Halyx connection.', secrets.del(keyOf(scope))),
    /** Leaves out tokens that cannot be read. */
    async readAll(): Promise<string[]> {
      const keys = await secrets.keysBelow(KEY_START)
      const read = await Promise.all(keys.map(key => secrets.get(key).catch(() => undefined)))
      return read.filter(token => token !== undefined)
    },
    forgetAll: () => secrets.delBelow(KEY_START),
  }
}
