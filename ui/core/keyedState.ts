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
