/*
 * Builds one request from the lineage of the message that refId names, and streams the answer. The
 * last message of that lineage has a say in the model, context shields and the split's choices
 * shape what is sent, and the new message comes last. Without a refId the lineage is empty.
 */
import type { SplitOneOffRequest } from '../split/splitServices.ts'
import { Result } from '#ui/core/result.ts'
import { useEnvironmentsStore } from '#ui/data/environments/environmentsStore.ts'
import { readingAll } from '#ui/models/call/request/modelParams.ts'
import { useOneOffMessageStreaming } from '#ui/models/call/useOneOffMessageStreaming.ts'
import { contextShieldScopedMessages } from '../request/contextShieldScopedMessages.ts'
import { inTurns } from '../request/inTurns.ts'
import { editedContent } from '../send/editedContent.ts'
import { modelForTask } from '../split/modelForTask.ts'
import { useSplitChoices } from '../split/splitChoices.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'

/** Asks a model something about a message of a split, outside the conversation. */
export async function streamSplitOneOffMessage(
  ids: { chatSplitId: string, conversationId: string },
  { modelSquadTaskType, refId, refText, newMessage, ...call }: SplitOneOffRequest,
): Promise<Result<{ message: string }>> {
  const lineage = refId ? useMessageTree(ids.chatSplitId).collectLineageMessageNodesInTree(refId) : []
  // Asks the model that wrote a persona's message. For any other message the user chooses the model in the composer.
  const model = await modelForTask(ids.chatSplitId, modelSquadTaskType, lineage.at(-1)?.extras?.personaContext ? lineage.at(-1) : undefined)
  if (model.isErr)
    return Result.err(model.error)
  // Puts refText into a copy of the node, so the message in the tree keeps its own text. An empty
  // refText counts as a text, since only undefined means that there is none.
  const { messages } = await contextShieldScopedMessages({
    lineageMessageNodes: refText === undefined
      ? lineage
      : lineage.map(node => node.id === refId ? { ...node, content: editedContent(node.content, refText) } : node),
    combinedEnvVars: useEnvironmentsStore().getCombinedEnvVars(),
    knowledgeStacksContext: useSplitChoices(ids.chatSplitId).chosen,
    splitLanguageModelInfoMetadata: { modelInfo: model.value },
  })
  // The lineage may end with a prompt, and the new message may be one, too. inTurns joins such
  // neighbours: "Hello" and "Shorter" become one message, "Hello\n\nShorter".
  return useOneOffMessageStreaming(ids).streamOneOffMessage({ ...call, messages: inTurns([...messages, newMessage]), modelInfo: readingAll(model.value) })
}
