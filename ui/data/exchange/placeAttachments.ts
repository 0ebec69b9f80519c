import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import type { AttachmentRow } from '../schema/schema.ts'
import { inArray } from 'drizzle-orm'
import { generateId } from '#ui/core/generateId.ts'
import { copyWorkspaceFile, deleteWorkspaceFile, getWorkspaceFile, workspaceFileExists } from '../files/workspaceFiles.ts'
import { schemaAttachments } from '../schema/schema.ts'
import { fullAttachmentPath } from '../workspaces/workspacePaths.ts'
import { isPlainFileName } from './fileNames.ts'

/** Where the files of the attachments come from. */
export interface AttachmentSource {
  /** Nothing when the file is lost there. */
  read: (fileId: string) => Promise<Uint8Array | undefined>
  /** Puts the file into the workspace, under a name that is free there. */
  write: (fileId: string, name: string) => Promise<void>
}

/** Copies files from one of the user's workspaces to another. A file that is lost does not keep its message or preset from being copied. */
export function attachmentsBetween(fromSlug: string, toSlug: string, signal?: AbortSignal): AttachmentSource {
  const pathOf = (fileId: string) => fullAttachmentPath(fromSlug, fileId)
  return {
    read: async (fileId) => {
      const file = await getWorkspaceFile(pathOf(fileId))
      return file && new Uint8Array(await file.arrayBuffer())
    },
    write: async (fileId, name) => {
      signal?.throwIfAborted()
      if (await workspaceFileExists(pathOf(fileId)))
        await copyWorkspaceFile(pathOf(fileId), fullAttachmentPath(toSlug, name))
    },
  }
}

const isSame = (a: Uint8Array, b: Uint8Array | undefined) => a.length === b?.length && a.every((byte, index) => byte === b[index])

/**
 * Brings attachments of elsewhere into a workspace and hands on their rows as they are to be stored there.
 * No file of the workspace is changed: where another one has the name, the newcomer gets a name of its own.
 * When the work that needs them fails, the new files go again.
 */
export async function withPlacedAttachments<T>(
  db: WorkspaceDatabase,
  slug: string,
  attachments: readonly AttachmentRow[],
  { read, write }: AttachmentSource,
  work: (rows: AttachmentRow[]) => Promise<T>,
): Promise<T> {
  const stored = await db.select().from(schemaAttachments).where(inArray(schemaAttachments.id, attachments.map(({ id }) => id)))
  const written: string[] = []

  async function chooseName(fileId: string): Promise<string> {
    const there = await getWorkspaceFile(fullAttachmentPath(slug, fileId))
    const isFree = !there || isSame(new Uint8Array(await there.arrayBuffer()), await read(fileId))
    return isFree ? fileId : generateId() + (/\.[^.]{1,20}$/.exec(fileId)?.[0] ?? '')
  }

  try {
    const rows: AttachmentRow[] = []
    for (const attachment of attachments) {
      if (!isPlainFileName(attachment.fileId))
        throw new Error('Invalid name of an attachment file')
      // An attachment that came before keeps its place, and what has happened to it since.
      const fileId = stored.find(({ id }) => id === attachment.id)?.fileId ?? await chooseName(attachment.fileId)
      const path = fullAttachmentPath(slug, fileId)
      if (!await workspaceFileExists(path)) {
        written.push(path)
        await write(attachment.fileId, fileId)
      }
      rows.push({ ...attachment, fileId })
    }
    return await work(rows)
  }
  catch (error) {
    await Promise.all(written.map(path => deleteWorkspaceFile(path).catch(() => {})))
    throw error
  }
}
