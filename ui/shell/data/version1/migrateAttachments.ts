import type { MigrationContext, MigrationFailure, MigrationOutcome } from './migrationStatus.ts'
import { and, eq, sql } from 'drizzle-orm'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatByteSize, formatNumber } from '#ui/core/i18n/languageFormats.ts'
import { logError } from '#ui/core/log/log.ts'
import { announceAttachments } from '#ui/data/attachments/attachmentsChanged.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { getWorkspaceFile, writeWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'
import { schemaAttachments } from '#ui/data/schema/schema.ts'
import { fullAttachmentPath } from '#ui/data/workspaces/workspacePaths.ts'
import { migratedFileId } from './oldAttachments.ts'
import { readZipDirectory } from './zipDirectory.ts'

/** Files directly in the folder; the system's own ones begin with a dot. */
const NAME_IN_FOLDER = /^attachments\/([^/\\\0.][^/\\\0]*)$/

async function isSame(file: Blob, other: Blob): Promise<boolean> {
  if (file.size !== other.size)
    return false
  const [bytes, others] = await Promise.all([file, other].map(async blob => new Uint8Array(await blob.arrayBuffer())))
  return bytes!.every((byte, index) => byte === others![index])
}

/**
 * Called when another file has this name: one of another old database, or one that a crash has cut off.
 * Attachments that expect a file of this size get it under a name of its own.
 */
async function placeBeside(fileId: string, file: Blob, slug: string): Promise<boolean> {
  const ownId = `${file.size}-${fileId}`
  const path = fullAttachmentPath(slug, ownId)
  const there = await getWorkspaceFile(path)
  if (there && !await isSame(file, there))
    return false
  const isMeant = and(eq(schemaAttachments.fileId, fileId), sql`${schemaAttachments.metadata} ->> '$.size' = ${file.size}`)
  const isWanted = await getWorkspaceDb().$count(schemaAttachments, isMeant) > 0
  if (isWanted && !there)
    await writeWorkspaceFile(path, file)
  if (isWanted)
    announceAttachments(await getWorkspaceDb().update(schemaAttachments).set({ fileId: ownId }).where(isMeant).returning())
  return isWanted || there !== undefined
}

/** Brings the files of the old attachments folder under the names by which migrated messages know them. */
export async function migrateAttachmentFiles(archive: Blob, slug: string, { signal, report }: Omit<MigrationContext, 'database'>): Promise<MigrationOutcome> {
  const wanted = new Set((await getWorkspaceDb().select({ fileId: schemaAttachments.fileId }).from(schemaAttachments)).map(({ fileId }) => fileId))
  const entries = (await readZipDirectory(archive)).flatMap((entry) => {
    // Some programs of Windows separate folders in its own way.
    const names = entry.paths.flatMap(path => NAME_IN_FOLDER.exec(path.replaceAll('\\', '/'))?.[1] ?? [])
    const name = names.find(name => wanted.has(migratedFileId(name))) ?? names[0]
    return name ? [{ ...entry, name }] : []
  })
  if (entries.length === 0)
    throw new Error(t('settings.dataMigrate.failures.noAttachments'))
  const failures: MigrationFailure[] = []
  let taken = 0
  let bytes = 0
  for (const { name, size, read } of entries) {
    if (signal.aborted)
      break
    report(taken + failures.length, entries.length, name)
    try {
      const fileId = migratedFileId(name)
      const path = fullAttachmentPath(slug, fileId)
      const [file, there] = [await read(), await getWorkspaceFile(path)]
      if (there && !await isSame(file, there) && (file.size === there.size || !await placeBeside(fileId, file, slug))) {
        failures.push({ name, reason: t('settings.dataMigrate.failures.taken') })
        continue
      }
      if (!there)
        await writeWorkspaceFile(path, file)
      taken++
      bytes += size
    }
    catch (error) {
      logError('Failed to migrate an attachment', error)
      failures.push({ name, reason: t('settings.dataMigrate.failures.file') })
    }
  }
  return {
    detail: t('settings.dataMigrate.taken.attachments', { count: formatNumber(taken), size: formatByteSize(bytes) }, taken),
    failures,
    hasFailed: taken === 0 && failures.length > 0,
  }
}
