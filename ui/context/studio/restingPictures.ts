import type { Ref } from 'vue'
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import { useEventListener, useTimeoutFn } from '@vueuse/core'
import { ref, shallowRef, watch } from 'vue'
import { isPicture } from '../attachments/useAttachmentPicture.ts'
import { webPicturesOf } from '../attachments/webPictures.ts'

const REST_MS = 150

export const hasPicture = (item: AttachmentRow): boolean => isPicture(item) || webPicturesOf(item).length > 0

/** Pictures of what only passes by are not read: a scrolled library would read them all. Tells whether an item's may be drawn. */
export function useRestingPictures(scroller: Ref<HTMLElement | null>, itemsInView: () => AttachmentRow[]): (item: AttachmentRow) => boolean {
  const isScrolling = ref(false)
  const { start: awaitRest } = useTimeoutFn(() => (isScrolling.value = false), REST_MS, { immediate: false })
  useEventListener(scroller, 'scroll', () => {
    isScrolling.value = true
    awaitRest()
  }, { passive: true })
  const rested = shallowRef<ReadonlySet<string>>(new Set())
  watch([itemsInView, isScrolling], ([items]) => {
    if (!isScrolling.value)
      rested.value = new Set(items.map(({ id }) => id))
  }, { immediate: true })
  return item => rested.value.has(item.id) || !hasPicture(item)
}
