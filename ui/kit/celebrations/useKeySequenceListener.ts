import { onScopeDispose } from 'vue'

/** J K J K M N M N Z X, by the codes of the keys. */
const KEYS = '74757475777877789088'
const GESTURES = 'UP UP DOWN DOWN LEFT RIGHT LEFT RIGHT TAP TAP'

interface Point { x: number, y: number }
const pointOf = ({ touches }: TouchEvent): Point => ({ x: touches[0]!.clientX, y: touches[0]!.clientY })

/** The direction of a swipe; no movement is a tap. */
export function gestureOf(start: Point, end?: Point): string {
  if (!end)
    return 'TAP'
  const [x, y] = [end.x - start.x, end.y - start.y]
  if (Math.abs(x) > Math.abs(y))
    return x > 0 ? 'RIGHT' : 'LEFT'
  return y > 0 ? 'DOWN' : 'UP'
}

/** Waits for ten keys or ten gestures in their order. */
export function useKeySequenceListener({ onActivate }: { onActivate: () => void }) {
  let typed = ''
  let gestures: string[] = []
  let start: Point | undefined
  let end: Point | undefined
  let listening: AbortController | undefined

  function onKey(event: KeyboardEvent): void {
    typed = (typed + event.keyCode).slice(-KEYS.length)
    if (typed !== KEYS)
      return
    typed = ''
    event.preventDefault()
    onActivate()
  }

  function onTouchEnd(): void {
    if (!start)
      return
    gestures = [...gestures, gestureOf(start, end)].slice(-10)
    start = undefined
    if (gestures.join(' ') === GESTURES)
      onActivate()
  }

  function enable(): void {
    if (listening)
      return
    listening = new AbortController()
    const options = { signal: listening.signal, passive: true }
    addEventListener('keydown', onKey, { signal: listening.signal })
    addEventListener('touchstart', event => [start, end] = [pointOf(event), undefined], options)
    // Only the first movement tells the direction of a swipe.
    addEventListener('touchmove', event => end ??= event.touches.length === 1 ? pointOf(event) : undefined, options)
    addEventListener('touchend', onTouchEnd, options)
  }

  function disable(): void {
    listening?.abort()
    listening = undefined
    typed = ''
    gestures = []
  }

  onScopeDispose(disable)
  return { enable, disable }
}
