import type { ComputedRef } from 'vue'
import { computedAsync } from '@vueuse/core'
import { computed } from 'vue'
import { useSplit } from '../send/split.ts'
import { useLanguageModelInfoStore } from '../split/languageModelInfoStore.ts'
import { useSplitChoices } from '../split/splitChoices.ts'

/** A persona or a crew is to answer, and neither they nor the split have a model. */
export function useLacksModel(splitId: string): ComputedRef<boolean> {
  const split = useSplit(splitId).sending
  const { chosen } = useSplitChoices(splitId)
  const { languageModelInfo } = useLanguageModelInfoStore(splitId)
  const hasModel = computedAsync(async () => !(chosen.personaInfo || chosen.crewInfo) || (await split.personas.findSpeaker()).hasModel, true)
  return computed(() => !hasModel.value && !languageModelInfo.modelInfo)
}
