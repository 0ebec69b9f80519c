/*
 * Decides for each item whether its picture may be drawn. Scroll events keep isScrolling true
 * until 150 ms pass without another; the watcher then records the ids in view, and the returned
 * function looks items up among them.
 */
import type { Ref } from 'vue'
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import { useEventListener, useTimeoutFn } from '@vueuse/core'
import { ref, shallowRef, watch } from 'vue'
import { isPicture } from '../attachments/useAttachmentPicture.ts'
import { webPicturesOf } from '../attachments/webPictures.ts'

const REST_MS = 150

export const hasPicture = (item: AttachmentRow): boolean => isPicture(item) || webPicturesOf(item).length > 0

/** Tells whether an item's picture may be drawn. Pictures that only pass by are not read: scrolling would read the whole library. */
export function useRestingPictures(scroller: Ref<HTMLElement | null>, itemsInView: () => AttachmentRow[]): (item: AttachmentRow) => boolean {
  const isScrolling = ref(false)
  const { start: awaitRest } = useTimeoutFn(() => (isScrolling.value = false), REST_MS, { immediate: false })
  useEventListener(scroller, 'scroll', () => {
    isScrolling.value = true
    awaitRest()
  }, { passive: true })
  const rested = shallowRef<ReadonlySet<string>>(new Set())
  // Without isScrolling as a source, a view that changed during the scroll would stay unrecorded
  // once it rests.
  watch([itemsInView, isScrolling], ([items]) => {
    if (!isScrolling.value)
      rested.value = new Set(items.map(({ id }) => id))
  }, { immediate: true })
  // Items without a picture have nothing to read, so they need not wait.
  return item => rested.value.has(item.id) || !hasPicture(item)
}
