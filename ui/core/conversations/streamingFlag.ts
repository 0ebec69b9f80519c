import type { Ref } from 'vue'
import { useKeyedState } from '../keyedState.ts'

/** Whether a model answers for a split, or for whatever else has the id. While it is set a split takes no new prompt. */
export const useStreamingFlag = (id: string): Ref<boolean> => useKeyedState(`is-streaming-message-${id}`, () => false)
