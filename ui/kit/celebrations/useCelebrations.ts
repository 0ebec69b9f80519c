/*
 * Offers several confetti effects for the whole window and one that stays inside an element. The
 * window effects differ only in their shots and all end in `shoot`, which uses a single lazily
 * loaded confetti instance. The effect inside an element goes to `showerInto` instead and needs no
 * library. Both ways respect the wish for reduced motion.
 */
import type { Options } from 'canvas-confetti'
import { promiseTimeout } from '@vueuse/core'
import { once } from '#shared/once.ts'
import { isMotionReduced } from '#ui/core/page/motion.ts'
import { showerInto } from './shower.ts'

const PALETTE = ['#10b981', '#f59e0b', '#3b82f6', '#ec4899', '#8b5cf6', '#ef4444', '#14b8a6']

/**
 * Not every effect uses every option: `duration` counts only for `celebrate`, `origin` only for
 * `burst`, and `fireworks` takes nothing but the colours.
 */
export interface CelebrationOptions {
  colors?: string[]
  /** In milliseconds. */
  duration?: number
  /**
   * For `celebrate` this is the number per edge and frame: the default of 2 makes about 240 a
   * second at 60 frames.
   */
  particleCount?: number
  spread?: number
  startVelocity?: number
  /** As fractions of the window's width and height. */
  origin?: { x?: number, y?: number }
}

export interface ShowerOptions { colors?: string[], particleCount?: number, waves?: number, waveDelay?: number }

/** The library is loaded with the first celebration. */
const load = once(async () => {
  const { default: { create } } = await import('canvas-confetti')
  // Without a canvas given, the library makes its own, which covers the window.
  return create(undefined, { resize: true, useWorker: false, disableForReducedMotion: true })
})

/** Throws confetti once. */
async function shoot(options: Options): Promise<void> {
  // The library's promise settles only when the confetti has fallen, so awaiting this waits for
  // the end of the effect.
  await (await load())({ zIndex: 9999, ...options })
}

/** Ways to celebrate. */
export function useCelebrations() {
  return {
    /** Throws confetti from both edges of the window for the whole `duration`. */
    async celebrate({ colors = PALETTE, duration = 3000, particleCount = 2, spread = 55, startVelocity = 60 }: CelebrationOptions = {}): Promise<void> {
      const end = performance.now() + duration
      // Asked again in each round, so the effect also ends early if reduced motion is switched on
      // meanwhile.
      while (!isMotionReduced() && performance.now() < end) {
        const shot = { colors, particleCount, spread, startVelocity }
        // Not awaited, since each shot would otherwise have to land before the next. An angle of
        // 90 points straight up, so 60 and 120 lean from the two edges towards the middle.
        void shoot({ ...shot, angle: 60, origin: { x: 0, y: 0.5 } })
        void shoot({ ...shot, angle: 120, origin: { x: 1, y: 0.5 } })
        // A window in the background draws no frames.
        await Promise.race([new Promise(requestAnimationFrame), promiseTimeout(1000)])
      }
    },

    burst: ({ colors = PALETTE, particleCount = 100, spread = 70, startVelocity = 45, origin = { x: 0.5, y: 0.5 } }: CelebrationOptions = {}): Promise<void> =>
      shoot({ colors, particleCount, spread, startVelocity, origin }),

    fromElement(element: Element, { colors = PALETTE, particleCount = 30, spread = 45, startVelocity = 25 }: CelebrationOptions = {}): Promise<void> {
      const { left, top, width, height } = element.getBoundingClientRect()
      // The library wants the centre as a fraction of the window: left 100 and width 200 in a
      // window 1000 wide give 0.2.
      return shoot({ colors, particleCount, spread, startVelocity, origin: { x: (left + width / 2) / innerWidth, y: (top + height / 2) / innerHeight } })
    },

    fireworks({ colors = PALETTE }: CelebrationOptions = {}): void {
      // Five shots at the same moment, 200 pieces in all; narrow fast ones and wide slow ones
      // together look like one explosion.
      const shots: Options[] = [
        { particleCount: 50, spread: 26, startVelocity: 55 },
        { particleCount: 40, spread: 60 },
        { particleCount: 70, spread: 100, decay: 0.91, scalar: 0.8 },
        { particleCount: 20, spread: 120, startVelocity: 25, decay: 0.92, scalar: 1.2 },
        { particleCount: 20, spread: 120, startVelocity: 45 },
      ]
      // The shot is spread last, so its own values win over the shared ones.
      shots.forEach(shot => void shoot({ colors, origin: { y: 0.7 }, ...shot }))
    },

    /** Lets paper fall inside one element, which must be positioned. */
    containedShower: (container: HTMLElement, { colors = PALETTE, ...options }: ShowerOptions = {}): void => showerInto(container, { colors, ...options }),
  }
}
