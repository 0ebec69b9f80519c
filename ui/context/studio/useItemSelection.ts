import type { Ref } from 'vue'
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import { computed, shallowRef } from 'vue'
import { isShiftHeld } from '#ui/core/typing/isShiftHeld.ts'

/** What is selected of the library. It outlives a change of the list; what is deleted leaves it. */
export function useItemSelection(items: Ref<ReadonlyMap<string, AttachmentRow>>, listed: Ref<readonly AttachmentRow[]>) {
  const ids = shallowRef<ReadonlySet<string>>(new Set())
  const selected = computed(() => [...ids.value].flatMap(id => items.value.get(id) ?? []))
  let lastId: string | undefined

  /** With Shift, all items from the last one to this one are selected, or deselected, as this one is. */
  function toggle(id: string): void {
    const next = new Set(ids.value)
    const isOn = !next.has(id)
    const ends = isShiftHeld.value ? [lastId, id].map(end => listed.value.findIndex(item => item.id === end)).sort((a, b) => a - b) : []
    const range = ends[0]! >= 0 ? listed.value.slice(ends[0], ends[1]! + 1).map(item => item.id) : [id]
    range.forEach(one => isOn ? next.add(one) : next.delete(one))
    lastId = id
    ids.value = next
  }

  return {
    ids,
    selected,
    toggle,
    choose: (chosen: Iterable<string>) => void (ids.value = new Set(chosen)),
    selectAll: () => void (ids.value = new Set([...ids.value, ...listed.value.map(({ id }) => id)])),
    clear: () => void (ids.value = new Set()),
  }
}
