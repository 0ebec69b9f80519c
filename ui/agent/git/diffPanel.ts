import type { Ref } from 'vue'
import { shallowReactive } from 'vue'
import { useKeyedState } from '#ui/core/keyedState.ts'

/** Splits that show the changes of their folder, and have no room for one more split beside them. */
export const crowdedSplitIds = shallowReactive(new Set<string>())

/** Whether the changes of the folder show beside a split, or in its place. */
export function useDiffPanel(splitId: string): Ref<{ isOpen: boolean, isMaximized: boolean }> {
  return useKeyedState(`agentMode-diffPanel-${splitId}`, () => ({ isOpen: false, isMaximized: false }))
}

export function toggleDiffPanel(splitId: string): void {
  const panel = useDiffPanel(splitId)
  panel.value = { isOpen: !panel.value.isOpen, isMaximized: false }
}
