import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import type { ConversationTextRow } from '../schema/schema.ts'
import type { ConversationBundle } from './conversationBundle.ts'
import type { WorkspaceTarget } from './withWorkspaceDatabase.ts'
import { eq, sql } from 'drizzle-orm'
import { CONVERSATION_TEXT_TYPE_VAPOR } from '#ui/core/conversations/conversationTypes.ts'
import { generateId } from '#ui/core/generateId.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { fetchConversationTextChatSplitById } from '../conversations/chatSplits.ts'
import { announceConversation } from '../conversations/conversationTexts.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { withoutDynamicSelection } from '../projects/dynamicSelection.ts'
import { ensureProject, existingProjectId } from '../projects/projectRows.ts'
import { schemaBookmarkedEntites, schemaConversationTextChatSplits, schemaConversationTexts } from '../schema/schema.ts'
import { useWorkspacesStore } from '../workspaces/workspacesStore.ts'
import { readConversationBundle, renewConversationBundle, withoutBookmarks, withShadowPersonaOutputs, writeConversationBundle } from './conversationBundle.ts'
import { namesLeftBehind, writersLeftBehind } from './leftBehind.ts'
import { attachmentsBetween, withPlacedAttachments } from './placeAttachments.ts'
import { withWorkspaceDatabase } from './withWorkspaceDatabase.ts'

export interface CopyDetails {
  selectedWorkspaces: WorkspaceTarget[]
  /** A copy is made once, a move each time. */
  action: 'copy' | 'move'
  /** Ends the work; a copy that is half done is removed. */
  signal?: AbortSignal
}

function reporting<T>(message: string, work: () => Promise<T>): Promise<Result<T>> {
  return Result.from(work).then((done) => {
    if (done.isErr && done.error.name !== 'AbortError')
      logError(message, done.error)
    return done
  })
}

async function hasCopy(db: WorkspaceDatabase, originWorkspaceId: string, originConversationId: string): Promise<boolean> {
  const { id, extras } = schemaConversationTexts
  const origin = sql`json_extract(${extras}, '$.originWorkspaceId') = ${originWorkspaceId} AND json_extract(${extras}, '$.originConversationId') = ${originConversationId}`
  return (await db.select({ id }).from(schemaConversationTexts).where(origin).limit(1)).length > 0
}

/** Names the workspaces by what came of their copy. */
export interface CopyOutcome {
  copied: string[]
  /** Workspaces that had a copy already. */
  skipped: string[]
  failed: string[]
  /** Names of what its chats use here and a copy lacks, such as toolsets. */
  leftBehind: string[]
  /** Shadow personas that a workspace does not have, so that their texts are only here. */
  writersLeftBehind: string[]
  /** The ids of its splits and messages in each copy, by those that they have here. */
  copies: { slug: string, newIds: ReadonlyMap<string, string> }[]
  /** Something was written here meanwhile, and no copy has it. */
  hasGrown: boolean
}

/** Copies a conversation into other workspaces. After a move the caller may delete it here only when no copy has failed, nothing was written meanwhile, and no text of a shadow persona is left behind. */
export function copyConversationToWorkspace(conversationId: string, { selectedWorkspaces, action, signal }: CopyDetails): Promise<Result<CopyOutcome>> {
  return reporting('Failed to copy the conversation to workspace', async () => {
    const origin = useWorkspacesStore().activeWorkspace
    if (!origin)
      throw new Error('No active workspace')
    // After a move the caller deletes the source, so an empty list must not pass for a success.
    if (selectedWorkspaces.length === 0)
      throw new Error('No workspace selected')
    const read = async () => {
      const found = await readConversationBundle(getWorkspaceDb(), conversationId)
      return action === 'move' ? withShadowPersonaOutputs(getWorkspaceDb(), found) : found
    }
    const bundle = await read()
    const outcome: CopyOutcome = { copied: [], skipped: [], failed: [], leftBehind: [], writersLeftBehind: [], copies: [], hasGrown: false }
    const copyInto = (workspace: WorkspaceTarget) => withWorkspaceDatabase(workspace, async (db): Promise<'copied' | 'skipped'> => {
      if (action === 'copy' && await hasCopy(db, origin.id, conversationId))
        return 'skipped'
      const copy = renewConversationBundle(
        { ...bundle, splits: bundle.splits.map(split => ({ ...split, extras: split.extras && withoutDynamicSelection(split.extras) })) },
        { projectId: (await ensureProject(undefined, db)).unwrap().id },
      )
      copy.conversation.extras = { ...copy.conversation.extras, originWorkspaceId: origin.id, originConversationId: conversationId }
      // After a move nobody is left in the worktree, so the agent goes on there with what it has not committed.
      if (action === 'move' && selectedWorkspaces.length === 1) {
        for (const [index, split] of copy.splits.entries()) {
          const { workspacePath, extras } = bundle.splits[index]!
          if (split.workspacePath)
            Object.assign(split, { workspacePath, extras: split.extras && { ...split.extras, agentModeGitState: extras?.agentModeGitState } })
        }
      }
      const leftBehind = await namesLeftBehind(bundle.splits, getWorkspaceDb(), db)
      const writers = await writersLeftBehind(bundle.shadowPersonaOutputs, getWorkspaceDb(), db)
      await withPlacedAttachments(db, workspace.slug, copy.attachments, attachmentsBetween(origin.slug, workspace.slug, signal), (attachments) => {
        signal?.throwIfAborted()
        return writeConversationBundle(db, { ...copy, attachments })
      })
      const copied = [...copy.splits, ...copy.messages]
      outcome.copies.push({ slug: workspace.slug, newIds: new Map([...bundle.splits, ...bundle.messages].map(({ id }, index) => [id, copied[index]!.id])) })
      outcome.leftBehind = [...new Set([...outcome.leftBehind, ...leftBehind])]
      outcome.writersLeftBehind = [...new Set([...outcome.writersLeftBehind, ...writers])]
      return 'copied'
    })
    for (const workspace of selectedWorkspaces) {
      const done = await reporting(`Failed to copy the conversation to workspace "${workspace.name}"`, () => copyInto(workspace))
      if (signal?.aborted && done.isErr)
        break
      outcome[done.isOk ? done.value : 'failed'].push(workspace.name)
    }
    const contents = ({ splits, messages, shadowPersonaOutputs }: ConversationBundle) =>
      JSON.stringify([splits.map(({ id }) => id), messages, shadowPersonaOutputs])
    outcome.hasGrown = action === 'move' && contents(await read()) !== contents(bundle)
    return outcome
  })
}

/** A copy of an archived conversation is not archived. Its project may be gone. */
async function placeInTree({ projectId }: ConversationTextRow) {
  return { archivedAt: null, projectId: await existingProjectId(projectId) }
}

/** A second conversation like the first, beside it. */
export function cloneConversation(conversationId: string): Promise<Result<ConversationTextRow>> {
  return reporting('Failed to clone the conversation', async () => {
    const bundle = withoutBookmarks(await readConversationBundle(getWorkspaceDb(), conversationId))
    return announced(await writeConversationBundle(getWorkspaceDb(), renewConversationBundle(bundle, await placeInTree(bundle.conversation))))
  })
}

function announced(conversation: ConversationTextRow): ConversationTextRow {
  announceConversation(conversation)
  return conversation
}

async function conversationIdOf(splitId: string): Promise<string> {
  const split = (await fetchConversationTextChatSplitById(splitId)).unwrap()
  if (!split)
    throw new Error('Chat split not found')
  return split.conversationId
}

/** Keeps the type of the conversation: a chat of a crew, for instance, answers nowhere else. Only a vapor conversation gets none, or it would be gone once the user leaves it. */
export const typeOfSplit = ({ type }: Pick<ConversationTextRow, 'type'>): string | null => type === CONVERSATION_TEXT_TYPE_VAPOR ? null : type

export function copySplitToNewConversation(splitId: string): Promise<Result<ConversationTextRow>> {
  return reporting('Failed to clone the chat split', async () => {
    const bundle = await readConversationBundle(getWorkspaceDb(), await conversationIdOf(splitId), splitId)
    const plain = { type: typeOfSplit(bundle.conversation), extras: null, shadowPersonaSettings: null, ...await placeInTree(bundle.conversation) }
    return announced(await writeConversationBundle(getWorkspaceDb(), renewConversationBundle(withoutBookmarks(bundle), plain)))
  })
}

/** The stored order without the splits that lie elsewhere by now. */
const orderOfOwnSplits = sql`(SELECT json_group_array(value) FROM (
  SELECT value FROM json_each(conversationTexts.chatSplitsOrder)
  WHERE value IN (SELECT id FROM conversationTextChatSplits WHERE conversationId = conversationTexts.id) ORDER BY key
))`

/** Bookmarks lead to the conversation that they name. */
function isBookmarkIn(splitId: string) {
  return sql`${schemaBookmarkedEntites.entityId} = ${splitId} OR ${schemaBookmarkedEntites.entityId} IN (SELECT id FROM conversationTextMessages WHERE chatSplitId = ${splitId})`
}

/** Moves the split itself, with its messages. */
export function moveSplitToNewConversation(splitId: string): Promise<Result<ConversationTextRow>> {
  return reporting('Failed to move the chat split', async () => {
    const db = getWorkspaceDb()
    const { conversation } = await readConversationBundle(db, await conversationIdOf(splitId), splitId)
    const projectId = await existingProjectId(conversation.projectId)
    const id = generateId()
    const [[row]] = await db.batch([
      db.insert(schemaConversationTexts)
        .values({ id, title: conversation.title, projectId, type: typeOfSplit(conversation), chatSplitsOrder: [splitId] })
        .returning(),
      db.update(schemaConversationTextChatSplits).set({ conversationId: id }).where(eq(schemaConversationTextChatSplits.id, splitId)),
      db.update(schemaConversationTexts).set({ chatSplitsOrder: orderOfOwnSplits }).where(eq(schemaConversationTexts.id, conversation.id)),
      db.update(schemaBookmarkedEntites)
        .set({ extras: sql`json_set(${schemaBookmarkedEntites.extras}, '$.conversationId', ${id})` })
        .where(isBookmarkIn(splitId)),
    ])
    return announced(row!)
  })
}
