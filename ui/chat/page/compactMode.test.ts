/*
 * Follows one computed string of model names through changes of the compact setting, a persona and
 * the sync flags. One split asks, a second follows it, and a third is taken out of sync, so its
 * model must never turn up. Each step builds on the state the last one left, so their order
 * matters.
 */
import type { SplitPersona } from '../send/personas/personaAnswers.ts'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { startChatWorld } from '#test/chatWorld.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useLanguageModelInfoStore } from '../split/languageModelInfoStore.ts'
import { useSplitSync } from '../split/useSplitSync.ts'
import { useUnseenModels } from './compactMode.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => world = await startChatWorld())
afterEach(() => world.stop())

it('names the models of splits that follow out of sight, with that of a persona that comments there, and no others', async () => {
  const { session, splitId } = await world.openNewChat()
  const [linked, unlinked] = [(await session.addNewSplit()).id, (await session.addNewSplit()).id]
  await world.openSplit(linked, 'm-reason')
  const { providerId } = useLanguageModelInfoStore(linked).languageModelInfo.modelInfo!
  const critic = { isAutoResponder: true, partialModelInfo: { id: 'm-slow', providerId } } as SplitPersona
  // Only the linked split gets the persona, and `isAutoResponder` is what makes its model count.
  onTestFinished(openRoomForTest({ answers: { activePersona: id => id === linked ? critic : null } }))
  await world.openSplit(unlinked, 'm-tool')
  useSplitSync(unlinked).isCurrentlySyncing.value = false
  // Outside a component, this scope owns the watchers of the composable, and stopping it ends
  // them.
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const unseenModels = scope.run(() => useUnseenModels(splitId))!
  // The linked split already follows here, but it counts as unseen only in compact mode.
  expect(unseenModels.value).toBe('')
  await useSettingsStore().setSetting(SETTINGS_KEYS.SPLITS_COMPACT_MODE, '1')
  await vi.waitFor(() => expect(unseenModels.value).toBe('m-reason'))
  // The persona is looked up only once `personaInfo` is set, and this change is what makes the
  // models be worked out again.
  await session.setChatSplitAttributesByKey(linked, 'personaInfo', { id: 'critic' })
  await vi.waitFor(() => expect(unseenModels.value).toBe('m-reason, m-slow'))
  // Now the asking split itself leaves the sync, so nothing follows it.
  useSplitSync(splitId).isCurrentlySyncing.value = false
  await vi.waitFor(() => expect(unseenModels.value).toBe(''))
})
