import { promiseTimeout } from '@vueuse/core'
import { glide } from '#ui/core/page/motion.ts'
import { letGo, untilTouched } from '../holdInPlace.ts'

const SPACE_ABOVE = 80
const SCROLL_TIME = 600
const SETTLING_TIME = 50
const LONGEST_FRAME = 2000
/** A message shows its text after a second at the latest. */
const TURNS_UNTIL_TEXTS = 20
const FLASH_TIME = 2400
const FLASH_CLASS = 'text-chat-flash-content-on-navigation'

/** A busy machine may draw nothing for seconds, and a hidden page never does. */
async function untilDrawn(): Promise<void> {
  await Promise.race([new Promise(requestAnimationFrame), promiseTimeout(LONGEST_FRAME)])
  await promiseTimeout(SETTLING_TIME)
}

/** How far the list has to go until the message stands below its upper edge. */
function distanceTo(element: HTMLElement, list: Element): number {
  const top = element.getBoundingClientRect().top - list.getBoundingClientRect().top - SPACE_ABOVE
  return Math.min(Math.max(top, -list.scrollTop), list.scrollHeight - list.clientHeight - list.scrollTop)
}

/** Far from the visible part a message has only a text for screen readers. */
export function findDrawnMessage(messageId: string): HTMLElement | null | undefined {
  return document.getElementById(`message-${messageId}`)?.querySelector<HTMLElement>('article:not(.sr-only)')
}

/** Lets a screen reader go on from a message. Answers whether the message is drawn. */
export function focusMessage(messageId: string): boolean {
  const article = findDrawnMessage(messageId)
  article?.setAttribute('tabindex', '-1')
  article?.focus({ preventScroll: true })
  return Boolean(article)
}

/** Notes whether the user writes, presses a button or moves the focus by keyboard meanwhile, and so should keep the focus. A key that only scrolls does not count. */
function noteInput(): () => boolean {
  const busy = new AbortController()
  const options = { capture: true, signal: busy.signal }
  for (const type of ['pointerdown', 'click', 'input'])
    window.addEventListener(type, () => busy.abort(), options)
  window.addEventListener('keydown', () => {
    const before = document.activeElement
    setTimeout(() => document.activeElement === before || busy.abort())
  }, options)
  return () => {
    const isBusy = busy.signal.aborted
    busy.abort()
    return isBusy
  }
}

/** Begins to scroll to a message, which is drawn once it is near. */
export function approachMessage(messageId: string | null): { element: HTMLElement, list: Element } | undefined {
  const element = messageId ? document.getElementById(`message-${messageId}`) : null
  if (!element)
    return undefined
  const list = element.closest('.overflow-y-thin') ?? document.documentElement
  letGo(list)
  const distance = distanceTo(element, list)
  // Jumps a long way: smooth scrolling would draw every message on it.
  list.scrollBy({ top: distance, behavior: Math.abs(distance) > 3 * list.clientHeight ? 'instant' : glide() })
  return { element, list }
}

/** Scrolls a split's list to one of its messages, marks it for a moment and gives it the focus. Answers whether the message is there. */
export async function scrollToMessage(messageId: string | null, { skipFlash = false } = {}): Promise<boolean> {
  const way = approachMessage(messageId)
  if (!way)
    return false
  const { element, list } = way
  const hasGoneOn = noteInput()
  const touched = untilTouched(list)
  await promiseTimeout(SCROLL_TIME)
  // An editor is there at once: no need to wait for texts.
  const isIncomplete = () => !findDrawnMessage(messageId!) || list.querySelector('.prose:empty')
  for (let turns = skipFlash ? TURNS_UNTIL_TEXTS : 0; turns < TURNS_UNTIL_TEXTS && isIncomplete(); turns++)
    await promiseTimeout(SETTLING_TIME)
  if (!skipFlash) {
    element.classList.add(FLASH_CLASS)
    setTimeout(() => element.classList.remove(FLASH_CLASS), FLASH_TIME)
  }
  // Messages around the wanted one take their real heights only now, and those further up once the list has scrolled for that.
  for (let turns = 0, calmTurns = 0; turns < 20 && calmTurns < 2 && !touched.aborted; turns++) {
    await untilDrawn()
    if (touched.aborted)
      break
    const distance = distanceTo(element, list)
    calmTurns = Math.abs(distance) > 1 ? 0 : calmTurns + 1
    if (calmTurns === 0)
      list.scrollBy({ top: distance, behavior: 'instant' })
  }
  const isBusy = hasGoneOn()
  // The mini map keeps the focus while the user goes from message to message in it.
  if (!skipFlash && !isBusy && !document.activeElement?.closest('[data-keeps-focus]'))
    focusMessage(messageId!)
  return true
}
