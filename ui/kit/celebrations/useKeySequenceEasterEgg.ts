/*
 * Plays one of several celebrations at random whenever the key or gesture sequence is completed.
 * The caller gets the listener's enable and disable back, and nothing listens before enable is
 * called.
 */
import { promiseTimeout } from '@vueuse/core'
import { useCelebrations } from './useCelebrations.ts'
import { useKeySequenceListener } from './useKeySequenceListener.ts'

/** A surprise for those who know the keys. */
export function useKeySequenceEasterEgg() {
  const { celebrate, burst, fireworks } = useCelebrations()
  const surprises: (() => unknown)[] = [
    () => celebrate({ duration: 5000 }),
    () => burst({ particleCount: 200 }),
    fireworks,
    () => burst({ particleCount: 150, spread: 100, origin: { x: 0.5, y: 0.3 } }),
    () => celebrate({ duration: 2000, particleCount: 3, spread: 80 }),
    () => [0.2, 0.8].map(x => burst({ particleCount: 100, origin: { x, y: 0.5 } })),
    () => [0, 500, 1000].map(time => promiseTimeout(time).then(() => fireworks())),
  ]
  // Math.random() stays below 1, so with seven entries the index runs from 0 to 6 and finds an
  // entry.
  return useKeySequenceListener({ onActivate: () => void surprises[Math.floor(Math.random() * surprises.length)]!() })
}
