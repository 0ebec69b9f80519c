import { defineStore } from 'pinia'
import { computed } from 'vue'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useAppearanceStore } from '#ui/kit/appearance/appearanceStore.ts'
import { createOpening } from './openConversation.ts'
import { createSaving } from './saveConversation.ts'
import { createSessionState } from './sessionState.ts'
import { createSplits } from './splits.ts'
import { createTakingBack } from './takeBackConversation.ts'

/** The one conversation on screen, its splits side by side, and whether they are stored yet. */
export const useActiveTextConversationSession = defineStore('activeTextConversationSession', () => {
  const state = createSessionState()
  const { activeConversation, availableSplits, promptHolds, arrival, kind, visibleSplits } = state
  const { makeSplit, ...splits } = createSplits(state)
  const opening = createOpening(state, { makeSplit, ...splits })
  /** Whether the kind of the conversation allows another split now. */
  const mayAddSplit = computed(() => kind.value?.mayAddSplit?.() ?? true)

  return {
    activeConversation,
    availableSplits,
    promptHolds,
    arrival,
    visibleSplits,
    isForgeCanvasSession: computed(() => activeConversation.value.isForgeCanvas),
    isPersonaModeSession: computed(() => activeConversation.value.isPersonaMode),
    isCrewSession: computed(() => activeConversation.value.isCrewSession),
    isAgentModeSession: computed(() => activeConversation.value.isAgentMode),
    isImageStudioSession: computed(() => activeConversation.value.isImageStudioSession),
    mayAddSplit,
    ...opening,
    ...splits,
    /** Adds a split to the conversation that the user has just asked for, also before it shows. Answers its only split where no other is allowed. */
    async addNewSplit(options?: Parameters<typeof splits.addNewSplit>[0]) {
      while (arrival.value)
        await arrival.value
      return mayAddSplit.value ? splits.addNewSplit(options) : availableSplits.value[0]!
    },
    saveActiveConversation: createSaving(state, opening.untilInherited),
    takeBackConversation: createTakingBack(state),
    async unVapourizeSession(conversationId: string) {
      const conversation = activeConversation.value
      // At once: a user who leaves the conversation now must find it again.
      conversation.isVapor = false
      const projects = useConversationTextProjectsStore()
      const converted = await projects.convertConversationText(conversationId, null)
      if (converted.isOk) {
        useAppearanceStore().switchToNormalMode()
        await projects.insertConversationTextInProjectTree(converted.value)
      }
      else {
        conversation.isVapor = true
      }
      return converted
    },
  }
})
