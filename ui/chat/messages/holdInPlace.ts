/** Texts are drawn a moment after their messages, one by one. */
const SETTLING_TIME = 1000
const endings = new WeakMap<Element, () => void>()

/** Aborted once the user scrolls a list by hand, or does something in it or in the mini map beside it: the program then must not scroll it back. */
export function untilTouched(list: Element): AbortSignal {
  const touched = new AbortController()
  for (const type of ['wheel', 'pointerdown', 'keydown'])
    (list.parentElement ?? list).addEventListener(type, () => touched.abort(), { signal: touched.signal, passive: true })
  return touched.signal
}

/** Call this when a list goes elsewhere on purpose. */
export const letGo = (list: Element | null): void => list ? endings.get(list)?.() : undefined

/** When lines wrap anew, browsers keep in place what was at the list's upper edge when it last moved. Texts that were drawn since then are found by another move. */
function refreshAnchor(list: Element): void {
  const { scrollTop } = list
  list.scrollTop = scrollTop - 1
  list.scrollTop = scrollTop
}

/**
 * Keeps what the user reads or has pressed in its place while the list around it changes, until the list has settled or the
 * user goes on in it. Call this before the change. `findPlace` tells where it is now, or nothing as long as it is not there.
 */
export function holdInPlace(element: Element | null, findPlace: () => number | undefined, place = findPlace()): void {
  const list = element?.closest('.overflow-y-thin')
  if (!list || place === undefined)
    return
  letGo(list)
  const touched = untilTouched(list)
  let ending: ReturnType<typeof setTimeout> | undefined
  const growth = new ResizeObserver(() => {
    // Where only one split is shown, the list may be hidden at first.
    if (!list.clientHeight)
      return
    ending ??= setTimeout(() => {
      end()
      if (!touched.aborted)
        refreshAnchor(list)
    }, SETTLING_TIME)
    if (!touched.aborted)
      list.scrollBy({ top: (findPlace() ?? place) - place, behavior: 'instant' })
  })
  function end(): void {
    growth.disconnect()
    clearTimeout(ending)
  }
  endings.set(list, end)
  growth.observe(list.firstElementChild!)
}
