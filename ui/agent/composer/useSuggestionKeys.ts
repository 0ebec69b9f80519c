/*
 * Turns key presses into moves through a list of suggestions, a choice from it or its closing. The
 * returned boolean tells the caller whether the key was used up or still belongs to the text.
 * Moving changes the selected index, taking reads it, and a new list sets it back to the first
 * item.
 */
import type { ComputedRef, Ref } from 'vue'
import { ref, watch } from 'vue'

interface SuggestionKeys<Item> {
  items: ComputedRef<readonly Item[]>
  isOpen: ComputedRef<boolean>
  choose: (item: Item) => void
  close: () => void
}

/** The keys of a list above the text that is being written, which keeps the focus. */
export function useSuggestionKeys<Item>(
  { items, isOpen, choose, close }: SuggestionKeys<Item>,
): { selectedIndex: Ref<number>, onKey: (event: KeyboardEvent) => boolean } {
  const selectedIndex = ref(0)
  watch(items, () => selectedIndex.value = 0)

  function move(step: number): void {
    const { length } = items.value
    // Adding the length keeps a step up from the first item from going negative: with 3 items, (0
    // - 1 + 3) % 3 is 2, the last one.
    selectedIndex.value = length ? (selectedIndex.value + step + length) % length : 0
  }

  function take(): void {
    const item = items.value[selectedIndex.value]
    if (item !== undefined)
      choose(item)
  }

  return {
    selectedIndex,
    onKey({ key, shiftKey }) {
      if (!isOpen.value)
        return false
      if (key === 'ArrowDown' || key === 'ArrowUp')
        move(key === 'ArrowDown' ? 1 : -1)
      else if ((key === 'Enter' || key === 'Tab') && !shiftKey)
        take()
      else if (key === 'Escape')
        close()
      else
        return false
      return true
    },
  }
}
