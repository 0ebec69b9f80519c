/*
 * Animates a copy of the clicked element towards the place where its download is listed, and makes
 * that place pulse. The target is searched for first, as it may not be rendered yet; then styles
 * are installed, both boxes measured and the copy launched. The promise resolves once the flight
 * has begun, and the copy removes itself later. Without a source or a target nothing happens.
 */
import { clamp } from '@vueuse/core'
import { isMotionReduced } from '#ui/core/page/motion.ts'

/** Where downloads are followed. Such a place carries the attribute `data-download-target` with its type. */
interface FlightOptions { sourceEl: HTMLElement | null | undefined, targetType: string }

const STYLE_ID = 'vorn-download-flight'
const SEARCH_TIME = 600
const FLIGHT_TIME = 1250
const PULSE_TIME = 900

/**
 * At a share of 0 the ring is fully transparent, so the two rings fade while they spread to 10 and
 * 18 pixels.
 */
const ring = (share: number, spread: number) => `0 0 0 ${spread}px color-mix(in srgb, var(--ui-primary) ${share}%, transparent)`
const STYLES = `
.vorn-download-ghost { position: fixed; z-index: 2200; margin: 0; overflow: hidden; pointer-events: none; transform-origin: center; filter: saturate(1.05); }
.vorn-download-target-pulse { animation: vorn-download-target-pulse ${PULSE_TIME}ms cubic-bezier(0.2, 0.8, 0.2, 1); }
@keyframes vorn-download-target-pulse {
  0% { box-shadow: ${ring(45, 0)}, ${ring(30, 0)}; transform: scale(1); }
  60% { box-shadow: ${ring(0, 10)}, ${ring(0, 18)}; transform: scale(1.06); }
  100% { box-shadow: none; transform: scale(1); }
}`

function installStyles(): void {
  // The id marks the styles as installed, so repeated flights share one element.
  if (document.getElementById(STYLE_ID))
    return
  document.head.append(Object.assign(document.createElement('style'), { id: STYLE_ID, textContent: STYLES }))
}

/** The place may appear only with the download. */
async function findTarget(type: string): Promise<HTMLElement | undefined> {
  // Looks once per frame until the time is up, and then returns undefined.
  const end = performance.now() + SEARCH_TIME
  while (performance.now() <= end) {
    // Escaping keeps a type with quotes or backslashes from breaking the selector.
    const target = document.querySelector<HTMLElement>(`[data-download-target="${CSS.escape(type)}"]`)
    if (target)
      return target
    await new Promise(requestAnimationFrame)
  }
}

function pulse(target: HTMLElement): void {
  target.classList.add('vorn-download-target-pulse')
  // The class has to go again, since adding it while it is present would not restart the
  // animation.
  setTimeout(() => target.classList.remove('vorn-download-target-pulse'), PULSE_TIME)
}

function makeGhost(source: HTMLElement, { left, top, width, height }: DOMRect, radius: string): HTMLElement {
  const ghost = source.cloneNode(true) as HTMLElement
  ghost.classList.add('vorn-download-ghost')
  ghost.setAttribute('aria-hidden', 'true')
  // Copied ids would exist twice in the page and could mislead lookups and labels. The list names
  // the ghost itself because `querySelectorAll` finds only what is inside it.
  for (const element of [ghost, ...ghost.querySelectorAll('[id]')])
    element.removeAttribute('id')
  // The box is measured from the viewport, which suits the fixed position in the styles.
  Object.assign(ghost.style, { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px`, borderRadius: radius, opacity: '0.92' })
  return ghost
}

/** Sends a copy of what started a download to the place where it can be followed. */
export async function flyToDownloadTarget({ sourceEl, targetType }: FlightOptions): Promise<void> {
  const target = sourceEl && await findTarget(targetType)
  if (!sourceEl || !target)
    return
  installStyles()
  // Who wants less motion gets neither the pulse nor the flight.
  if (isMotionReduced())
    return
  pulse(target)
  // Measured after the search, because the page may have moved while it waited.
  const from = sourceEl.getBoundingClientRect()
  const to = target.getBoundingClientRect()
  // A hidden source has no box to fly from, and its zero would be a divisor below. The target
  // pulses all the same.
  if (!from.width || !from.height)
    return

  const computedRadius = getComputedStyle(sourceEl).borderRadius
  const radius = computedRadius && computedRadius !== '0px' ? computedRadius : '16px'
  const ghost = makeGhost(sourceEl, from, radius)
  document.body.append(ghost)
  // From centre to centre, as the ghost scales about its own centre. A source 80 wide at 0 and a
  // target 200 wide at 500 give 500 + 100 - 0 - 40 = 560.
  const dx = to.left + to.width / 2 - from.left - from.width / 2
  const dy = to.top + to.height / 2 - from.top - from.height / 2
  // The ghost shrinks whatever the target's size: 200 / 80 = 2.5 becomes 0.8, and 20 / 80 = 0.25
  // becomes 0.6.
  const sx = clamp(to.width / from.width, 0.6, 0.8)
  const sy = clamp(to.height / from.height, 0.6, 0.8)
  const move = (x: number, y: number, scaleX: number, scaleY: number) => `translate(${x}px, ${y}px) scale(${scaleX}, ${scaleY})`
  // At 70 % of the time the ghost has gone 0.6 of the way across but only 0.2 of the way up or
  // down, which bends its path.
  const flight = ghost.animate([
    { transform: move(0, 0, 1, 1), opacity: 0.95, filter: 'blur(0)', clipPath: `inset(0% round ${radius})` },
    {
      offset: 0.7,
      transform: move(0.6 * dx, 0.2 * dy, clamp(1.25 * sx, 0.8, 0.95), clamp(1.15 * sy, 0.75, 0.92)),
      opacity: 0.8,
      filter: 'blur(0.6px)',
      clipPath: `inset(8% 22% 8% 22% round ${radius})`,
    },
    {
      offset: 0.9,
      transform: move(0.88 * dx, 0.88 * dy, clamp(1.05 * sx, 0.68, 0.85), clamp(1.05 * sy, 0.68, 0.85)),
      opacity: 0.45,
      filter: 'blur(2.5px)',
      clipPath: `inset(28% 34% 28% 34% round ${radius})`,
    },
    { transform: move(dx, dy, sx, sy), opacity: 0, filter: 'blur(6px)', clipPath: 'inset(45% round 999px)' },
  ], { duration: FLIGHT_TIME, easing: 'cubic-bezier(0.22, 0.61, 0.36, 1)', fill: 'forwards' })
  // `finished` rejects when an animation is cancelled, so both outcomes remove the ghost.
  const remove = () => ghost.remove()
  flight.finished.then(remove, remove)
}
