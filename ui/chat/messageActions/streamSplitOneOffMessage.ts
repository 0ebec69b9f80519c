import type { SplitOneOffRequest } from '#ui/chat/split/splitServices.ts'
import { editedContent } from '#ui/chat/messages/editing/editedContent.ts'
import { contextShieldScopedMessages } from '#ui/chat/request/contextShieldScopedMessages.ts'
import { modelForTask } from '#ui/chat/split/modelForTask.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { useEnvironmentsStore } from '#ui/core/environments/environmentsStore.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { useAppToast } from '#ui/core/toast.ts'
import { readingAll } from '#ui/models/call/modelParams.ts'
import { useOneOffMessageStreaming } from '#ui/models/call/useOneOffMessageStreaming.ts'

/** Asks a model something about a message of a split, outside the conversation. */
export async function streamSplitOneOffMessage(ids: { chatSplitId: string, conversationId: string }, { modelSquadTaskType, refId, refText, newMessage, ...call }: SplitOneOffRequest): Promise<Result<{ message: string }>> {
  const modelInfo = await modelForTask(ids.chatSplitId, modelSquadTaskType)
  if (!modelInfo) {
    useAppToast().add({ severity: 'error', summary: t('message.noModelSelectedErrorMessage.summary'), detail: t('message.noModelSelectedErrorMessage.detail'), life: 5000 })
    return Result.err(new Error('Missing required streaming data'))
  }
  const lineage = refId ? useMessageTree(ids.chatSplitId).collectLineageMessageNodesInTree(refId) : []
  const { messages } = await contextShieldScopedMessages({
    lineageMessageNodes: refText === undefined ? lineage : lineage.map(node => node.id === refId ? { ...node, content: editedContent(node.content, refText) } : node),
    combinedEnvVars: useEnvironmentsStore().getCombinedEnvVars(),
    knowledgeStacksContext: useSplitChoices(ids.chatSplitId).chosen,
  })
  return useOneOffMessageStreaming(ids).streamOneOffMessage({ ...call, messages: [...messages, newMessage], modelInfo: readingAll(modelInfo) })
}
