/*
 * Builds the tools through which a model browses a fixed set of attachments and reads single ones.
 * The folder and list tools answer from rows already in memory, while reading goes to the
 * workspace file and turns it into a picture, a video note or cut text. Both ways share one
 * summary function, so an attachment looks the same wherever it appears, except that listings
 * leave out the long description. Ids from a listing lead to the next call, and an unknown id or a
 * failed read comes back as an object with an error.
 */
import type { Tool } from 'ai'
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import type { FolderMetadataRow } from './folderMetadataRows.ts'
import { tool } from 'ai'
import { z } from 'zod'
import { toToolResultOutput } from '#ui/chat/request/assistantParts.ts'
import { readWorkspaceFile, workspaceFileExists } from '#ui/data/files/workspaceFiles.ts'
import { isPictureType } from '../reading/fileKind.ts'
import { readAttachmentText } from '../reading/readAttachmentText.ts'
import { toModelPicture } from './modelPictures.ts'

const DEFAULT_MAX_CHARS = 20_000

/**
 * Gives null for whatever is not a string or is blank, so callers need only one check: " Image/PNG
 * " becomes "image/png", and "  " becomes null.
 */
const mediaTypeOf = (type: unknown) => (typeof type === 'string' && type.trim().toLowerCase()) || null

/**
 * A picture is recognised by its media type first. The row's own type decides only when the media
 * type is not "image/…": a row of type "image" without a media type still counts as a picture, but
 * one with an "image/…" type that isPictureType refuses does not, and is read as text.
 */
function summarizeAttachmentForTool(row: AttachmentRow, { includeLongDescription = true } = {}) {
  const mimeType = mediaTypeOf(row.metadata?.type)
  return {
    id: row.id,
    title: row.name,
    name: row.name,
    type: row.type,
    mimeType,
    isVideo: mimeType?.startsWith('video/') ?? false,
    // Vector drawings are read as texts.
    isImage: isPictureType(mimeType ?? undefined) || (row.type === 'image' && !mimeType?.startsWith('image/')),
    fileId: row.fileId,
    shortDescription: row.shortDescription,
    longDescription: includeLongDescription ? row.longDescription : null,
    hasLongDescription: Boolean(row.longDescription?.trim()),
    tags: row.tags ?? [],
    processingStatus: row.processingStatus,
    createdAt: row.createdAt,
    updatedAt: row.updatedAt,
  }
}

interface AttachmentToolsOptions {
  /** All that the model may see. */
  attachments: AttachmentRow[]
  attachmentsPath: string
  folderMetadataRows: FolderMetadataRow[]
  /** Pictures and videos that the model has looked at. */
  onMediaRead?: (attachmentId: string) => void
}

interface ReadInput { attachmentId: string, includeDataUrl?: boolean, maxChars?: number }

/** What a model finds and reads attachments with. A failure is an answer too, so that it can go on. */
export function createDynamicAttachmentsTools({ attachments, attachmentsPath, folderMetadataRows, onMediaRead }: AttachmentToolsOptions): Record<string, Tool> {
  // The long text is dropped to keep listings short, but hasLongDescription still tells the model
  // that reading the attachment would give more.
  const list = (rows: AttachmentRow[]) => rows.map(row => summarizeAttachmentForTool(row, { includeLongDescription: false }))

  // May throw when the file cannot be converted or read; the calling tool turns that into an
  // answer. The order of the branches matters: whatever is neither picture nor video falls through
  // to the text reader.
  async function read(row: AttachmentRow, { includeDataUrl = false, maxChars = DEFAULT_MAX_CHARS }: ReadInput, signal?: AbortSignal) {
    const path = `${attachmentsPath}/${row.fileId}`
    // Checked before the branches, so that a missing file is never reported through onMediaRead.
    if (!await workspaceFileExists(path))
      return { error: 'Attachment file not found', attachmentId: row.id }
    const attachment = summarizeAttachmentForTool(row)
    const { mimeType } = attachment
    if (attachment.isImage) {
      // Runs before the choice below, so an answer with metadata alone is reported as well.
      onMediaRead?.(row.id)
      if (!includeDataUrl) {
        return {
          attachment,
          contentType: 'image',
          mimeType,
          includeDataUrl,
          dataUrl: null,
          note: 'Image dataUrl omitted by default to reduce context usage. Re-call with includeDataUrl=true only when needed.',
        }
      }
      // Within a text the picture would be a million letters that no model can look at.
      const { image, mediaType } = await toModelPicture(await readWorkspaceFile(path), { source: path, storedType: row.metadata?.type, signal })
      return {
        type: 'content',
        value: [
          { type: 'text', text: JSON.stringify({ attachment, contentType: 'image', mimeType, note: 'The image itself is included.' }) },
          { type: 'file', mediaType, data: { type: 'data', data: image.toBase64() } },
        ],
      }
    }
    if (attachment.isVideo) {
      onMediaRead?.(row.id)
      return {
        attachment,
        contentType: 'video',
        mimeType,
        fileName: row.name,
        size: row.metadata?.size,
        note: 'Video attachment available for visual reference.',
      }
    }
    // The whole text is read first and cut afterwards, so maxChars shortens the answer but not the
    // work. With the default, 20,000 characters come back whole and 20,001 are marked as
    // truncated.
    const text = await readAttachmentText({ attachmentsPath, fileId: row.fileId, signal })
    return { attachment, contentType: 'text', text: text.slice(0, maxChars), truncated: text.length > maxChars }
  }

  return {
    __VORN_attachments_folders_list: tool({
      description: 'Call this before file-level reads in dynamic mode. Lists folder-level metadata summaries to quickly identify relevant folders for the user query, including topical questions (for example: parrot, finance report, roadmap) even when attachments were not explicitly requested.',
      inputSchema: z.object({}),
      execute: () => ({ folders: folderMetadataRows }),
    }),
    __VORN_attachments_folder_list: tool({
      description: 'Read one folder by folderId to get lightweight metadata for files in that folder (title, shortDescription, tags). Use __VORN_attachments_read only for specific files that need deeper detail.',
      inputSchema: z.object({ folderId: z.string().describe('Id of a folder from __VORN_attachments_folders_list') }),
      execute({ folderId }) {
        const id = folderId.trim()
        const folder = folderMetadataRows.find(row => row.id === id) ?? null
        // The check for an empty id keeps a blank request from matching rows whose folderId is
        // blank too.
        const rows = attachments.filter(row => id && row.folderId?.trim() === id)
        // Either source is enough: a folder without metadata is still listed when attachments name
        // it, with folder as null, and a known folder without attachments gives an empty list.
        return folder || rows.length > 0 ? { folder, attachments: list(rows) } : { error: 'Folder not found', folderId }
      },
    }),
    __VORN_attachments_list: tool({
      description: 'Fallback listing tool. Lists lightweight attachment metadata (title, type, shortDescription, tags). Prefer folder tools first in dynamic mode; use this when folder scope is unavailable. Use semantic/topic matching on query terms against title/tags/shortDescription.',
      inputSchema: z.object({}),
      execute: () => ({ attachments: list(attachments) }),
    }),
    __VORN_attachments_read: tool({
      description: 'Read one attachment in detail by attachmentId from __VORN_attachments_list. Returns full metadata (including longDescription) plus text for documents/web/youtube and metadata for visuals. For images, dataUrl is omitted unless includeDataUrl=true to avoid context bloat.',
      inputSchema: z.object({
        attachmentId: z.string().describe('Id of an attachment from one of the lists'),
        includeDataUrl: z.boolean().optional().describe('Also give the image itself'),
        maxChars: z.number().int().positive().optional().describe(`Most characters of text, ${DEFAULT_MAX_CHARS} when left out`),
      }),
      async execute(input: ReadInput, { abortSignal }) {
        // Looks only among the attachments handed in, so the file path is built from a known row
        // and never from the model's input.
        const row = attachments.find(({ id }) => id === input.attachmentId)
        if (!row)
          return { error: 'Attachment not found', attachmentId: input.attachmentId }
        try {
          // The await is needed here: without it a rejected read would leave the function past the
          // catch below.
          return await read(row, input, abortSignal)
        }
        catch (error) {
          // An UnreadableFile carries its reason as message, so the model would get a word such as
          // "damaged". An error with an empty message, or a thrown value that is no Error, gets
          // the general sentence.
          return { error: (error instanceof Error && error.message) || 'Failed to read attachment', attachmentId: row.id }
        }
      },
      toModelOutput: ({ output }) => toToolResultOutput(output),
    }),
  }
}
