import type { PersonaAnswers } from './personas/personaAnswers.ts'
import { reactive } from 'vue'
import { defineScopedStore } from '#ui/chat/split/scopedStore.ts'
import { useContextShield } from './contextShield.ts'
import { useEditedBranches } from './editedBranches.ts'
import { usePersonaSends } from './personas/usePersonaSends.ts'
import { createSplitSending } from './splitSending.ts'
import { useTurnstileSteps } from './turnstileSteps.ts'

/** All that a chat can do, put together once for each split. Screens only use it. */
export const useSplit = defineScopedStore((splitId) => {
  // Personas take prompts over, and send them the same way.
  const sending = reactive(createSplitSending(splitId, (): PersonaAnswers => personas))
  const shield = useContextShield(sending)
  const personas = usePersonaSends(splitId, sending, shield.shieldMessage)
  const branches = useEditedBranches(sending)
  return { sending, shield, personas, branches, steps: useTurnstileSteps(splitId, { split: sending, branches, personas, shieldMessage: shield.shieldMessage }) }
})

export type Split = ReturnType<typeof useSplit>
