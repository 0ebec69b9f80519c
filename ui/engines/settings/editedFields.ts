import type { Ref } from 'vue'
import type { Result } from '#ui/core/result.ts'
import { computed, ref, watch } from 'vue'

/** Settings as they are being changed. What is stored may change meanwhile, and more may be typed while they are being saved. */
export function useEditedFields<Fields extends object>(read: () => Fields) {
  const fields = ref(read()) as Ref<Fields>
  /** The settings with which the form was filled, so that a change made elsewhere does not look like the user's. */
  const stored = ref(read()) as Ref<Fields>
  const hasChanges = computed(() => JSON.stringify(fields.value) !== JSON.stringify(stored.value))

  function discard(): void {
    stored.value = read()
    fields.value = read()
  }
  watch(read, () => hasChanges.value || discard())

  async function save(send: () => Promise<Result<unknown>>): Promise<Result<unknown>> {
    const sent = { ...fields.value }
    const saved = await send()
    if (saved.isErr)
      return saved
    const typedSince = Object.entries(fields.value).filter(([name, value]) => value !== sent[name as keyof Fields])
    discard()
    Object.assign(fields.value, Object.fromEntries(typedSince))
    return saved
  }

  return { fields, stored, hasChanges, discard, save }
}
