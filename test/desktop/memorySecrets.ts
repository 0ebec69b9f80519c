/*
 * Keeps secrets in a Map that a test can pass in, seed beforehand and inspect afterwards.
 */
import type { SecureStore } from '#main/shell/secureStore.ts'

/** Secrets of one test, readable by it. */
export function memorySecrets(values = new Map<string, string>()): SecureStore {
  return {
    get: async key => values.get(key),
    set: async (key, value) => void values.set(key, value),
    del: async key => void values.delete(key),
    keysBelow: async start => [...values.keys()].filter(key => key.startsWith(start)),
    // Deleting the visited key is fine here, since a Map iterator still reaches the remaining
    // ones.
    delBelow: async start => values.keys().filter(key => key.startsWith(start)).forEach(key => values.delete(key)),
  }
}
