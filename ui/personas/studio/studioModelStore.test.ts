/*
 * Checks that a model set during the lookup survives: the mocked lookup sets the store's model and
 * finds nothing, so both tasks are asked, and their empty result must not replace the choice.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { useStudioModelStore } from './studioModelStore.ts'

it('keeps the model that its user chooses while the assigned one is looked for', async () => {
  const world = await startChatWorld()
  onTestFinished(() => world.stop())
  const chosen = { id: 'm-ok', providerId: 'p' }
  const looked = vi.spyOn(useModelSquadStore(), 'findValidModelSquadAssignmentByTask').mockImplementation(async () => void (store.model = chosen))
  const store = useStudioModelStore()
  await vi.waitFor(() => expect(looked).toHaveBeenCalledTimes(2))
  expect(store.model).toEqual(chosen)
})
