import type { Ref } from 'vue'
import { useEventListener } from '@vueuse/core'
import { ref } from 'vue'

const READING_LINE = 96

/** The message that one reads: the one under a line near the upper edge of the list. */
export function useMessageAtTop(list: Ref<HTMLElement | null>, onScroll: () => void): Ref<string | undefined> {
  const messageId = ref<string>()
  let frame = 0

  function look(): void {
    frame = 0
    const { left, top, width } = list.value?.getBoundingClientRect() ?? new DOMRect()
    const found = document.elementsFromPoint(left + width / 2, top + READING_LINE).map(element => element.closest('[id^="message-"]')).find(Boolean)
    // Between two messages the last one counts.
    messageId.value = found?.id.slice('message-'.length) ?? messageId.value
  }

  useEventListener(list, 'scroll', () => {
    onScroll()
    frame ||= requestAnimationFrame(look)
  }, { passive: true })
  return messageId
}
