/*
 * Finds and removes references to attachments inside JSON list columns, with the work done in SQL.
 * One condition, `refersTo`, picks the rows for both reading and removal, and `without` builds the
 * shortened list for an update. Removals take either a list of ids for the whole table or one id
 * for a single row, and return the changed rows. Personas go their own way because their versions
 * hold the same kind of list.
 */
import type { SQL } from 'drizzle-orm'
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core'
import type { ConversationTextChatSplitRow, ConversationTextMessageRow, ConversationTextProjectRow, PersonaRow } from '../schema/schema.ts'
import { and, eq, sql } from 'drizzle-orm'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaConversationTextMessages as messages, schemaPersonas as personas, schemaPersonaVersions as personaVersions, schemaConversationTextProjects as projects, schemaConversationTextChatSplits as splits } from '../schema/schema.ts'

/** Lists of chosen attachments, as splits, messages, projects and personas keep them: [{ id, … }]. */

// Old files hold columns with the text "undefined"; they count as empty.
const entriesOf = (column: SQLiteColumn) => sql`json_each(CASE WHEN json_valid(${column}) THEN ${column} END)`
/**
 * `fullkey` is the path of an entry, so the second one is looked up at `$[1].id`. The ids travel
 * as one JSON parameter, however many there are. An entry without an id yields NULL here, not
 * false.
 */
const isNamed = (column: SQLiteColumn, ids: string[]) => sql`json_extract(${column}, fullkey || '.id') IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`
const refersTo = (column: SQLiteColumn, ids: string[]) => sql`EXISTS (SELECT 1 FROM ${entriesOf(column)} WHERE ${isNamed(column, ids)})`

/** The list without those references, the others in their order. Read and written in one statement. */
function without(column: SQLiteColumn, ids: string[]): SQL {
  // The `coalesce` keeps entries without an id, which NULL would otherwise filter out.
  // `json(entry)` keeps each entry an object instead of a quoted string. Removing `a` from
  // `[{"id":"a"},{"id":"b"}]` leaves `[{"id":"b"}]`; removing the last entry leaves `[]`, not
  // NULL.
  return sql`(SELECT json_group_array(json(entry)) FROM (
    SELECT ${column} -> fullkey AS entry FROM ${entriesOf(column)} WHERE NOT coalesce(${isNamed(column, ids)}, 0) ORDER BY key
  ))`
}

export function fetchMessagesWithAttachment(attachmentId: string): Promise<ConversationTextMessageRow[]> {
  return getWorkspaceDb().select().from(messages).where(refersTo(messages.attachments, [attachmentId]))
}
export function fetchProjectsWithAttachment(attachmentId: string): Promise<ConversationTextProjectRow[]> {
  return getWorkspaceDb().select().from(projects).where(refersTo(projects.attachments, [attachmentId]))
}
export function fetchPersonasWithAttachment(attachmentId: string): Promise<PersonaRow[]> {
  return getWorkspaceDb().select().from(personas).where(refersTo(personas.partialSelectableAttachments, [attachmentId]))
}

function removeFrom<T extends typeof splits | typeof messages | typeof projects>(table: T, ids: string[], rowId?: string) {
  // Without `refersTo` every row would be rewritten and returned, and empty columns would turn
  // into `[]`. An undefined part is ignored by `and`, so no `rowId` means the whole table.
  const holders = and(refersTo(table.attachments, ids), rowId === undefined ? undefined : eq(table.id, rowId))
  // The casts only satisfy the type checker; the update goes to the table that was passed in.
  return getWorkspaceDb().update(table as typeof splits).set({ attachments: without(table.attachments, ids) }).where(holders).returning() as unknown as Promise<
    T['$inferSelect'][]
  >
}

export const removeAttachmentsFromChatSplits = (ids: string[]): Promise<ConversationTextChatSplitRow[]> => removeFrom(splits, ids)
export const removeAttachmentsFromMessages = (ids: string[]): Promise<ConversationTextMessageRow[]> => removeFrom(messages, ids)
export const removeAttachmentsFromProjects = (ids: string[]): Promise<ConversationTextProjectRow[]> => removeFrom(projects, ids)

export function removeAttachmentFromChatSplit(splitId: string, attachmentId: string): Promise<ConversationTextChatSplitRow[]> {
  return removeFrom(splits, [attachmentId], splitId)
}
export function removeAttachmentFromMessage(messageId: string, attachmentId: string): Promise<ConversationTextMessageRow[]> {
  return removeFrom(messages, [attachmentId], messageId)
}
export function removeAttachmentFromProject(projectId: string, attachmentId: string): Promise<ConversationTextProjectRow[]> {
  return removeFrom(projects, [attachmentId], projectId)
}

/** A persona's versions would bring the references back. */
async function removeFromPersonas(ids: string[], personaId?: string): Promise<PersonaRow[]> {
  const db = getWorkspaceDb()
  const [own, ofVersions] = [personas.partialSelectableAttachments, personaVersions.partialSelectableAttachments]
  // Leaving out `personaId` drops the condition, and both updates then cover all personas.
  const isMeant = (id: typeof personas.id | typeof personaVersions.personaId) => personaId === undefined ? undefined : eq(id, personaId)
  const [changed] = await db.batch([
    db.update(personas).set({ partialSelectableAttachments: without(own, ids) }).where(and(refersTo(own, ids), isMeant(personas.id))).returning(),
    db.update(personaVersions).set({ partialSelectableAttachments: without(ofVersions, ids) }).where(
      and(refersTo(ofVersions, ids), isMeant(personaVersions.personaId)),
    ),
  ])
  // Only rows of the personas table are returned. A persona whose versions alone held the
  // reference is cleaned there but missing from this list.
  return changed
}

export const removeAttachmentsFromPersonas = (ids: string[]): Promise<PersonaRow[]> => removeFromPersonas(ids)
export const removeAttachmentFromPersona = (personaId: string, attachmentId: string): Promise<PersonaRow[]> => removeFromPersonas([attachmentId], personaId)
