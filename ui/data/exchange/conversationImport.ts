import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { AttachmentRow, ConversationTextMessageRow, ConversationTextRow } from '#ui/data/schema/schema.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { ConversationBundle } from './conversationBundle.ts'
import type { ConversationExport, ConversationExportSplit } from './conversationExport.ts'
import type { AttachmentGroups, ExportedMessage } from './exportRecords.ts'
import type { AttachmentSource } from './placeAttachments.ts'
import { inArray } from 'drizzle-orm'
import { unzip } from 'fflate'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { Result } from '#ui/core/result.ts'
import { adaptStoredMessageContent } from '#ui/data/branches/messageContent.ts'
import { announceConversation } from '#ui/data/conversations/conversationTexts.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { writeImportedAttachmentFile } from '#ui/data/files/workspaceFiles.ts'
import { existingProjectId } from '#ui/data/projects/projectRows.ts'
import { chatSplitInsert } from '#ui/data/schema/rowSchemas.ts'
import { schemaAttachments } from '#ui/data/schema/schema.ts'
import { toPreciseDatabaseTimestamp } from '#ui/data/timestamps.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { emptyBundle, withoutBookmarks, writeConversationBundle } from './conversationBundle.ts'
import { SPLIT_FIELDS } from './conversationExport.ts'
import { isPlainFileName } from './fileNames.ts'
import { importedMessage } from './importedMessage.ts'
import { withPlacedAttachments } from './placeAttachments.ts'
import { choicesAlong } from './shownBranch.ts'

interface ImportOptions { projectId?: string | null, modelInfo?: ModelInfo | null }

/** The attachments' files by their names. */
type ImportedFiles = ReadonlyMap<string, Uint8Array<ArrayBuffer>>

interface ConversationFile { exportData: ConversationExport, files: ImportedFiles }

const rowsOf = (groups: AttachmentGroups | undefined): AttachmentRow[] => Object.values(groups ?? {}).flat().map(({ isSelected, ...row }) => row)
const isAttachment = (row: AttachmentRow) => typeof row?.id === 'string' && typeof row.name === 'string' && typeof row.type === 'string' && isPlainFileName(row.fileId)

/** Turns the nested branches of an export back into rows. A loop and not a recursion: files from outside may be nested without end. */
function flattenExportedBranches(bundle: ConversationBundle, chatSplitId: string, branches: ExportedMessage[]): ConversationTextMessageRow[] {
  const firstIndex = bundle.messages.length
  const waiting = branches.map(branch => ({ branch, parentId: null as string | null })).reverse()
  while (waiting.length > 0) {
    const { branch, parentId } = waiting.pop()!
    const { role, modelName, content, responseMetricsInfo, toolCall, rtdInfo, knowledgeStackChunks: chunks, attachments } = importedMessage.parse(branch) as ExportedMessage
    const id = generateId()
    const rtdId = rtdInfo ? generateId() : null
    const knowledgeStackChunksId = chunks ? generateId() : null
    bundle.messages.push({
      id,
      chatSplitId,
      branchParentId: parentId,
      role: role === 'user' ? 'user' : 'assistant',
      content: adaptStoredMessageContent(content),
      modelInfo: { id: modelName ?? 'Unknown Model', providerId: '' },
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
  return bundle.messages.slice(firstIndex)
}

function toBundle({ title, type, extras, shadowPersonaSettings, splits }: ConversationExport, { projectId, modelInfo = null }: ImportOptions): ConversationBundle {
  const conversationId = generateId()
  const ids = splits.map(() => generateId())
  const conversation = { id: conversationId, title: title?.trim() || t('conversation.untitled'), type: type ?? null, extras: extras ?? null, shadowPersonaSettings: shadowPersonaSettings ?? null, projectId, chatSplitsOrder: ids } as ConversationTextRow
  const bundle = emptyBundle(conversation)
  splits.forEach(({ branches, referencedAttachments, shownBranch, ...split }: ConversationExportSplit, index) => {
    const messages = flattenExportedBranches(bundle, ids[index]!, branches ?? [])
    const row = {
      ...Object.fromEntries(SPLIT_FIELDS.map(field => [field, split[field] ?? null])),
      systemPrompt: split.systemPrompt ?? null,
      createdAt: split.createdAt,
      id: ids[index]!,
      conversationId,
      modelInfo: split.modelInfo ?? modelInfo,
      // What names messages there names those of the exporting side.
      extras: split.extras || shownBranch ? { ...split.extras, activeLineagePath: choicesAlong(shownBranch, ids[index]!, messages), foldingMarkerMessageId: null } : null,
    }
    bundle.splits.push(chatSplitInsert.parse(row) as ConversationBundle['splits'][number])
    bundle.attachments.push(...rowsOf(referencedAttachments))
  })
  bundle.attachments = [...new Map(bundle.attachments.filter(isAttachment).map(row => [row.id, { ...row, folderId: null }])).values()]
  return withoutBookmarks(bundle)
}

/** Attachments whose files did not come along are left out, unless the workspace has them itself. */
async function keepAvailableAttachments(db: WorkspaceDatabase, bundle: ConversationBundle, files: ReadonlyMap<string, unknown>): Promise<ConversationBundle> {
  const referenced = new Set([...bundle.splits, ...bundle.messages].flatMap(({ attachments }) => attachments?.map(({ id }) => id) ?? []))
  const stored = await db.select({ id: schemaAttachments.id }).from(schemaAttachments).where(inArray(schemaAttachments.id, [...referenced]))
  const attachments = bundle.attachments.filter(({ fileId }) => files.has(fileId))
  const available = new Set([...stored, ...attachments].map(({ id }) => id))
  const pruned = <T extends { attachments: AttachmentReference[] | null }>(row: T): T => ({ ...row, attachments: row.attachments?.filter(({ id }) => available.has(id)) ?? null })
  return { ...bundle, attachments, splits: bundle.splits.map(pruned), messages: bundle.messages.map(pruned) }
}

/** Makes a new conversation of an export: all of it or nothing. The workspace's own files stay as they are. */
export function importConversationFromExportData({ exportData, files = new Map(), ...options }: ImportOptions & { exportData: ConversationExport, files?: ImportedFiles }): Promise<Result<ConversationTextRow>> {
  return Result.from(async () => {
    if (!Array.isArray(exportData?.splits))
      throw new TypeError('Invalid export data: splits missing')
    if (![...files.keys()].every(isPlainFileName))
      throw new Error('Invalid conversation file')
    const workspace = useWorkspacesStore().activeWorkspace
    if (!workspace)
      throw new Error('No active workspace')
    const db = getWorkspaceDb()
    const projectId = await existingProjectId(options.projectId ?? null)
    const bundle = await keepAvailableAttachments(db, toBundle(exportData, { ...options, projectId }), files)
    const source: AttachmentSource = {
      read: async fileId => files.get(fileId),
      write: (fileId, name) => writeImportedAttachmentFile(workspace, name, files.get(fileId)!),
    }
    const row = await withPlacedAttachments(db, workspace.slug, bundle.attachments, source, attachments => writeConversationBundle(db, { ...bundle, attachments }))
    announceConversation(row)
    return row
  })
}

async function readArchive(file: Blob): Promise<ConversationFile> {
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
  const files = paths.filter(path => path.length === 3 && path[0] === folder && path[1] === 'attachments' && path[2])
  return { exportData, files: new Map(files.map(path => [path[2]!, entries[path.join('/')] as Uint8Array<ArrayBuffer>])) }
}

async function readJson(file: Blob): Promise<ConversationFile> {
  const exportData = tryParseJson(await file.text()) as ConversationExport | null
  if (!exportData)
    throw new Error('Invalid conversation file')
  const { attachmentFiles = [], ...conversation } = exportData
  return { exportData: conversation, files: new Map(attachmentFiles.map(({ fileId, base64Data }) => [fileId, Uint8Array.fromBase64(base64Data)])) }
}

/** Reads an exported conversation, archive or JSON. */
export function importConversationFile(file: File, options: ImportOptions): Promise<Result<ConversationTextRow>> {
  return Result.from(async () => {
    const conversation = await (/\.vornconv$/i.test(file.name) ? readArchive(file) : readJson(file))
    return (await importConversationFromExportData({ ...conversation, ...options })).unwrap()
  })
}
