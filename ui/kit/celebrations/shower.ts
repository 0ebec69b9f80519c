/*
 * Drops small coloured shapes through an element and removes them again. All pieces are scheduled
 * up front with timers, and each one then creates, animates and clears away its own element, so no
 * list of them is kept.
 */
import { isMotionReduced } from '#ui/core/page/motion.ts'

const between = (low: number, high: number): number => low + Math.random() * (high - low)

/** Squares, circles and triangles by turns. */
function shapeStyle(index: number, color: string): Partial<CSSStyleDeclaration> {
  // Of five pieces in a row the first two are squares, the next two circles and the last a
  // triangle.
  if (index % 5 === 4) {
    // The triangle consists of borders around an empty box: a half of 4 gives one 8px wide and 6px
    // high.
    const half = between(4, 7)
    return { borderInline: `${half}px solid transparent`, borderBottom: `${half * 1.5}px solid ${color}` }
  }
  const side = `${between(5, 9)}px`
  return { width: side, height: side, backgroundColor: color, borderRadius: index % 5 < 2 ? '1px' : '50%' }
}

function drop(container: HTMLElement, index: number, color: string): void {
  const particle = document.createElement('span')
  // Starts just above the container's upper edge.
  Object.assign(particle.style, { position: 'absolute', top: '-20px', left: `${between(0, 100)}%`, pointerEvents: 'none', ...shapeStyle(index, color) })
  container.append(particle)
  const duration = between(1000, 1600)
  // The empty first keyframe stands for the piece's current style.
  particle.animate([{}, { transform: `translate(${between(-25, 25)}px, ${between(150, 250)}px) rotate(${between(0, 360)}deg)` }], {
    duration,
    fill: 'forwards',
  })
  // Waits slightly longer than the fall, so no piece vanishes on its way.
  setTimeout(() => particle.remove(), duration + 100)
}

/** Lets paper fall inside an element, in waves. */
export function showerInto(
  container: HTMLElement,
  { colors, particleCount = 25, waves = 2, waveDelay = 200 }: { colors: string[], particleCount?: number, waves?: number, waveDelay?: number },
): void {
  // Asked once, at the start; pieces already scheduled still fall.
  if (isMotionReduced())
    return
  for (let wave = 0; wave < waves; wave++) {
    // Waves overlap: with the defaults the second begins after 200ms, while the first still drops
    // pieces until about 720ms.
    for (let index = 0; index < particleCount; index++)
      setTimeout(drop, wave * waveDelay + index * 30 + between(0, 50), container, index, colors[index % colors.length]!)
  }
}
