import { useSplitSubmittingFlag } from '#ui/chat/split/splitState.ts'
import { useStreamingFlag } from '#ui/core/streamingFlag.ts'

/** By split, the working tree in which its agent was last sent to work. */
const trees = new Map<string, string>()

export const noteWorkingTree = (splitId: string, tree: string): void => void trees.set(splitId, tree)

/** Another branch would change all files under the hands of whoever works there. */
export function isAnotherAtWork(splitId: string, tree: string): boolean {
  return [...trees].some(([id, other]) => id !== splitId && other === tree && (useStreamingFlag(id).value || useSplitSubmittingFlag(id).value))
}
