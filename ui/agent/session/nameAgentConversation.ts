import { chooseTitleModel, generateConversationTitle } from '#ui/chat/send/conversationTitle.ts'
import { logError } from '#ui/core/log/log.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'

type TitleRequest = Omit<Parameters<typeof generateConversationTitle>[0], 'modelInfo'>

/** A coding agent gives no titles, so a model of the user's does, if there is one. */
export async function nameAgentConversation(request: TitleRequest): Promise<void> {
  try {
    const registry = useLanguageModelsRegistryStore()
    const assigned = await chooseTitleModel(request.chatSplitId)
    if (!assigned)
      await registry.loadActiveModel()
    const modelInfo = assigned ?? (registry.activeModel && { id: registry.activeModel.id, providerId: registry.activeModel.providerId })
    if (modelInfo)
      await generateConversationTitle({ ...request, modelInfo })
  }
  catch (error) {
    logError('[agentMode] A conversation could not be named', error)
  }
}
