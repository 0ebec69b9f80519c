import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import type { ConversationTextChatSplitRow, ShadowPersonaOutputRow } from '../schema/schema.ts'
import { inArray } from 'drizzle-orm'
import { t } from '#ui/core/i18n/i18n.ts'
import { folderName } from '#ui/core/texts/folderName.ts'
import { schemaAttachmentsStudioFolders, schemaCrews, schemaKnowledgeStacks, schemaLiveContexts, schemaShadowPersonas, schemaToolsets } from '../schema/schema.ts'

type Split = Pick<ConversationTextChatSplitRow, 'toolsetsInfo' | 'knowledgeStacksInfo' | 'liveContextsInfo' | 'crewInfo' | 'extras'>

const librarySelection = ({ extras }: Split) => extras?.attachmentsStudioDynamicSelection

/** Where the names of chosen things stand, and where a split keeps their ids. The user is told of a missing persona when the chat opens. */
const CHOSEN = [
  { table: schemaKnowledgeStacks, name: schemaKnowledgeStacks.title, idsOf: ({ knowledgeStacksInfo }: Split) => knowledgeStacksInfo?.knowledgeStackIds },
  { table: schemaToolsets, name: schemaToolsets.name, idsOf: ({ toolsetsInfo }: Split) => toolsetsInfo?.toolsetIds },
  { table: schemaLiveContexts, name: schemaLiveContexts.name, idsOf: ({ liveContextsInfo }: Split) => liveContextsInfo?.liveContextIds },
  { table: schemaCrews, name: schemaCrews.name, idsOf: ({ crewInfo }: Split) => crewInfo ? [crewInfo.id] : [] },
  { table: schemaAttachmentsStudioFolders, name: schemaAttachmentsStudioFolders.name, idsOf: (split: Split) => librarySelection(split)?.folderIds },
]

type Named = typeof CHOSEN[number]['table'] | typeof schemaShadowPersonas

/** The names of chosen things that only this workspace has. */
async function namesMissingThere(
  table: Named,
  name: typeof CHOSEN[number]['name'] | typeof schemaShadowPersonas.name,
  ids: readonly string[],
  here: WorkspaceDatabase,
  there: WorkspaceDatabase,
): Promise<string[]> {
  if (ids.length === 0)
    return []
  const find = (db: WorkspaceDatabase) => db.select({ id: table.id, name }).from(table).where(inArray(table.id, [...ids]))
  // "Misc" has the same id everywhere, but other files, and no copied chat may search it.
  const [chosen, known] = await Promise.all([find(here), table === schemaAttachmentsStudioFolders ? [] : find(there)])
  return chosen.filter(({ id }) => !known.some(row => row.id === id)).map(folderName)
}

/** The names of what chats use here and another workspace does not have. */
export async function namesLeftBehind(splits: readonly Split[], here: WorkspaceDatabase, there: WorkspaceDatabase): Promise<string[]> {
  const names = await Promise.all(
    CHOSEN.map(({ table, name, idsOf }) => namesMissingThere(table, name, splits.flatMap(split => idsOf(split) ?? []), here, there)),
  )
  const hasWholeLibrary = splits.some(split => librarySelection(split)?.includeAllAttachments)
  return [...names.flat(), ...hasWholeLibrary ? [t('noted', { text: t('attachmentsManager.title'), note: t('attachments.dynamicMode.allAttachments') })] : []]
}

/** The names of the shadow personas whose texts cannot go there, because nobody knows them there. */
export function writersLeftBehind(
  outputs: readonly Pick<ShadowPersonaOutputRow, 'shadowPersonaId'>[],
  here: WorkspaceDatabase,
  there: WorkspaceDatabase,
): Promise<string[]> {
  return namesMissingThere(schemaShadowPersonas, schemaShadowPersonas.name, outputs.map(({ shadowPersonaId }) => shadowPersonaId), here, there)
}
