/*
 * Checks which settings a task's model gets once the split's settings have moved on since the
 * reply. The context size serves as the marker that tells the reply's model info from the present
 * one.
 */
import type { ModelSquadTask } from '#ui/models/squad/modelSquadStore.ts'
import { expect, it, onTestFinished } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { useLanguageModelInfoStore } from './languageModelInfoStore.ts'
import { modelForTask } from './modelForTask.ts'

it('has a message summarized with today\'s settings by the model that wrote it, so that its server need not load it anew', async () => {
  const world = await startChatWorld()
  onTestFinished(world.stop)
  const { split, splitId } = await world.openNewChat()
  const { languageModelInfo, updateLanguageModelParams } = useLanguageModelInfoStore(splitId)
  updateLanguageModelParams({ modelParams: { numCtx: 32_768 } })
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  const sizeFor = async (task: ModelSquadTask = 'contextShieldSummaryGeneration') => (await modelForTask(splitId, task, split.leafNode!)).unwrap().modelParams?.numCtx
  // Changed only after the reply has ended, so the reply keeps 32768 while the next prompt would
  // use 8192.
  updateLanguageModelParams({ modelParams: { numCtx: 8192 } })
  expect(await sizeFor()).toBe(8192)
  expect(await sizeFor('autoTitleGeneration')).toBe(32_768)
  // With another model chosen, writer and next model differ, so the summary also falls back to the
  // writer's 32768.
  languageModelInfo.modelInfo = { ...languageModelInfo.modelInfo!, id: 'm-reason' }
  expect(await sizeFor()).toBe(32_768)
})
