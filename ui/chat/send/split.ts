import { reactive } from 'vue'
import { defineScopedStore } from '../split/scopedStore.ts'
import { useContextShield } from './contextShield.ts'
import { useEditedBranches } from './editedBranches.ts'
import { usePersonaSends } from './personas/usePersonaSends.ts'
import { createSplitSending } from './splitSending.ts'
import { createSplitSubmission } from './splitSubmission.ts'
import { useTurnstileSteps } from './turnstileSteps.ts'

/** All that a chat can do, put together once for each split. Screens only use it. */
export const useSplit = defineScopedStore((splitId) => {
  // Each layer knows only those before it: the model's replies, who speaks in the split, and what the composer sends.
  const replying = reactive(createSplitSending(splitId))
  const shield = useContextShield(replying)
  const personas = usePersonaSends(replying, shield.shieldMessage)
  const sending = reactive(Object.assign(replying, createSplitSubmission(replying, personas), { personas }))
  const branches = useEditedBranches(sending)
  return { sending, shield, personas, branches, steps: useTurnstileSteps(splitId, { split: sending, branches, personas, shieldMessage: shield.shieldMessage }) }
})

export type Split = ReturnType<typeof useSplit>
