import { lastAttended } from './attention.ts'

/** Within this time dialogs, menus and some pages move the focus themselves. */
const SETTLING_MS = 120
const KEPT_STOPS = 30
/** Within this time a second Enter still means the button that the first one has pressed. */
const SECOND_PRESS_MS = 500
const MODIFIER_KEYS = ['Control', 'Shift', 'Alt', 'Meta']
const DIALOG = '[role=dialog], [role=alertdialog]'
/** The control kit gives the focus to the list of notices when one of them is closed. */
const NOTICES = 'ol[data-slot=viewport]'
/** What has the focus when no control has it. */
const NOTHING = `body, ${DIALOG}, ${NOTICES}`
const FOCUSABLE = 'a[href], button, input, textarea, select, summary, [contenteditable=true], [tabindex]'

interface Stop {
  element: HTMLElement
  /** Where the element stood, from the inside out. */
  places: { parent: Element, index: number }[]
}

function isThere(element: HTMLElement) {
  return element.isConnected && element.checkVisibility({ visibilityProperty: true }) && !element.matches(':disabled, [inert] *')
}

function placesOf(element: Element): Stop['places'] {
  const places: Stop['places'] = []
  // Stops at a dialog or notice, since nothing beside it belongs to it, and below `#app`: in the whole window the focus would begin at the top again.
  for (
    let child = element, parent = child.parentElement;
    parent && !parent.matches(`body, #app, ${NOTICES}`) && !child.matches(DIALOG);
    child = parent, parent = child.parentElement
  )
    places.push({ parent, index: Array.prototype.indexOf.call(parent.children, child) })
  return places
}

/** What can have the focus behind an old place, else the nearest before it. */
function besideOldPlace({ element, places }: Stop): HTMLElement | undefined {
  // Of a tree's rows only one is reached by Tab; the others are as good.
  const isStop = (other: HTMLElement) => (other.tabIndex >= 0 || (other.role !== null && other.role === element.role)) && isThere(other)
  for (const { parent, index } of places.filter(({ parent }) => parent.isConnected)) {
    const stops = [...parent.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(isStop)
    const follower = parent.children[index]
    const isBefore = (stop: HTMLElement) => !follower || Boolean(follower.compareDocumentPosition(stop) & Node.DOCUMENT_POSITION_PRECEDING)
    const next = stops.find(stop => !isBefore(stop)) ?? stops.at(-1)
    if (next)
      return next
  }
  return undefined
}

/**
 * On a new page the focus goes to the field for a prompt, of several chats to that of the one that was used last, else to the setting that
 * the user has looked for, or to the heading, which tells a screen reader's user where they are.
 */
export function beginningOfPage(): HTMLElement | undefined {
  const field = lastAttended([...document.querySelectorAll<HTMLElement>('[data-composer]')].filter(isThere))
  const found = document.querySelector<HTMLElement>('[data-settings-search-active]')
  const [page, setting] = found?.dataset.settingsSearchId?.split('.') ?? []
  // "usage.usage" is no single setting but the whole page, which begins at its heading.
  const start = found && page !== setting ? found : document.querySelector<HTMLElement>('main h1')
  start?.setAttribute('tabindex', '-1')
  return field ?? start ?? undefined
}

/** Whether the user's last press was Enter. */
let hasEntered = false

function notePress(event: Event): void {
  if (!(event instanceof KeyboardEvent && MODIFIER_KEYS.includes(event.key)))
    hasEntered = event instanceof KeyboardEvent && event.key === 'Enter'
}

/** Gives the focus to what the user has not gone to. In a prompt, a second Enter would send a draft or allow an agent's request. */
export function leadTo(element: HTMLElement | null | undefined): void {
  element?.focus()
  if (!hasEntered || !element?.matches('[data-composer]'))
    return
  const guard = new AbortController()
  const options = { capture: true, signal: guard.signal }
  setTimeout(() => guard.abort(), SECOND_PRESS_MS)
  window.addEventListener('input', () => guard.abort(), options)
  window.addEventListener('keydown', (event) => {
    if (MODIFIER_KEYS.includes(event.key))
      return
    if (event.key !== 'Enter' || event.target !== element)
      return guard.abort()
    event.preventDefault()
    event.stopImmediatePropagation()
  }, options)
}

/**
 * Most actions take away what had the focus: the field of an edit, a deleted message, a whole page.
 * Whoever uses the keyboard goes on beside it, and not at the top of the window.
 */
export function keepFocus(): void {
  /** The elements that have had the focus, all of one page, the newest last. */
  let stops: Stop[] = []
  let path = ''
  let isPointing = true
  let waiting: ReturnType<typeof setTimeout> | undefined

  const noteInput = (event: Event) => {
    // What a screen reader presses comes as a click alone.
    if (event.type !== 'click' || (event.isTrusted && (event as MouseEvent).detail === 0))
      isPointing = event.type === 'pointerdown'
  }
  for (const type of ['keydown', 'pointerdown', 'click'])
    window.addEventListener(type, noteInput, { capture: true })

  for (const type of ['keydown', 'pointerdown'])
    window.addEventListener(type, notePress, { capture: true })

  window.addEventListener('focusin', ({ target }) => {
    if (!(target instanceof HTMLElement) || target.matches(NOTHING))
      return
    if (path !== location.pathname)
      stops = []
    path = location.pathname
    stops = [...stops.filter(({ element }) => element !== target), { element: target, places: placesOf(target) }].slice(-KEPT_STOPS)
  })

  function isLost(): boolean {
    if (!document.activeElement?.matches(NOTHING))
      return false
    if (isPointing) {
      // A user with a pointer looks for no focus, and may have selected text by the time of the next key.
      stops = []
      path = location.pathname
    }
    const last = stops.at(-1)
    // A user may go to the notices on purpose, by F8.
    const isNewPage = path !== location.pathname && !document.activeElement.matches(NOTICES)
    return isNewPage || (last !== undefined && !isThere(last.element))
  }

  function findNext(): HTMLElement | undefined {
    const region = document.activeElement!.closest(DIALOG) ?? document.body
    for (const stop of path === location.pathname ? stops.toReversed() : []) {
      // When the whole page was replaced, as by a lock, the new one counts as another page. So does a conversation that comes after its address, where the prompt of the former one had the focus.
      if (stop.element.closest('main')?.isConnected === false || (!stop.element.isConnected && stop.element.matches('[data-composer]')))
        break
      const next = isThere(stop.element) ? stop.element : stop.element.isConnected ? undefined : besideOldPlace(stop)
      if (next && region.contains(next))
        return next
    }
    // An open dialog keeps the focus.
    return region === document.body ? beginningOfPage() : undefined
  }

  new MutationObserver(() => {
    if (isLost()) {
      waiting ??= setTimeout(() => {
        waiting = undefined
        if (isLost())
          leadTo(findNext())
      }, SETTLING_MS)
    }
  }).observe(document.body, { childList: true, subtree: true, attributeFilter: ['disabled'] })
}
