/*
 * Loads the activity readers of the footer entries and answers, by entry, what is going on there.
 */
import type { EntryActivity, FooterEntry } from '#ui/core/room.ts'
import { createGlobalState } from '@vueuse/core'
import { shallowReactive } from 'vue'
import { additions } from '#ui/core/room.ts'

/** What goes on in the areas of the program. */
export const useEntryActivities = createGlobalState(() => {
  // Reactive, so a view that asked before a reader had loaded is updated when it arrives.
  const readers = shallowReactive(new Map<string, () => EntryActivity | undefined>())
  for (const { id, activity } of additions('footer'))
    void activity?.().then(loaded => readers.set(id, 'default' in loaded ? loaded.default : loaded))

  return { activityOf: ({ id }: FooterEntry): EntryActivity | undefined => readers.get(id)?.() }
})
