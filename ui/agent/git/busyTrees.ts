import { shallowReactive } from 'vue'
import { isSplitBusy } from '#ui/chat/session/splitState.ts'

/** By split, the working tree in which its agent was last sent to work. */
const trees = shallowReactive(new Map<string, string>())

export const noteWorkingTree = (splitId: string, tree: string): void => void trees.set(splitId, tree)

/** The splits whose agents work in a tree now. */
export function splitsAtWork(tree: string): string[] {
  return [...trees].filter(([id, other]) => other === tree && isSplitBusy(id)).map(([id]) => id)
}

/** Another branch would change all files under the hands of an agent that works there. */
export const isAnotherAtWork = (splitId: string, tree: string): boolean => splitsAtWork(tree).some(id => id !== splitId)
