/*
 * Turns the attachment lists of old messages into attachment rows that lie in one fixed folder.
 * The function that createOldAttachments returns keeps a map of the rows it has made, so it must
 * be shared by all messages whose files are to become one. The file id is derived from the name
 * alone and is thus the same in every run, while the row id is new.
 */
import type { AttachmentMetadata, AttachmentRow, AttachmentType } from '#ui/data/schema/schema.ts'
import { generateId } from '#ui/core/generateId.ts'
import { Result } from '#ui/core/result.ts'
import { createAttachmentsStudioFolderIfNotExistsById } from '#ui/data/attachments/attachmentFolders.ts'
import { numberOf, recordOf, recordsOf, textOf } from './oldValues.ts'

/**
 * Stored in each row as its folder and used to create that folder, so both must keep the same
 * value.
 */
const FOLDER_ID = '__VORN__ATTACHMENTS_STUDIO__MIGRATED__FOLDER__'

/** Messages name their files by nothing else, and systems write umlauts in two ways. Videos are named by their title or address. */
export const migratedFileId = (name: string): string => `${name.normalize('NFC').replace(/[/\\\0]/g, '_')}.migrated`

function metadataOf(type: AttachmentType, old: Record<string, unknown>): AttachmentMetadata {
  if (type !== 'youTubeLink')
    return { size: numberOf(old.size), type: textOf(old.type) }
  return {
    title: textOf(old.title),
    author: old.author,
    channel: recordOf(old.channel),
    thumbnailUrl: textOf(old.thumbnail_url) || undefined,
    durationInSeconds: numberOf(old.duration_in_seconds),
  }
}

/** Makes the attachments of old messages. A file that several of them name is one attachment. */
export function createOldAttachments() {
  const known = new Map<string, AttachmentRow>()

  function attachmentOf(type: AttachmentType, old: Record<string, unknown>): AttachmentRow[] {
    const name = textOf(old.name)
    // Without a name there is nothing to derive a file id from, so the entry is dropped.
    if (!name.trim())
      return []
    // The type is part of the key: an image and a document both named a.png are two rows with the
    // same file id. Names that differ only in replaced characters, such as a/b.png and a_b.png,
    // become one.
    const key = `${type}/${migratedFileId(name)}`
    // The first mention decides the metadata; later ones get the same row with the same id.
    const row = known.get(key) ?? {
      id: generateId(),
      type,
      name,
      fileId: migratedFileId(name),
      metadata: metadataOf(type, old),
      folderId: FOLDER_ID,
      extras: null,
      shortDescription: null,
      longDescription: null,
      tags: null,
      processingStatus: 'notProcessed',
      processedAt: null,
      createdAt: new Date().toISOString(),
      updatedAt: null,
    }
    known.set(key, row)
    return [row]
  }

  return (value: unknown): AttachmentRow[] => {
    const { images, documents, youtube_links: videos } = recordOf(value)
    const all = Object.entries({ image: images, document: documents, youTubeLink: videos }) as [AttachmentType, unknown][]
    return all.flatMap(([type, list]) => recordsOf(list).flatMap(old => attachmentOf(type, old)))
  }
}

export async function ensureMigratedAttachmentsFolder(): Promise<void> {
  // A failure is thrown, which ends the conversations step before any session is read.
  await Result.orThrow(createAttachmentsStudioFolderIfNotExistsById(FOLDER_ID, { name: 'Migrated Attachments', folderParentId: null, isExpanded: false }))
}
