import type { SplitSending } from './splitSending.ts'
import { useSplit } from './split.ts'

/** What a split can send, for screens that need no more of it. */
export const useSplitSending = (splitId: string): SplitSending => useSplit(splitId).sending
