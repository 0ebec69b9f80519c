/*
 * Runs the cleanup of live context results on the workspace database after one answered prompt,
 * and checks which rows are left. Four rows are saved: three have one reason each to stay, and the
 * fourth, ofTrial, has none.
 */
import { eq } from 'drizzle-orm'
import { expect, it, onTestFinished } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTextMessages, schemaLiveContextResults, schemaShadowPersonaOutputs, schemaShadowPersonas } from '#ui/data/schema/schema.ts'
import { saveLiveContextResults } from '#ui/data/tools/liveContexts.ts'
import { deleteForgottenResults } from './forgottenResults.ts'

it('deletes what was fetched for nothing that is left, and nothing that a reply or an analysis names', async () => {
  const world = await startChatWorld()
  onTestFinished(() => world.stop())
  const { split } = await world.openNewChat()
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  const { id: replyId, branchParentId: promptId } = split.leafNode!
  const db = getWorkspaceDb()
  // Three rows point to a message that does not exist, so only a list that names their id can keep
  // them. No list names ofPrompt, which stays because its prompt is there.
  await Result.orThrow(saveLiveContextResults([
    { id: 'ofPrompt', messageId: promptId },
    { id: 'ofReply', messageId: 'gone' },
    { id: 'ofAnalysis', messageId: 'gone' },
    { id: 'ofTrial', messageId: 'gone' },
  ]))
  await db.update(schemaConversationTextMessages).set({ liveContextResultsIds: ['ofReply'] }).where(eq(schemaConversationTextMessages.id, replyId))
  const [watcher] = await db.insert(schemaShadowPersonas).values({ name: 'Watcher', personaId: 'p', config: {} as never }).returning()
  await db.insert(schemaShadowPersonaOutputs).values({ conversationId: split.conversationId, shadowPersonaId: watcher!.id, version: 1, content: '', liveContextResultsIds: ['ofAnalysis'] })
  await deleteForgottenResults()
  // The query sets no order, so the ids are sorted before they are compared.
  expect((await db.select().from(schemaLiveContextResults)).map(({ id }) => id).sort()).toEqual(['ofAnalysis', 'ofPrompt', 'ofReply'])
})
