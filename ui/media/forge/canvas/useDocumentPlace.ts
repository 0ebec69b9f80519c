import type { Ref } from 'vue'
import { onBeforeUnmount, onMounted } from 'vue'
import { holdInPlace } from '#ui/chat/messages/holdInPlace.ts'
import { pendingChatNavigation } from '#ui/chat/session/chatNavigation.ts'

/** For each canvas that is not on screen the block that is read, counted from the document's beginning, and its place. */
const places = new Map<string, [index: number, top?: number]>()

/** Keeps the place where a canvas is read until its conversation opens again. The function that is answered keeps the place while the document is drawn anew. */
export function useDocumentPlace(splitId: string, list: Readonly<Ref<HTMLElement | null>>): () => void {
  const findTops = () => [...list.value!.querySelectorAll('.prose > *')].map(block => block.getBoundingClientRect().top)
  /** The block at the upper edge; none where the document begins. */
  const findIndex = () => list.value?.scrollTop ? findTops().findLastIndex(top => top <= list.value!.getBoundingClientRect().top) : -1
  const hold = (index = -1, top?: number) => holdInPlace(list.value, () => findTops()[index], top)

  // A search hit or a bookmark leads to the beginning of a document.
  const kept = pendingChatNavigation(splitId) ? undefined : places.get(splitId)
  onMounted(() => hold(...kept ?? []))
  onBeforeUnmount(() => {
    const index = findIndex()
    places.set(splitId, [index, findTops()[index]])
  })
  return () => hold(findIndex())
}
