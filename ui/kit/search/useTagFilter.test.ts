/*
 * Runs the tag filter for personas against a room with two tags, from the first load to a deletion
 * announced by invalidateTagFilters.
 */
import { expect, it } from 'vitest'
import { effectScope } from 'vue'
import { Result } from '#ui/core/result.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { invalidateTagFilters } from './tagSource.ts'
import { useTagFilter } from './useTagFilter.ts'

const red = { id: '1', name: 'red' }
const blue = { id: '2', name: 'blue' }

it('filters by all or any of the chosen tags, and forgets a tag that is deleted elsewhere', async () => {
  // The answer reads this variable at each call, so assigning a shorter list later acts as the
  // deletion.
  let tags = [red, blue]
  openRoomForTest({ answers: {
    fetchTags: async () => Result.ok(tags),
    fetchTagsOfPersonas: async () => Result.ok(new Map([['a', ['red']], ['b', ['red', 'blue']]])),
  } })
  // Owns the filter's watcher, so that stop() ends it.
  const scope = effectScope()
  const filter = scope.run(() => useTagFilter({ entityType: 'persona' }))!
  // "unknown" has no tags and passes only while none are chosen.
  const matching = () => ['a', 'b', 'unknown'].filter(filter.entityMatchesTags)
  await filter.loadTagMappings()
  expect(matching()).toEqual(['a', 'b', 'unknown'])

  filter.selectedTags.value = [red, blue]
  expect(matching()).toEqual(['b'])
  filter.filterMode.value = 'or'
  expect(matching()).toEqual(['a', 'b'])

  tags = [red]
  invalidateTagFilters()
  // The watcher reads the tags asynchronously, hence the polling.
  await expect.poll(() => filter.selectedTags.value).toEqual([red])
  scope.stop()
})
