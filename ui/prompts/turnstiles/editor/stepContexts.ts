import type { SplitChoices } from '#ui/chat/split/splitChoices.ts'
import type { StepContext, StepDraft } from './stepDraft.ts'
import { effectScope, onScopeDispose, watch } from 'vue'
import { cleanupSplitState } from '#ui/chat/session/splitState.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { isChoosingFor } from '#ui/context/selector/choosing.ts'
import { useDynamicSelection } from '#ui/context/selector/dynamicSelection.ts'
import { useSplitAttachmentsStore } from '#ui/context/store/splitAttachmentsStore.ts'
import { copyRecord } from '#ui/core/json.ts'
import { hasDynamicSelection, normalizeDynamicSelection } from '#ui/data/projects/dynamicSelection.ts'

const CHOICES = {
  attachments: 'partialSelectableAttachments',
  rtdInfo: 'partialRTDInfo',
  toolsetsInfo: 'partialToolsetsInfo',
  liveContextsInfo: 'partialLiveContextsInfo',
} as const

/**
 * Lets the composer's pickers choose for steps: they write under a step's id, and the step follows.
 * It does so until the editor goes, also for files that are still being read when another step is open.
 */
export function useStepContexts(change: (stepId: string, context: Partial<StepContext>) => void) {
  const opened = new Map<string, () => void>()

  function open(step: StepDraft): void {
    if (opened.has(step.id))
      return
    const choices = useSplitChoices(step.id)
    const dynamic = useDynamicSelection(step.id)
    // After a visit to the library, the choice is newer than the step.
    if (!choices.wasChosen('attachments')) {
      for (const [choice, field] of Object.entries(CHOICES) as [keyof typeof CHOICES, keyof StepContext][])
        void choices.load(choice, copyRecord(step[field]) as SplitChoices[typeof choice])
      void dynamic.choose(normalizeDynamicSelection(step.partialAttachmentsStudioDynamicSelection))
    }
    const scope = effectScope(true)
    scope.run(() => {
      watch(
        () => Object.fromEntries(Object.entries(CHOICES).map(([choice, field]) => [field, copyRecord(choices.chosen[choice as keyof typeof CHOICES])])),
        context => change(step.id, context),
        { immediate: true, flush: 'sync' },
      )
      watch(
        () => dynamic.selection,
        selection => change(step.id, { partialAttachmentsStudioDynamicSelection: hasDynamicSelection(selection) ? copyRecord(selection) : null }),
        { immediate: true, flush: 'sync' },
      )
    })
    opened.set(step.id, () => {
      scope.stop()
      if (!isChoosingFor(step.id))
        cleanupSplitState({ chatSplitId: step.id })
    })
  }

  function closeAll(): void {
    opened.forEach(close => close())
    opened.clear()
  }
  onScopeDispose(closeAll)

  return {
    open,
    closeAll,
    /** Waits for files that are still being read, to save them too. */
    untilArrived: () => Promise.all([...opened.keys()].map(id => useSplitAttachmentsStore(id).attachmentsStore.untilArrived())),
  }
}
