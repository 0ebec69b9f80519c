/*
 * Prepares a request in which the model searches attachment folders with tools. A context in push
 * mode passes unchanged and one in pull mode is turned into push. Otherwise the selection is
 * cleared of folders that are gone, the attachments of this and earlier messages are gathered, and
 * the context gets tools and a system text that describes the folders. It falls back to push when
 * no folders or attachments remain, or when the model has no tools but attachments are selected.
 */
import type { MiddlewareContext } from '#ui/chat/request/requestContext.ts'
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import type { DynamicAttachmentSelection } from '#ui/data/schema/selections.ts'
import type { FolderMetadataRow } from './folderMetadataRows.ts'
import { withSystemText, withTools } from '#ui/chat/request/requestSteps.ts'
import { selectScopedNodes } from '#ui/chat/request/scopedMessages.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { collectSubfolderIds, fetchAttachmentsStudioFolders } from '#ui/data/attachments/attachmentFolders.ts'
import { fetchAllAttachments, fetchAttachmentsByFolderIds, fetchAttachmentsByIds } from '#ui/data/attachments/attachments.ts'
import { refreshAttachmentsStudioFolderMetadataIfDue } from '#ui/data/attachments/folderSummaries.ts'
import { DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID } from '#ui/data/folders.ts'
import { hasDynamicSelection, normalizeDynamicSelection } from '#ui/data/projects/dynamicSelection.ts'
import { buildAttachmentsPullModePrompt } from '#ui/models/prompts/promptBuilders.ts'
import { createDynamicAttachmentsTools } from './attachmentTools.ts'
import { buildFolderMetadataRows } from './folderMetadataRows.ts'

/**
 * The fallback for failed lookups, which then count as empty.
 */
const noRows = () => []

/** Folders include their subfolders. */
async function resolveDynamicAttachmentIds(
  { selectedAttachmentIds, dynamicSelection }: { selectedAttachmentIds: string[], dynamicSelection: DynamicAttachmentSelection },
): Promise<string[]> {
  const folderIds = (await collectSubfolderIds(dynamicSelection.folderIds)).unwrap(ids => ids, noRows)
  const rows = await (dynamicSelection.includeAllAttachments ? fetchAllAttachments() : fetchAttachmentsByFolderIds(folderIds))
  // The selected ids come first and duplicates are dropped: a and b selected, with b and c found
  // in folders, give a, b, c.
  return [...new Set([...selectedAttachmentIds, ...rows.unwrap(found => found.map(({ id }) => id), noRows)])]
}

/** Attachments whose folder is unknown, as after an import, count to the default one, where the library shows them. */
async function withKnownFolders(rows: readonly AttachmentRow[]): Promise<AttachmentRow[]> {
  // Rows without a folder add nothing to the lookup. The result may also hold subfolders, which
  // does no harm, as it is only asked whether it has an id.
  const known = new Set((await collectSubfolderIds(rows.flatMap(({ folderId }) => folderId ?? []))).unwrap())
  // Copies the rows instead of changing them. Afterwards each row has a folder id, on which the
  // collecting of folder ids further down relies.
  return rows.map(row => ({ ...row, folderId: known.has(row.folderId ?? '') ? row.folderId : DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID }))
}

function describeScope(rows: AttachmentRow[], { includeAllAttachments, folderIds }: DynamicAttachmentSelection, folders: FolderMetadataRow[]): string {
  // Types stand in the order in which they first occur: two documents and a web page give
  // "document:2, webpage:1".
  const typeCounts = [...Map.groupBy(rows, ({ type }) => type)].map(([type, { length }]) => `${type}:${length}`)
  return [
    '<DYNAMIC_ATTACHMENTS_CONTEXT>',
    'mode: dynamic',
    `totalAttachments: ${rows.length}`,
    `typeCounts: ${typeCounts.join(', ')}`,
    `includeAllAttachments: ${includeAllAttachments}`,
    `selectedFolderIds: ${folderIds.join(', ') || 'none'}`,
    `totalFolders: ${folders.length}`,
    'foldersJson:',
    JSON.stringify(folders, null, 2),
    '</DYNAMIC_ATTACHMENTS_CONTEXT>',
  ].join('\n')
}

/** Chats whose user was told that the model cannot look into folders. */
const told = new Set<string>()

function tellWithoutFolders({ modelUsageSourceMetadata: { chatSplitId } }: MiddlewareContext): void {
  // Kept in memory only, so the warning comes once for each chat until the app is loaded anew.
  if (!told.has(chatSplitId))
    useAppToast().add({ severity: 'warn', summary: t('warning'), detail: t('attachments.dynamicNeedsTools') })
  told.add(chatSplitId)
}

/** Sends the selected attachments as they are, without the folders. */
function toPushMode(context: MiddlewareContext): MiddlewareContext {
  // Takes the selection out and sets the mode on copies; the context that was passed in stays as
  // it was.
  const { dynamicSelection: _, ...attachmentsContext } = context.extraContext.attachmentsContext
  return { ...context, extraContext: { ...context.extraContext, attachmentsContext: { ...attachmentsContext, mode: 'push' } } }
}

/** Lets the model look into folders instead of sending along all that they hold. */
export async function collectDynamicAttachments(context: MiddlewareContext): Promise<MiddlewareContext> {
  const { attachmentsContext, splitLanguageModelInfoMetadata } = context.extraContext
  if (attachmentsContext.mode === 'push')
    return context
  if (attachmentsContext.mode === 'pull')
    return toPushMode(context)

  const given = normalizeDynamicSelection(attachmentsContext.dynamicSelection)
  // A selection may still name folders that are gone.
  const known = (await collectSubfolderIds(given.folderIds)).unwrap(ids => ids, () => given.folderIds)
  // The lookup also returns subfolders, but only folders named in the selection are kept: A and B
  // given, with A and its child A1 known, leave A. If the lookup fails, all given folders stay.
  const selection = { ...given, folderIds: given.folderIds.filter(id => known.includes(id)) }
  // The model can still read what came with earlier messages that it gets, although it is not sent again.
  const { nodes } = selectScopedNodes({ ...context.extraContext, lineageMessageNodes: context.lineageMessageNodes })
  // A missing flag counts as selected here. It is set to true because the filter below keeps only
  // references whose flag is set.
  const ofMessages = nodes.flatMap(({ attachments }) =>
    (attachments ?? []).filter(({ isSelected }) => isSelected !== false).map(attachment => ({ ...attachment, isSelected: true })),
  )
  const references = [...attachmentsContext.attachments ?? [], ...ofMessages]
  // The same attachment may come with several messages, but counts once.
  const selectedAttachmentIds = [...new Set(references.filter(({ isSelected }) => isSelected).map(({ id }) => id))]
  // Tests the cleaned selection, so folders that are gone do not count.
  if (!hasDynamicSelection(selection))
    return toPushMode(context)
  // An unknown model, or one whose purpose is not known, counts as one without tools.
  if (splitLanguageModelInfoMetadata.languageModel?.metadata.purpose?.tools !== true) {
    // With nothing selected, push mode would silently send none of what the user chose, so the
    // request fails with a message instead.
    if (selectedAttachmentIds.length === 0)
      throw new Error(t('attachments.dynamicNeedsTools'))
    tellWithoutFolders(context)
    return toPushMode(context)
  }

  const rows = await withKnownFolders(
    (await fetchAttachmentsByIds(await resolveDynamicAttachmentIds({ selectedAttachmentIds, dynamicSelection: selection }))).unwrap(found => found, noRows),
  )
  if (rows.length === 0)
    return toPushMode(context)
  // Attachments may lie in folders that the selection does not name, such as subfolders, or any
  // folder when all attachments are included. Their folders must be described too.
  const folderIds = [...new Set([...selection.folderIds, ...rows.map(({ folderId }) => folderId!)])]
  // Has to end before the folders are fetched, or the description would show the old summaries. It
  // gets no signal, so an abort in the meantime is noticed right after it.
  await refreshAttachmentsStudioFolderMetadataIfDue({ folderIds })
  context.signal.throwIfAborted()
  const folderMetadataRows = (await fetchAttachmentsStudioFolders()).unwrap(folders => buildFolderMetadataRows(folders, folderIds), noRows)

  const readIds: string[] = []
  const tools = createDynamicAttachmentsTools({
    attachments: rows,
    attachmentsPath: attachmentsContext.attachmentsPath,
    folderMetadataRows,
    onMediaRead(id) {
      readIds.push(id)
      // Reports the whole list each time, not just the new id: reading a, b and a again reports a,
      // then a and b, then a and b.
      context.report({ attachments: { readIds: [...new Set(readIds)] } })
    },
  })
  return withSystemText(withTools(context, tools), await buildAttachmentsPullModePrompt(describeScope(rows, selection, folderMetadataRows)))
}
