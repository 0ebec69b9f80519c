import type { DatabaseBackend } from './databaseBackend.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { normalizeNativeBinaryPayload } from './binaryPayload.ts'

/** True only in the desktop program. */
export const isNativeWorkspaceStorageAvailable = (): boolean => globalThis.desktopApi !== undefined

/** A database file of the desktop process. */
export function openNativeDatabase(dbPath: string): DatabaseBackend {
  const { sendAndReceive } = requireDesktopApi()
  return {
    query: statement => sendAndReceive('workspaceStorage:dbQuery', { dbPath, ...statement }),
    batch: statements => sendAndReceive('workspaceStorage:dbBatch', { dbPath, statements }),
    info: () => sendAndReceive('workspaceStorage:dbInfo', { dbPath }),
    async exportFile() {
      const { name, data } = await sendAndReceive('workspaceStorage:dbExport', { dbPath })
      return new File([normalizeNativeBinaryPayload(data)], name)
    },
    async importFile(data) {
      await sendAndReceive('workspaceStorage:dbImport', { dbPath, data })
    },
    async deleteFile() {
      await sendAndReceive('workspaceStorage:dbDelete', { dbPath })
    },
    // The desktop process keeps one connection a file until it closes it itself.
    close: async () => {},
  }
}
