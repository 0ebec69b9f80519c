import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { AttachmentRow, ConversationTextMessageRow, ConversationTextRow } from '#ui/data/schema/schema.ts'
import type { ConversationBundle } from './conversationBundle.ts'
import type { ConversationExport, ConversationExportSplit } from './conversationExport.ts'
import type { AttachmentGroups, ExportedMessage } from './exportRecords.ts'
import { unzip } from 'fflate'
import { DEFAULT_ORPHANAGE_PROJECT_ID } from '#ui/core/constants/folders.ts'
import { fullAttachmentPath } from '#ui/core/constants/workspaces.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { Result } from '#ui/core/result.ts'
import { adaptStoredMessageContent } from '#ui/data/branches/messageContent.ts'
import { announceConversation } from '#ui/data/conversations/conversationTexts.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { workspaceFileExists, writeImportedAttachmentFile } from '#ui/data/files/workspaceFiles.ts'
import { toPreciseDatabaseTimestamp } from '#ui/data/timestamps.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { writeConversationBundle } from './conversationBundle.ts'
import { isPlainFileName } from './fileNames.ts'

interface ImportOptions { projectId?: string | null, modelInfo?: ModelInfo | null }

interface ImportedFile { fileId: string, bytes: Uint8Array<ArrayBuffer> }

const rowsOf = (groups: AttachmentGroups | undefined): AttachmentRow[] => Object.values(groups ?? {}).flat().map(({ isSelected, ...row }) => row)
const isAttachment = (row: AttachmentRow) => typeof row?.id === 'string' && typeof row.name === 'string' && typeof row.type === 'string' && isPlainFileName(row.fileId)

/** Turns the nested branches of an export back into rows. A loop and not a recursion: files from outside may be nested without end. */
function flattenExportedBranches(bundle: ConversationBundle, chatSplitId: string, branches: ExportedMessage[]): void {
  const waiting = branches.map(branch => ({ branch, parentId: null as string | null })).reverse()
  while (waiting.length > 0) {
    const { branch, parentId } = waiting.pop()!
    const { role, modelName = 'Unknown Model', content, responseMetricsInfo, toolCall, rtdInfo, knowledgeStackChunks: chunks, attachments } = branch
    const id = generateId()
    const rtdId = rtdInfo ? generateId() : null
    const knowledgeStackChunksId = chunks ? generateId() : null
    bundle.messages.push({
      id,
      chatSplitId,
      branchParentId: parentId,
      role: role === 'user' ? 'user' : 'assistant',
      content: adaptStoredMessageContent(content),
      modelInfo: { id: modelName, providerId: '' },
      responseMetricsInfo: responseMetricsInfo ?? null,
      attachments: attachments ? Object.values(attachments).flat().map(({ id: attachmentId, isSelected }) => ({ id: attachmentId, isSelected })) : null,
      rtdId,
      knowledgeStackChunksId,
      createdAt: toPreciseDatabaseTimestamp(new Date()),
    } as ConversationTextMessageRow)
    bundle.attachments.push(...rowsOf(attachments))
    if (rtdInfo)
      bundle.realTimeData.push({ id: rtdId!, provider: rtdInfo.provider, synthesizedQuery: rtdInfo.synthesizedQuery, sources: rtdInfo.sources as never ?? null, extras: rtdInfo.extras })
    if (chunks)
      bundle.knowledgeStackChunks.push({ id: knowledgeStackChunksId!, knowledgeStackIds: [], searchQuery: chunks.searchQuery, chunks: chunks.chunks as never, querySettings: chunks.querySettings ?? null, extras: chunks.extras, totalChunksRetrieved: chunks.totalChunksRetrieved })
    if (toolCall)
      bundle.toolCalls.push({ id: generateId(), messageId: id, calls: toolCall.calls as never, usage: toolCall.usage as never ?? null, extras: toolCall.extras } as unknown as ConversationBundle['toolCalls'][number])
    waiting.push(...(branch.branches ?? []).map(child => ({ branch: child, parentId: id })).reverse())
  }
}

function toBundle({ title, type, extras, shadowPersonaSettings, splits }: ConversationExport, { projectId, modelInfo = null }: ImportOptions): ConversationBundle {
  const conversationId = generateId()
  const ids = splits.map(() => generateId())
  const conversation = { id: conversationId, title: title?.trim() || t('conversation.untitled'), type: type ?? null, extras: extras ?? null, shadowPersonaSettings: shadowPersonaSettings ?? null, projectId: projectId || DEFAULT_ORPHANAGE_PROJECT_ID, chatSplitsOrder: ids } as ConversationTextRow
  const bundle: ConversationBundle = { conversation, splits: [], messages: [], toolCalls: [], knowledgeStackChunks: [], realTimeData: [], attachments: [] }
  splits.forEach(({ branches, referencedAttachments, ...split }: ConversationExportSplit, index) => {
    bundle.splits.push({
      ...split,
      id: ids[index]!,
      conversationId,
      modelInfo: split.modelInfo ?? modelInfo,
      // The choices at forks name messages of the exporting side.
      extras: split.extras ? { ...split.extras, activeLineagePath: null, foldingMarkerMessageId: null } : null,
    } as ConversationBundle['splits'][number])
    bundle.attachments.push(...rowsOf(referencedAttachments))
    flattenExportedBranches(bundle, ids[index]!, branches ?? [])
  })
  bundle.attachments = [...new Map(bundle.attachments.filter(isAttachment).map(row => [row.id, { ...row, folderId: null }])).values()]
  return bundle
}

/** Makes a new conversation of an export: all of it or nothing. */
export function importConversationFromExportData({ exportData, ...options }: ImportOptions & { exportData: ConversationExport }): Promise<Result<ConversationTextRow>> {
  return Result.from(async () => {
    if (!Array.isArray(exportData?.splits))
      throw new TypeError('Invalid export data: splits missing')
    const row = await writeConversationBundle(getWorkspaceDb(), toBundle(exportData, options))
    announceConversation(row)
    return row
  })
}

async function readArchive(file: Blob): Promise<{ exportData: ConversationExport, files: ImportedFile[] }> {
  const data = new Uint8Array(await file.arrayBuffer())
  const entries = await new Promise<Record<string, Uint8Array>>((resolve, reject) => unzip(data, (error, unpacked) => error ? reject(error) : resolve(unpacked)))
  const paths = Object.keys(entries).map(path => path.split('/')).filter(path => path.length > 1)
  const folder = paths[0]?.[0]
  if (!folder)
    throw new Error('Invalid .vornconv file: no conversation folder found')
  const document = paths.find(path => path.length === 2 && path[0] === folder && path[1]!.endsWith('.json') && path[1] !== 'metadata.json')
  const exportData = document && tryParseJson(new TextDecoder().decode(entries[document.join('/')])) as ConversationExport
  if (!exportData)
    throw new Error('Invalid .vornconv file: no conversation JSON found')
  const files = paths.filter(path => path.length === 3 && path[0] === folder && path[1] === 'attachments' && path[2]).map(path => ({ fileId: path[2]!, bytes: entries[path.join('/')] as Uint8Array<ArrayBuffer> }))
  return { exportData, files }
}

async function readJson(file: Blob): Promise<{ exportData: ConversationExport, files: ImportedFile[] }> {
  const exportData = tryParseJson(await file.text()) as ConversationExport | null
  if (!exportData)
    throw new Error('Invalid conversation file')
  const { attachmentFiles = [], ...conversation } = exportData
  return { exportData: conversation, files: attachmentFiles.map(({ fileId, base64Data }) => ({ fileId, bytes: Uint8Array.fromBase64(base64Data) })) }
}

/** Reads an exported conversation, archive or JSON. Nothing is written before all of the file is known to be sound, and no file of the workspace is replaced. */
export function importConversationFile(file: File, options: ImportOptions): Promise<Result<ConversationTextRow>> {
  return Result.from(async () => {
    const { exportData, files } = await (file.name.endsWith('.vornconv') ? readArchive(file) : readJson(file))
    const workspace = useWorkspacesStore().activeWorkspace
    if (!workspace)
      throw new Error('No active workspace')
    if (!Array.isArray(exportData.splits))
      throw new TypeError('Invalid export data: splits missing')
    if (!files.every(({ fileId }) => isPlainFileName(fileId)))
      throw new Error('Invalid conversation file')
    for (const { fileId, bytes } of files) {
      if (!await workspaceFileExists(fullAttachmentPath(workspace.slug, fileId)))
        await writeImportedAttachmentFile(workspace, fileId, bytes)
    }
    return (await importConversationFromExportData({ exportData, ...options })).unwrap()
  })
}
