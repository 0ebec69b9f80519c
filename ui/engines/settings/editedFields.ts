import type { Ref } from 'vue'
import { computed, ref, watch } from 'vue'

/** Settings as they are being changed. What is stored may change meanwhile, and more may be typed while they are being saved. */
export function useEditedFields<Fields extends object>(read: () => Fields) {
  const fields = ref(read()) as Ref<Fields>
  /** So that a change made elsewhere does not look like one made here. */
  const stored = ref(read()) as Ref<Fields>
  const hasChanges = computed(() => JSON.stringify(fields.value) !== JSON.stringify(stored.value))

  function discard(): void {
    stored.value = read()
    fields.value = read()
  }
  watch(read, () => hasChanges.value || discard())

  /** Saves by `send`, which answers whether that went well. */
  async function save(send: () => Promise<boolean>): Promise<boolean> {
    const sent = { ...fields.value }
    if (!await send())
      return false
    const typedSince = Object.entries(fields.value).filter(([name, value]) => value !== sent[name as keyof Fields])
    discard()
    Object.assign(fields.value, Object.fromEntries(typedSince))
    return true
  }

  return { fields, stored, hasChanges, discard, save }
}
