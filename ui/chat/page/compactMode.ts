import type { ComputedRef } from 'vue'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ChatSplit } from '../session/chatSplit.ts'
import { computedAsync } from '@vueuse/core'
import { computed } from 'vue'
import { prettifyModelName } from '#shared/models/prettifyModelName.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { answerOf } from '#ui/core/room.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useShellSidebar } from '#ui/kit/studio/useShellSidebar.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { displayNameOf } from '#ui/models/selector/modelSections.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { firstChosen } from '../split/findChosenModel.ts'
import { nextToAnswer } from '../split/modelForTask.ts'
import { takesOverFrom } from '../split/syncedNeighbours.ts'

/** Whether one split shows at a time, with tabs for the others: where there is no room, or because it is wanted. */
export function useCompactMode(): ComputedRef<boolean> {
  const { isMobile } = useShellSidebar()
  const settings = useSettingsStore()
  return computed(() => isMobile.value || settings.isCompactMode)
}

/** The model that answers a split's next prompt, and that of a persona which comments on the answer by itself. Reads `personaInfo` before it waits, so that another persona is noticed. */
async function findReaders({ id, personaInfo }: ChatSplit): Promise<ModelInfo[]> {
  const [next, persona] = await Promise.all([nextToAnswer(id), personaInfo && answerOf('activePersona')?.(id)])
  const commenting = persona?.isAutoResponder ? firstChosen(persona.modelInfoOverride, persona.partialModelInfo) : undefined
  return [next, commenting].filter(info => info !== undefined)
}

/** The splits that get a split's prompts, too, while they are out of sight. */
export function useUnseenFollowers(splitId: string): ComputedRef<ChatSplit[]> {
  const session = useActiveTextConversationSession()
  const isCompact = useCompactMode()
  return computed(() => isCompact.value ? session.visibleSplits.filter(({ id }) => takesOverFrom(id, splitId)) : [])
}

/** The models that get a split's prompts, too, while their own splits are out of sight. */
export function useUnseenModels(splitId: string): ComputedRef<string> {
  const registry = useLanguageModelsRegistryStore()
  const followers = useUnseenFollowers(splitId)
  const models = computedAsync(async () => (await Promise.all(followers.value.map(findReaders))).flat(), [])
  return computed(() => formatList(models.value.map(({ id, providerId }) => {
    const { model } = registry.findModelAndProvider({ modelId: id, providerId })
    return model ? displayNameOf(model) : prettifyModelName(id)
  })))
}
