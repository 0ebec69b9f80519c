import { promiseTimeout } from '@vueuse/core'

/** Elements that the page draws with one frame; more would hold it up. */
const ELEMENTS_AT_ONCE = 300
/** Plain text takes time too: so many characters as much as an element. */
const LENGTH_OF_ELEMENT = 40

/** Answers after the next frame how long the page took to draw it. A page that nobody sees draws none. */
export function drawFrame(): Promise<number> {
  if (typeof requestAnimationFrame === 'undefined' || document.hidden)
    return promiseTimeout(50).then(() => 0)
  return new Promise(resolve => requestAnimationFrame(() => {
    const start = performance.now()
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => resolve(performance.now() - start)
    port2.postMessage(undefined)
  }))
}

let taken = 0
let frame: Promise<void> | undefined

/** All texts on the page share what one frame can draw. Answers whether the next text fits in; if so, it is counted. */
export function fitsIntoFrame(elements: number, length: number): boolean {
  const size = elements + length / LENGTH_OF_ELEMENT
  if (taken > 0 && taken + size > ELEMENTS_AT_ONCE)
    return false
  taken += size
  frame ??= drawFrame().then(() => {
    taken = 0
    frame = undefined
  })
  return true
}
