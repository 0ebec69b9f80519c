import type { Ref } from 'vue'
import { until } from '@vueuse/core'

interface WaitOptions { timeoutMs?: number, label?: string }

/** Returns an operation that gives the reference's value as soon as there is one, or null after the time-out. */
export function useWaitForRef<T>(reference: Ref<T | null | undefined>, { timeoutMs = 5000 }: WaitOptions = {}): () => Promise<T | null> {
  return async () => await until(reference).toMatch(value => value != null, { timeout: timeoutMs, flush: 'post' }) ?? null
}
