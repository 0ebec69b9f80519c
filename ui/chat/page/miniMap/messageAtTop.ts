import type { Ref } from 'vue'
import { useEventListener, useThrottleFn } from '@vueuse/core'
import { ref } from 'vue'

/** A single line may lie in the gap between two messages. */
const READING_LINES = [96, 128]
/** A reply that grows scrolls with every frame, and each look makes the browser lay out the page. */
const LOOK_EVERY_MS = 200

/** The message that the user reads: the one under a line near the upper edge of the list. */
export function useMessageAtTop(list: Ref<HTMLElement | null>, onScroll: () => void): Ref<string | undefined> {
  const messageId = ref<string>()

  const look = useThrottleFn(() => {
    const { left, top, width } = list.value?.getBoundingClientRect() ?? new DOMRect()
    const found = READING_LINES.flatMap(line => document.elementsFromPoint(left + width / 2, top + line))
      .map(element => element.closest('[id^="message-"]'))
      .find(Boolean)
    messageId.value = found?.id.slice('message-'.length) ?? messageId.value
  }, LOOK_EVERY_MS, true)

  useEventListener(list, 'scroll', () => {
    onScroll()
    void look()
  }, { passive: true })
  return messageId
}
