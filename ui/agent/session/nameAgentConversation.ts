import type { NamingRequest } from '#ui/chat/send/conversationTitle.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { isLocalAgentId } from '#shared/agents/agentIds.ts'
import { nameUntitledConversation } from '#ui/chat/send/conversationTitle.ts'
import { modelForTask } from '#ui/chat/split/modelForTask.ts'
import { logError } from '#ui/core/log/log.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'

interface AgentNamingRequest extends Omit<NamingRequest, 'findModel'> { agentId?: string | null }

async function findModel({ agentId, chatSplitId }: AgentNamingRequest): Promise<ModelInfo | undefined> {
  // For an agent on a local model, no other model gives the title unless the user has chosen it for titles.
  if (agentId && isLocalAgentId(agentId))
    return (await useModelSquadStore().findValidModelSquadAssignmentByTask('autoTitleGeneration'))?.modelInfo
  const found = await modelForTask(chatSplitId, 'autoTitleGeneration')
  if (found.isOk)
    return found.value
  const registry = useLanguageModelsRegistryStore()
  await registry.loadActiveModel()
  return registry.activeModel && { id: registry.activeModel.id, providerId: registry.activeModel.providerId }
}

/** A coding agent gives no titles, so a model of the user's does, if there is one. */
export async function nameAgentConversation(request: AgentNamingRequest): Promise<void> {
  try {
    await nameUntitledConversation({ ...request, findModel: () => findModel(request) })
  }
  catch (error) {
    logError('[agentMode] A conversation could not be named', error)
  }
}
