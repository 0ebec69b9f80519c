/*
 * Checks the order and content of saves against a fake store whose saves stay pending until the
 * test ends them. The store records each list it is asked to write, so the tests can make changes
 * in the middle of a save and see what is written next. Each test runs the composable in an effect
 * scope, whose stop stands for leaving the page.
 */
import type { ModelSquadAssignment } from '../squad/modelSquadStore.ts'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { Result } from '#ui/core/result.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { useSquadRows } from './useSquadRows.ts'

/**
 * Vitest moves mock factories above the imports, so the state they use has to be hoisted as well.
 */
const store = vi.hoisted(() => ({ stored: [] as unknown[] | undefined, saves: [] as { assignments: { task: string }[], end: (isOk?: boolean) => Promise<void> }[] }))
vi.mock('../squad/modelSquadStore.ts', async original => ({
  ...await original<object>(),
  useModelSquadStore: () => ({
    readModelSquadAssignments: async () => store.stored ? Result.ok(store.stored) : Result.err(new Error('disk gone')),
    saveModelSquadAssignments: (assignments: ModelSquadAssignment[]) => new Promise((resolve) => {
      store.saves.push({
        assignments,
        // Waiting for setImmediate lets the pending promise callbacks run, so a follow-up save is
        // already recorded when this returns.
        async end(isOk = true) {
          resolve(isOk ? Result.ok() : Result.err(new Error('disk full')))
          await new Promise(setImmediate)
        },
      })
    }),
  }),
}))

const model = (id: string) => ({ id, providerId: 'lab' })

let closeRoom: () => void
beforeEach(() => {
  closeRoom = openRoomForTest({ squadTasks: ['iconFinder', 'piiScrubbing'] })
  // One entry of each kind: a task the room does, a task that is not known any more, and a known
  // task that no room does yet.
  store.stored = [{ task: 'iconFinder', modelInfo: model('small') }, { task: 'retired', modelInfo: model('old') }, { task: 'skillsStudio', modelInfo: model('later') }]
  store.saves = []
})
afterEach(() => closeRoom())

it('saves changes one after the other, the last state last', async () => {
  const scope = effectScope()
  const { rows, load, assign } = scope.run(useSquadRows)!
  await load()
  const row = (task: string) => rows.value.find(other => other.task === task)!
  expect(rows.value).toHaveLength(2)

  // The model equals the stored one, so no save starts.
  assign(row('iconFinder'), model('small'))
  expect(store.saves).toHaveLength(0)

  assign(row('iconFinder'), model('large'))
  assign(row('piiScrubbing'), model('safe'))
  assign(row('iconFinder'), null)
  expect(store.saves).toHaveLength(1)
  await store.saves[0]!.end()
  // The first save holds only the first change. The three edits then collapse into one second
  // save, where the cleared icon task is gone, the dormant one is kept and the unknown one has
  // been dropped.
  expect(store.saves.map(({ assignments }) => assignments.map(({ task }) => task))).toEqual([['iconFinder', 'skillsStudio'], ['piiScrubbing', 'skillsStudio']])

  // Assignments that could not be saved are tried again when the page is left.
  await store.saves[1]!.end(false)
  expect(store.saves).toHaveLength(2)
  scope.stop()
  expect(store.saves).toHaveLength(3)
})

it('writes nothing over assignments that could not be read', async () => {
  store.stored = undefined
  const scope = effectScope()
  const { rows, hasFailed, load } = scope.run(useSquadRows)!
  await load()
  expect([rows.value.length, hasFailed.value]).toEqual([0, true])
  // Loading never finished, so the last attempt on leaving returns before it reaches the store.
  scope.stop()
  expect(store.saves).toHaveLength(0)
})
