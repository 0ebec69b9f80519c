import type { NamingRequest } from '#ui/chat/send/conversationTitle.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { chooseTitleModel, nameUntitledConversation } from '#ui/chat/send/conversationTitle.ts'
import { logError } from '#ui/core/log/log.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'

async function findModel(chatSplitId: string): Promise<ModelInfo | undefined> {
  const registry = useLanguageModelsRegistryStore()
  const assigned = await chooseTitleModel(chatSplitId)
  if (!assigned)
    await registry.loadActiveModel()
  return assigned ?? (registry.activeModel ? { id: registry.activeModel.id, providerId: registry.activeModel.providerId } : undefined)
}

/** A coding agent gives no titles, so a model of the user's does, if there is one. */
export async function nameAgentConversation(request: Omit<NamingRequest, 'findModel'>): Promise<void> {
  try {
    await nameUntitledConversation({ ...request, findModel: () => findModel(request.chatSplitId) })
  }
  catch (error) {
    logError('[agentMode] A conversation could not be named', error)
  }
}
