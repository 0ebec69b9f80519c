import type { ShallowRef } from 'vue'
import { useEventListener } from '@vueuse/core'
import { nextTick, onScopeDispose, ref, watch } from 'vue'
import { letGo } from '../messages/holdInPlace.ts'
import { pendingChatNavigation } from '../session/chatNavigation.ts'

/** How long a list stays at its end while its messages are being laid out. */
const INITIAL_FOLLOW_MS = 1200
const NAVIGATION_MS = 3000
const END_TOLERANCE = 24
const STICK_TIMES_MS = [100, 300, 700, 1400, 2200, 2800]
const LEAVING_KEYS = ['ArrowUp', 'PageUp', 'Home', ' ']
/** How much of a list browsers leave behind with each page. */
const PAGE = 0.875

/** Keeps a message list at its end while replies come in, until the user scrolls up, and leaves it alone during a jump to a message. */
export function useChatNavigation(
  splitId: string,
  scrollContainer: Readonly<ShallowRef<HTMLElement | null>>,
  returnToPlace: (list: HTMLElement) => boolean = () => false,
) {
  const isAtTop = ref(true)
  const isAtBottom = ref(true)
  const hasScrollbar = ref(false)
  const shouldScrollToBottomOnStream = ref(true)
  const isNavigating = ref(false)
  let stopSticking = () => {}
  let lastTop = 0
  let navigationTimer: ReturnType<typeof setTimeout> | undefined

  function measure(): void {
    const list = scrollContainer.value
    // A hidden list has no size and no place.
    if (!list?.clientHeight)
      return
    const { scrollTop, scrollHeight, clientHeight } = list
    isAtTop.value = scrollTop <= 0
    isAtBottom.value = scrollHeight - clientHeight - scrollTop <= END_TOLERANCE
    hasScrollbar.value = scrollHeight > clientHeight
    if (!isAtBottom.value && scrollTop < lastTop - 1)
      shouldScrollToBottomOnStream.value = false
    lastTop = scrollTop
  }

  /** Only scrolling to the end makes the list follow replies again: a short list is always at its end, also while the user reads something in it. */
  function noteScrolling(): void {
    measure()
    if (isAtBottom.value)
      shouldScrollToBottomOnStream.value = true
  }

  function scrollNow(behavior: ScrollBehavior = 'auto'): void {
    const list = scrollContainer.value
    if (!list || isNavigating.value)
      return
    const top = Math.max(list.scrollHeight - list.clientHeight, 0)
    if (behavior === 'auto')
      list.scrollTop = top
    else
      list.scrollTo({ top, behavior })
  }

  async function forceScrollToBottom(behavior: ScrollBehavior = 'auto'): Promise<void> {
    letGo(scrollContainer.value)
    // The end of a growing list moves on during the scrolling.
    shouldScrollToBottomOnStream.value = true
    isNavigating.value = false
    await nextTick()
    scrollNow(behavior)
  }

  function stopFollowingBottom(): void {
    shouldScrollToBottomOnStream.value = false
    stopSticking()
  }

  /** Follows everything that changes in the list for a while. */
  function stickToBottomFor(duration = INITIAL_FOLLOW_MS): void {
    const content = scrollContainer.value?.firstElementChild
    stopSticking()
    letGo(scrollContainer.value)
    if (!content)
      return
    shouldScrollToBottomOnStream.value = true
    isNavigating.value = false
    const follow = () => scrollNow()
    const observer = new ResizeObserver(follow)
    observer.observe(content)
    const timers = STICK_TIMES_MS.filter(time => time < duration).map(time => setTimeout(follow, time))
    const stop = () => {
      observer.disconnect()
      timers.forEach(clearTimeout)
      stopSticking = () => {}
    }
    timers.push(setTimeout(stop, duration))
    stopSticking = stop
    follow()
    requestAnimationFrame(() => requestAnimationFrame(follow))
  }

  /** Called when the list may have grown. */
  function maybeScrollToBottom(): void {
    // The search may just have scrolled up to a match; the scroll event is still to come.
    measure()
    if (shouldScrollToBottomOnStream.value)
      scrollNow()
  }

  /** A jump to a message: for a moment nothing else moves the list. */
  function beginNavigation(): void {
    stopFollowingBottom()
    letGo(scrollContainer.value)
    isNavigating.value = true
    clearTimeout(navigationTimer)
    navigationTimer = setTimeout(() => isNavigating.value = false, NAVIGATION_MS)
  }

  /** Begins at a message that was asked for, where the user has left off, or at the end. */
  function beginReading(): void {
    if (pendingChatNavigation(splitId))
      beginNavigation()
    else if (scrollContainer.value && returnToPlace(scrollContainer.value))
      stopFollowingBottom()
    else
      stickToBottomFor()
  }

  watch(scrollContainer, (list, _, onCleanup) => {
    if (!list)
      return
    const leaving = new AbortController()
    const options = { signal: leaving.signal, passive: true }
    list.addEventListener('scroll', noteScrolling, options)
    list.addEventListener('wheel', ({ deltaY }) => deltaY < 0 && stopFollowingBottom(), options)
    // After a press the list stays, as the user may have opened something to read. A click may come from the keyboard.
    for (const press of ['pointerdown', 'click'] as const)
      list.addEventListener(press, ({ button }) => button === 0 && stopFollowingBottom(), options)
    // `beforematch`: a search opens the folded part that holds its match.
    list.addEventListener('beforematch', stopFollowingBottom, options)
    list.addEventListener('keydown', ({ key }) => LEAVING_KEYS.includes(key) && stopFollowingBottom(), options)
    const growth = new ResizeObserver(() => {
      maybeScrollToBottom()
      measure()
    })
    growth.observe(list)
    if (list.firstElementChild)
      growth.observe(list.firstElementChild)
    onCleanup(() => {
      leaving.abort()
      growth.disconnect()
    })
    beginReading()
  }, { flush: 'post', immediate: true })

  /** Turns the pages of the chat also while the user writes in it, unless the field has pages of its own. */
  useEventListener(document, 'keydown', (event) => {
    const { key, target, isComposing, shiftKey, ctrlKey, altKey, metaKey } = event
    const list = scrollContainer.value
    if (!['PageUp', 'PageDown'].includes(key) || isComposing || shiftKey || ctrlKey || altKey || metaKey)
      return
    if (!(target instanceof Element) || target.id !== splitId || target.scrollHeight > target.clientHeight || !list?.clientHeight)
      return
    event.preventDefault()
    letGo(list)
    if (key === 'PageUp')
      stopFollowingBottom()
    list.scrollBy(0, (key === 'PageUp' ? -PAGE : PAGE) * list.clientHeight)
  })

  onScopeDispose(() => {
    stopSticking()
    clearTimeout(navigationTimer)
  })

  return { isAtTop, isAtBottom, hasScrollbar, forceScrollToBottom, stickToBottomFor, beginNavigation, beginReading }
}
