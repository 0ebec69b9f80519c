import type { Ref } from 'vue'
import { ref } from 'vue'

const states = new Map<string, Ref<unknown>>()

/** One reactive value for each key, shared by everyone who asks for it, from its first use until it is cleared. */
export function useKeyedState<T>(key: string, initial: () => T): Ref<T> {
  if (!states.has(key))
    states.set(key, ref(initial()))
  return states.get(key) as Ref<T>
}

export function clearKeyedState(...keys: string[]): void {
  keys.forEach(key => states.delete(key))
}

/** Clears all whose key is a name, a dash and this id, but for the names that are spared. */
export function clearKeyedStatesOf(id: string, spared: readonly string[]): void {
  clearKeyedState(...[...states.keys()].filter(key => key.endsWith(`-${id}`) && !spared.includes(key.slice(0, -id.length - 1))))
}
