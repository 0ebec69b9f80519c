/*
 * Sends a live context that is still being edited and keeps the outcome as reactive state. One
 * abort controller serves as cancel handle and as running flag: it is set before the request,
 * cleared once the request settles, and aborted when the Vue scope ends.
 */
import type { LiveContextPayload } from '#ui/data/schema/schema.ts'
import type { TextPlaceholder } from '../../liveContexts/placeholders.ts'
import { computed, onScopeDispose, reactive, shallowRef } from 'vue'
import { logError } from '#ui/core/log/log.ts'
import { requestLiveContext } from '../../liveContexts/requestLiveContext.ts'

interface TrialOptions {
  /** Undefined while the live context cannot be sent. */
  payload: () => LiveContextPayload | undefined
  placeholders: () => readonly TextPlaceholder[]
}

/** Tries a live context while it is written, with values for its placeholders. */
export function useLiveContextTrial({ payload, placeholders }: TrialOptions) {
  const values = reactive<Record<string, string>>({})
  // A required value of spaces counts as missing; an optional one may stay empty.
  const canTest = computed(() => Boolean(payload()?.url) && placeholders().every(({ name, required }) => !required || values[name]?.trim()))
  const result = shallowRef<{ text: string, hasFailed: boolean }>()
  const stopper = shallowRef<AbortController>()
  const stop = () => stopper.value?.abort()
  onScopeDispose(stop)

  /** Asks once, as a conversation would. A failure is a result too. */
  async function test(): Promise<void> {
    if (!canTest.value || stopper.value)
      return
    const own = stopper.value = new AbortController()
    result.value = undefined
    try {
      // The values are copied, so typing during the request does not change what is sent.
      const answer = await requestLiveContext({ payload: payload()!, values: { ...values }, signal: own.signal })
      // JSON.stringify gives undefined for undefined, hence the empty text.
      result.value = { text: typeof answer === 'string' ? answer : JSON.stringify(answer, null, 2) ?? '', hasFailed: false }
    }
    catch (error) {
      // A stopped request leaves the result undefined instead of showing an error.
      if (own.signal.aborted)
        return
      logError('Failed to test live context connection', error)
      result.value = { text: error instanceof Error ? error.message : String(error), hasFailed: true }
    }
    finally {
      stopper.value = undefined
    }
  }

  return { values, placeholders: computed(placeholders), canTest, result, isRunning: computed(() => stopper.value !== undefined), test, stop }
}
