/*
 * Keeps track of the loops that a run has entered and checks a list of steps for loop marks that
 * do not pair up. The stack is changed by pushing, counting up and popping, and the exit check
 * reads the count and the condition from it. The validation is separate: it works on the entries
 * alone and does not touch the stack.
 */
import type { TurnstileCondition, TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'
import type { TextUnderTest } from './conditions.ts'
import { shallowRef } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { matchTextCondition } from './conditions.ts'

export interface ActiveLoop { loopId: string, currentIteration: number, maxIterations: number, exitCondition?: TurnstileCondition }

/** The loops that a run is in, the innermost last. */
export function useTurnstileLoopStack() {
  // Each change assigns a new array, since a shallowRef does not notice changes made inside the
  // old one.
  const activeLoops = shallowRef<readonly ActiveLoop[]>([])

  // With the same id on the stack twice, this finds the outer one, which was pushed first.
  const findActiveLoop = (loopId: string) => activeLoops.value.find(loop => loop.loopId === loopId)

  return {
    activeLoops,
    pushActiveLoop: (loop: ActiveLoop): void => void (activeLoops.value = [...activeLoops.value, loop]),
    popActiveLoop(loopId: string): void {
      const found = findActiveLoop(loopId)
      // Compares the object, not the id, so a second loop with the same id stays. For an unknown
      // id nothing is removed.
      activeLoops.value = activeLoops.value.filter(loop => loop !== found)
    },
    findActiveLoop,
    incrementLoopIteration(loopId: string): void {
      const found = findActiveLoop(loopId)
      // Puts a changed copy in place of the loop: an ActiveLoop fetched earlier still shows the
      // old count, so fetch it again after this call.
      activeLoops.value = activeLoops.value.map(loop => loop === found ? { ...loop, currentIteration: loop.currentIteration + 1 } : loop)
    },
    // Only answers whether and why to leave; the caller has to pop the loop or count up.
    async checkLoopExit(loopId: string, source: TextUnderTest): Promise<'maxIterations' | 'exitCondition' | false> {
      const loop = findActiveLoop(loopId)
      if (!loop)
        return false
      // The limit comes first, so at 3 of 3 the answer is "maxIterations" even if the condition
      // would match, and no pattern is searched.
      if (loop.currentIteration >= loop.maxIterations)
        return 'maxIterations'
      // Gives false without a condition or a match, otherwise the reason.
      return loop.exitCondition !== undefined && await matchTextCondition(loop.exitCondition, source) && 'exitCondition'
    },
    clearAllLoops: (): void => void (activeLoops.value = []),
  }
}

const say = (problem: string, values: Record<string, unknown>): string => t(`turnstile.loopProblems.${problem}`, values)

/** Says what is wrong with the pairs of loop starts and ends; positions count from 1. */
export function validateTurnstileLoops(entries: readonly TurnstileEntry[]): { valid: boolean, errors: string[], warnings: string[] } {
  const marks = entries.flatMap((entry, index) =>
    entry.isMeta && (entry.type === 'loopStart' || entry.type === 'loopEnd') ? [{ id: entry.loopId, type: entry.type, position: index + 1 }] : [],
  )
  // Marks without an id are left out here, or they would count as one loop; they get their own
  // error below.
  const byId = [...Map.groupBy(marks.filter(({ id }) => id), ({ id }) => id)].map(([id, ofId]) => ({
    id,
    starts: ofId.filter(({ type }) => type === 'loopStart').map(({ position }) => position),
    ends: ofId.filter(({ type }) => type === 'loopEnd').map(({ position }) => position),
  }))

  const positionsOf = (positions: number[]) => formatList(positions.map(String))
  // One id can cause several errors: two ends at 2 and 4 without a start give both "twice" and
  // "endWithoutStart". The order is only checked for exactly one start and one end, such as an end
  // at 2 before a start at 5.
  const errors = [
    ...byId.filter(({ starts }) => starts.length > 1).map(({ id, starts }) =>
      say('twice', { step: t('turnstile.steps.loopStart'), id, positions: positionsOf(starts) }),
    ),
    ...byId.filter(({ ends }) => ends.length > 1).map(({ id, ends }) => say('twice', { step: t('turnstile.steps.loopEnd'), id, positions: positionsOf(ends) })),
    ...byId.filter(({ starts }) => !starts.length).map(({ id, ends }) => say('endWithoutStart', { id, position: ends[0] })),
    ...byId
      .filter(({ starts, ends }) => starts.length === 1 && ends.length === 1 && ends[0]! < starts[0]!)
      .map(({ id, starts, ends }) => say('endBeforeStart', { id, end: ends[0], start: starts[0] })),
    ...marks.filter(({ id }) => !id).map(({ type, position }) => say('withoutId', { step: t(`turnstile.steps.${type}`), position })),
  ]
  // A start without an end is only a warning, so the list still counts as valid.
  const warnings = byId.filter(({ ends }) => !ends.length).map(({ id, starts }) => say('startWithoutEnd', { id, position: starts[0] }))
  return { valid: errors.length === 0, errors, warnings }
}
