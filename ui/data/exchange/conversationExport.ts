import type { Zippable } from 'fflate'
import type { ConversationTextChatSplitRow, ConversationTextRow } from '#ui/data/schema/schema.ts'
import type { AttachmentGroups, ExportedMessage } from './exportRecords.ts'
import { appVersion } from '#ui/core/appVersion.ts'
import { fullAttachmentPath } from '#ui/core/constants/workspaces.ts'
import { downloadBlobAsFile } from '#ui/core/downloads.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { collectImageStudioAttachmentIds } from '#ui/data/conversations/splitAttachmentIds.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { packFiles } from '#ui/data/files/fileArchives.ts'
import { readWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { stringifyBranched } from './branchedJson.ts'
import { readConversationBundle } from './conversationBundle.ts'
import { groupAttachments, toExportedBranches } from './exportRecords.ts'
import { isPlainFileName, titleAsFileName } from './fileNames.ts'
import { placesOfShownBranch } from './shownBranch.ts'

/** What a file tells of a chat's settings. The agent's session and folder belong to this device and stay here. */
export const SPLIT_FIELDS = ['modelInfo', 'attachments', 'rtdInfo', 'toolsetsInfo', 'knowledgeStacksInfo', 'liveContextsInfo', 'personaInfo', 'userPersonaInfo', 'crewInfo', 'extras'] as const

export interface ConversationExportSplit extends Partial<Pick<ConversationTextChatSplitRow, typeof SPLIT_FIELDS[number] | 'createdAt' | 'systemPrompt'>> {
  referencedAttachments?: AttachmentGroups
  /** The branch that was on screen: the place among its siblings for each message from the top. */
  shownBranch?: number[]
  branches: ExportedMessage[]
}

/** A conversation as a file, whole enough to come back. */
export interface ConversationExport {
  title: string
  type?: string
  extras?: ConversationTextRow['extras']
  shadowPersonaSettings?: unknown
  attachmentFiles?: { fileId: string, base64Data: string }[]
  splits: ConversationExportSplit[]
}

/** From here on an archive is the better file: it holds the attachments as they are. */
const ZIP_RECOMMENDED_FROM_BYTES = 10 * 1024 * 1024

function stringifyExport({ splits, ...conversation }: ConversationExport): string {
  return `${JSON.stringify(conversation).slice(0, -1)},"splits":[${splits.map(stringifyBranched).join(',')}]}`
}

const present = <T extends object>(record: T) => Object.fromEntries(Object.entries(record).filter(([, value]) => value !== null && value !== undefined)) as Partial<T>

async function collect(conversationId: string) {
  const bundle = await readConversationBundle(getWorkspaceDb(), conversationId)
  const { conversation, splits, messages, attachments } = bundle
  const title = conversation.title || t('conversation.untitled')
  const exported: ConversationExport = {
    title,
    ...present({ type: conversation.type ?? undefined, extras: conversation.extras, shadowPersonaSettings: conversation.shadowPersonaSettings }),
    splits: splits.map((split): ConversationExportSplit => {
      const ownMessages = messages.filter(({ chatSplitId }) => chatSplitId === split.id)
      const shownBranch = placesOfShownBranch(split, ownMessages)
      const ids = [...split.attachments?.map(({ id }) => id) ?? [], ...collectImageStudioAttachmentIds(split.extras?.imageStudioState)]
      const missingIds = ids.filter(id => !attachments.some(attachment => attachment.id === id))
      if (missingIds.length > 0)
        throw new Error(`Failed to load referenced attachments for export: ${missingIds.join(', ')}`)
      return {
        ...present({ createdAt: split.createdAt }),
        ...split.systemPrompt?.text && { systemPrompt: split.systemPrompt },
        ...present(Object.fromEntries(SPLIT_FIELDS.map(field => [field, split[field]]))),
        ...ids.length > 0 && { referencedAttachments: groupAttachments(attachments.filter(({ id }) => ids.includes(id))) },
        ...shownBranch.some(place => place > 0) && { shownBranch },
        branches: toExportedBranches(ownMessages, bundle),
      }
    }),
  }
  return { title, exported, fileIds: [...new Set(attachments.map(({ fileId }) => fileId).filter(isPlainFileName))] }
}

function readAttachmentFile(fileId: string): Promise<Uint8Array<ArrayBuffer>> {
  const slug = useWorkspacesStore().activeWorkspace?.slug ?? ''
  return readWorkspaceFile(fullAttachmentPath(slug, fileId)).then(async file => new Uint8Array(await file.arrayBuffer()))
}

async function exporting<T>(failure: string, work: () => Promise<T>): Promise<Result<T>> {
  const done = await Result.from(work)
  if (done.isOk)
    return done
  logError(failure, done.error)
  return Result.err(new Error(failure))
}

/** One JSON file with the attachments inside. */
export function exportConversationAsJson(conversationId: string): Promise<Result<{ embeddedAttachmentBytes: number, embeddedAttachmentCount: number, shouldRecommendZip: boolean }>> {
  return exporting('Failed to export conversation as JSON', async () => {
    const { title, exported, fileIds } = await collect(conversationId)
    const files = await Promise.all(fileIds.map(async fileId => ({ fileId, bytes: await readAttachmentFile(fileId) })))
    const document: ConversationExport = {
      ...exported,
      ...files.length > 0 && { attachmentFiles: files.map(({ fileId, bytes }) => ({ fileId, base64Data: bytes.toBase64() })) },
    }
    downloadBlobAsFile(new Blob([stringifyExport(document)], { type: 'application/json' }), `${titleAsFileName(title)}.json`)
    const embeddedAttachmentBytes = files.reduce((sum, { bytes }) => sum + bytes.length, 0)
    return { embeddedAttachmentBytes, embeddedAttachmentCount: files.length, shouldRecommendZip: embeddedAttachmentBytes >= ZIP_RECOMMENDED_FROM_BYTES }
  })
}

/** An archive with the attachments beside the conversation. */
export function exportConversationAsZip(conversationId: string): Promise<Result<string>> {
  return exporting('Failed to export conversation as ZIP', async () => {
    const { title, exported, fileIds } = await collect(conversationId)
    const name = titleAsFileName(title)
    const encoder = new TextEncoder()
    const files: Zippable = {
      [`${name}/metadata.json`]: encoder.encode(JSON.stringify({ version: '1.0.0', exportDate: new Date().toISOString(), vornVersion: appVersion, data: { conversation: { id: conversationId, title } } }, null, 2)),
      [`${name}/${name}.json`]: encoder.encode(stringifyExport(exported)),
    }
    for (const fileId of fileIds)
      files[`${name}/attachments/${fileId}`] = await readAttachmentFile(fileId)
    downloadBlobAsFile(await packFiles(files), `${name}.vornconv`)
    return 'Exported conversation as ZIP successfully'
  })
}
