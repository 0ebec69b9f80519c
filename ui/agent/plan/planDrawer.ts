import type { Ref } from 'vue'
import { useKeyedState } from '#ui/core/keyedState.ts'

/** Whether the whole plan shows beside a split. */
export const usePlanDrawer = (splitId: string): Ref<boolean> => useKeyedState(`agentMode-plan-${splitId}`, () => false)
