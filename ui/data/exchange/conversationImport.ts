/*
 * Turns an exported conversation into rows of a new one in the active workspace, with fresh ids
 * for the conversation, its chats, its messages and what hangs on them. The way leads from the
 * file through the reader to a bundle in memory, then to attachment files in the workspace folder,
 * and last to the database. The functions that build rows fill one shared bundle, and they find a
 * message or chat by its place in the list that was read. The rows are written only after the
 * files are placed, so that a failure or a stop can still undo the files. The conversation is
 * announced after that write.
 */
import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import type { ModelInfo } from '../schema/modelInfo.ts'
import type { AgentModePlanRow, AttachmentRow, ConversationTextMessageRow, ConversationTextRow } from '../schema/schema.ts'
import type { AttachmentReference } from '../schema/selections.ts'
import type { ConversationBundle } from './conversationBundle.ts'
import type { AttachmentGroups } from './exportRecords.ts'
import type { AttachmentSource } from './placeAttachments.ts'
import type { ReadConversation, ReadMessage } from './readConversationFile.ts'
import { inArray } from 'drizzle-orm'
import { ASK_MODE_ID } from '#shared/agents/sessionModes.ts'
import { CONVERSATION_TEXT_TYPE_AGENT_MODE } from '#ui/core/conversations/conversationTypes.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { beginningOf } from '#ui/core/texts/beginningOf.ts'
import { announceConversation } from '../conversations/conversationTexts.ts'
import { adaptStoredMessageContent } from '../conversations/messageContent.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { namesOfVariables, withoutForeignVariables } from '../environments/foreignVariables.ts'
import { writeWorkspaceFile } from '../files/workspaceFiles.ts'
import { existingProjectId } from '../projects/projectRows.ts'
import { chatSplitInsert } from '../schema/rowSchemas.ts'
import { schemaAttachments } from '../schema/schema.ts'
import { toPreciseDatabaseTimestamp } from '../timestamps.ts'
import { fullAttachmentPath } from '../workspaces/workspacePaths.ts'
import { useWorkspacesStore } from '../workspaces/workspacesStore.ts'
import { emptyBundle, renewShadowPersona, renewSplitExtras, withoutBookmarks, writeConversationBundle } from './conversationBundle.ts'
import { SPLIT_FIELDS } from './conversationExport.ts'
import { typeOfSplit } from './copyConversation.ts'
import { readTime } from './databaseTime.ts'
import { COLUMNS_ALONG } from './exportRecords.ts'
import { isPlainFileName } from './fileNames.ts'
import { importedPlans } from './importedMessage.ts'
import { withPlacedAttachments } from './placeAttachments.ts'
import { asUnreadable } from './readConversationFile.ts'
import { readFileBesidePage } from './readFileBesidePage.ts'
import { choicesAlong } from './shownBranch.ts'
import { withoutForeignPlaces } from './withoutForeignPlaces.ts'

interface ImportOptions {
  /**
   * Goes through existingProjectId before any row is made, so the id given here need not be the
   * one that is stored.
   */
  projectId?: string | null
  /** For chats that name no model. */
  modelInfo?: ModelInfo | null
  /** Ends the import; nothing of it stays. */
  signal?: AbortSignal
  /**
   * Runs after a file has been written, so filesDone begins at 1. The total is the number of
   * attachment rows that are kept, not of files in the export.
   */
  onProgress?: (progress: { filesDone: number, files: number }) => void
}

/** The new conversation, and how much came with it. */
export interface ImportedConversation extends ConversationTextRow {
  /** Whether its texts named variables, which are not filled in here. */
  hadVariables: boolean
  /**
   * Attachments are counted by the distinct ids that chats and messages name: one file named by a
   * prompt and by its chat counts once.
   */
  counts: {
    chats: number
    messages: number
    attachments: number
    /** Attachments that the file only names and that the workspace does not have. */
    missingAttachments: number
  }
}

/** The sidebar shows titles whole: one of a million letters would hold up each start. */
const LONGEST_TITLE = 1000

/** The id of a coding agent. Where that agent is missing, the chat asks for another one. */
const AGENT_ID = /^(?:local:)?[\w-]+$/

/**
 * Flattens the groups into one list. Whether an attachment is selected belongs to the reference in
 * a message or chat, not to the row, so it is taken off here. Missing groups give an empty list.
 */
function rowsOf(groups: AttachmentGroups | undefined): AttachmentRow[] {
  return Object.values(groups ?? {}).flat().map(({ isSelected, ...row }) => withoutForeignPlaces(row))
}
/**
 * The rows come from a file, so their declared type proves nothing. A row without text for id,
 * name and type, or whose fileId is no plain file name, is dropped by makeBundle without an error.
 */
function isAttachment(row: AttachmentRow) {
  return typeof row?.id === 'string' && typeof row.name === 'string' && typeof row.type === 'string' && isPlainFileName(row.fileId)
}

/** What live contexts had found for a message, which goes to the model again. */
function addLiveContextResults(bundle: ConversationBundle, messageId: string, read: ReadMessage['liveContexts']): string[] | null {
  // The new id and messageId stand after the spread, so that they win over whatever the file has
  // under these names.
  const rows = read?.map(result => ({ ...withoutForeignVariables(result), id: generateId(), messageId })) ?? []
  bundle.liveContextResults.push(...rows)
  // A message without results gets null here, not an empty list.
  return rows.length > 0 ? rows.map(({ id }) => id) : null
}

/** Adds the messages of a chat, with all that hangs on them. */
function addMessages(bundle: ConversationBundle, chatSplitId: string, read: readonly ReadMessage[]): ConversationTextMessageRow[] {
  // All ids exist before the first row is made, because a reply looks up the id of its parent by
  // the parent's place.
  const ids = read.map(() => generateId())
  // What each place was given, for the replies that share it. This needs a parent to stand before
  // its replies in the list.
  const searchIds: (string | null)[] = []
  const resultIds: (string[] | null)[] = []
  // One moment serves all messages for which the file gives no time.
  const now = toPreciseDatabaseTimestamp(new Date())
  const messages = read.map((message, index) => {
    const { parent, role, modelName, personaName, content, extras, toolCall, rtdInfo, knowledgeStackChunks: chunks, liveContexts, attachments } = message
    const id = ids[index]!
    // Prompt and reply name the same web search and the same live contexts.
    const isOfParent = (name: 'rtdInfo' | 'liveContexts') => parent !== undefined && JSON.stringify(message[name]) === JSON.stringify(read[parent]![name])
    // Say the prompt at place 1 has a search and gets id X. The reply at place 2 with parent 1 and
    // an equal search takes X too. If both have none, the comparison also holds and the reply
    // takes the parent's null.
    const rtdId = searchIds[index] = isOfParent('rtdInfo') ? searchIds[parent!]! : rtdInfo ? generateId() : null
    // Shared like the search. The result rows belong to the message that had them first, usually
    // the prompt, and the reply merely names their ids.
    const liveContextResultsIds = resultIds[index] = isOfParent('liveContexts') ? resultIds[parent!]! : addLiveContextResults(bundle, id, liveContexts)
    const knowledgeStackChunksId = chunks ? generateId() : null
    // Columns that the file lacks become null, so that the fallbacks for model and time below take
    // hold.
    const columns = withoutForeignVariables(Object.fromEntries(COLUMNS_ALONG.map(name => [name, message[name] ?? null])))
    // Not yet checked, and the same attachment may come from several messages. makeBundle sorts
    // that out once all chats are read.
    bundle.attachments.push(...rowsOf(attachments))
    // A reply that took over its parent's search adds no row, or the same id would be inserted
    // twice.
    if (rtdInfo && !isOfParent('rtdInfo')) {
      bundle.realTimeData.push({
        id: rtdId!,
        provider: rtdInfo.provider,
        synthesizedQuery: rtdInfo.synthesizedQuery,
        sources: rtdInfo.sources as never ?? null,
        extras: rtdInfo.extras,
      })
    }
    if (chunks) {
      bundle.knowledgeStackChunks.push({
        id: knowledgeStackChunksId!,
        knowledgeStackIds: [],
        searchQuery: chunks.searchQuery,
        chunks: chunks.chunks as never,
        querySettings: chunks.querySettings ?? null,
        extras: chunks.extras,
        totalChunksRetrieved: chunks.totalChunksRetrieved,
      })
    }
    // All calls of a message go into a single row, even where several rows held them before the
    // export.
    if (toolCall) {
      bundle.toolCalls.push(
        {
          id: generateId(),
          messageId: id,
          calls: toolCall.calls as never,
          usage: toolCall.usage as never ?? null,
          extras: toolCall.extras,
        } as unknown as ConversationBundle['toolCalls'][number],
      )
    }
    // The copied columns come first and the computed ones after them, so that ids, role and
    // content cannot be overridden by the file. Any role but user becomes assistant.
    return {
      ...columns,
      id,
      chatSplitId,
      branchParentId: parent === undefined ? null : ids[parent]!,
      role: role === 'user' ? 'user' : 'assistant',
      content: withoutForeignVariables(adaptStoredMessageContent(content)),
      modelInfo: columns.modelInfo ?? { id: modelName ?? 'Unknown Model', providerId: '' },
      createdAt: columns.createdAt ?? now,
      // Older files tell of a persona its name alone.
      extras: personaName && !extras?.personaContext ? { ...extras, personaContext: { id: '', name: personaName } } : extras ?? null,
      attachments: attachments ? Object.values(attachments).flat().map(({ id: attachmentId, isSelected }) => ({ id: attachmentId, isSelected })) : null,
      rtdId,
      knowledgeStackChunksId,
      liveContextResultsIds,
    } as ConversationTextMessageRow
  })
  // The returned rows keep the order of what was read. makeBundle relies on it to pair old message
  // ids with new ones.
  bundle.messages = [...bundle.messages, ...messages]
  return messages
}

/** Makes rows of what was read. What the reader let pass may still be no chat. */
function toBundle(exportData: ReadConversation, options: ImportOptions): ConversationBundle {
  try {
    return makeBundle(exportData, options)
  }
  catch (error) {
    // Schema checks and plain type errors from odd data both end here, so the caller sees the same
    // kind of error as from the reader.
    throw asUnreadable(error)
  }
}

/**
 * Works in memory alone. Whatever throws in here leaves neither rows nor files behind.
 */
function makeBundle(
  { title, type, extras, shadowPersonaSettings, splits }: ReadConversation,
  { projectId, modelInfo = null }: ImportOptions,
): ConversationBundle {
  const conversationId = generateId()
  // Made first, as the order of chats in the conversation and the chat rows have to name the same
  // ids.
  const ids = splits.map(() => generateId())
  // The title is trimmed and cut before the fallback is tried, so one of mere spaces becomes the
  // untitled text.
  const conversation = {
    id: conversationId,
    title: beginningOf(title?.trim() ?? '', LONGEST_TITLE) || t('conversation.untitled'),
    type: typeOfSplit({ type: type ?? null }),
    extras: extras ?? null,
    shadowPersonaSettings: renewShadowPersona(shadowPersonaSettings ?? null),
    projectId,
    chatSplitsOrder: ids,
  } as ConversationTextRow
  // An agent is told what others have written in this chat, so it has to ask before it acts.
  const isOfAgent = conversation.type === CONVERSATION_TEXT_TYPE_AGENT_MODE
  const bundle = emptyBundle(conversation)
  splits.forEach(({ messages: read, referencedAttachments, shownBranch, plans, ...split }, index) => {
    const messages = addMessages(bundle, ids[index]!, read)
    // The plan's new id and chat id stand last and win over the file's. A missing time leaves the
    // key out altogether.
    bundle.plans.push(
      ...importedPlans.parse(plans)?.map(({ createdAt, ...plan }) =>
        ({ ...plan, ...createdAt && { createdAt }, id: generateId(), chatSplitId: ids[index]! }) as AgentModePlanRow,
      ) ?? [],
    )
    // Old message ids to new ones. Older files give messages no ids; the map is then empty, and
    // that is how they are told apart below.
    const messageIds = new Map(read.flatMap(({ id }, place) => id ? [[id, messages[place]!.id]] : []))
    const extras = renewSplitExtras(split.extras ?? null, ids[index]!, messageIds)
    // The fields of the file come first, and those below replace them where a check or a new id is
    // needed. An agentId such as local:claude passes, one with a slash becomes null. Ask mode
    // stands last in the extras, so a file that says auto still gives a chat that asks.
    const row = {
      ...Object.fromEntries(SPLIT_FIELDS.map(field => [field, split[field] ?? null])),
      agentId: AGENT_ID.test(split.agentId ?? '') ? split.agentId : null,
      systemPrompt: split.systemPrompt ?? null,
      createdAt: readTime(split.createdAt),
      id: ids[index]!,
      conversationId,
      modelInfo: split.modelInfo ?? modelInfo,
      extras: split.extras || shownBranch || isOfAgent
        ? {
            ...extras,
            // Older files tell of the shown branch alone.
            activeLineagePath: messageIds.size > 0 ? extras?.activeLineagePath : choicesAlong(shownBranch, ids[index]!, messages),
            agentModeBranchState: messageIds.size > 0 ? extras?.agentModeBranchState : undefined,
            ...isOfAgent && { agentModeSessionRuntimeModeId: ASK_MODE_ID },
          }
        : null,
    }
    // The parse throws on values that the table could not take, which fails the whole import
    // instead of one chat.
    bundle.splits.push(chatSplitInsert.parse(withoutForeignVariables(withoutForeignPlaces(row))) as ConversationBundle['splits'][number])
    bundle.attachments.push(...rowsOf(referencedAttachments))
  })
  // One row for each id; where an id comes twice, the later row wins. Folders are those of the
  // workspace that the file came from, so the rows name none.
  bundle.attachments = [...new Map(bundle.attachments.filter(isAttachment).map(row => [row.id, { ...row, folderId: null }])).values()]
  return withoutBookmarks(bundle)
}

/**
 * A set, since chats and messages may name the same attachment. The lookup of stored rows and the
 * counts both rest on it.
 */
function referencedIds({ splits, messages }: ConversationBundle) {
  return new Set([...splits, ...messages].flatMap(({ attachments }) => attachments?.map(({ id }) => id) ?? []))
}

/** Attachments whose files did not come along are left out, unless the workspace has them itself. */
async function keepAvailableAttachments(db: WorkspaceDatabase, bundle: ConversationBundle, files: ReadonlyMap<string, unknown>): Promise<ConversationBundle> {
  // Looks at database rows, not at files on disk. An attachment found here keeps its references
  // although its file did not come along, and no new row is made for it.
  const stored = await db.select({ id: schemaAttachments.id }).from(schemaAttachments).where(inArray(schemaAttachments.id, [...referencedIds(bundle)]))
  const attachments = bundle.attachments.filter(({ fileId }) => files.has(fileId))
  const available = new Set([...stored, ...attachments].map(({ id }) => id))
  // A list may end up empty, while null stays null.
  const pruned = <T extends { attachments: AttachmentReference[] | null }>(row: T): T => ({
    ...row,
    attachments: row.attachments?.filter(({ id }) => available.has(id)) ?? null,
  })
  // A new bundle, so the one passed in still names what is missing, and the caller can compare the
  // two.
  return { ...bundle, attachments, splits: bundle.splits.map(pruned), messages: bundle.messages.map(pruned) }
}

/** Makes a new conversation of an export: all of it or nothing. The workspace's own files stay as they are. */
async function importConversationFromExportData(
  exportData: ReadConversation,
  { signal, onProgress, ...options }: ImportOptions,
): Promise<ImportedConversation> {
  // Workspace and database are taken with no await between them, so that rows and files go to the
  // same workspace even if the user changes it during the import.
  const workspace = useWorkspacesStore().activeWorkspace
  if (!workspace)
    throw new Error('No active workspace')
  const { files } = exportData
  const db = getWorkspaceDb()
  const projectId = await existingProjectId(options.projectId ?? null)
  const whole = toBundle(exportData, { ...options, projectId })
  const bundle = await keepAvailableAttachments(db, whole, files)
  let filesDone = 0
  // The files.get calls cannot miss: keepAvailableAttachments kept just the rows whose fileId is
  // in files.
  const source: AttachmentSource = {
    read: async fileId => new Uint8Array(await files.get(fileId)!.arrayBuffer()),
    async write(fileId, name) {
      // Asked before each file, so that a stop during a long import takes effect at the next one.
      signal?.throwIfAborted()
      await writeWorkspaceFile(fullAttachmentPath(workspace.slug, name), files.get(fileId)!)
      onProgress?.({ filesDone: ++filesDone, files: bundle.attachments.length })
    },
  }
  // The rows are written inside the callback, with the attachments as they were placed. If it
  // throws, the files just placed are removed again.
  const conversation = await withPlacedAttachments(db, workspace.slug, bundle.attachments, source, async (attachments) => {
    // The last chance to stop. A signal that comes once the write has begun is not looked at any
    // more.
    signal?.throwIfAborted()
    return writeConversationBundle(db, { ...bundle, attachments })
  })
  announceConversation(conversation)
  // With three attachments named by the file and one of them available, this is 1 and the missing
  // count is 2.
  const attachments = referencedIds(bundle).size
  // Taken from what was read, not from the bundle: there {VORN_KEY} has already become {
  // VORN_KEY}, and the question whether there were variables would get the wrong answer.
  const texts = exportData.splits.map(({ systemPrompt, extras, messages }) => [systemPrompt, extras, messages.map(({ content }) => content)])
  return {
    ...conversation,
    hadVariables: namesOfVariables(texts).length > 0,
    counts: { chats: bundle.splits.length, messages: bundle.messages.length, attachments, missingAttachments: referencedIds(whole).size - attachments },
  }
}

/** Takes in an exported conversation, archive or JSON. */
export function importConversationFile(file: File, options: ImportOptions): Promise<Result<ImportedConversation>> {
  // Reading happens inside Result.from as well, so a file that cannot be read gives an error
  // result instead of a rejected promise.
  return Result.from(async () => importConversationFromExportData(await readFileBesidePage(file, options.signal), options))
}
