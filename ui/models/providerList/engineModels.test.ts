import type { LocalEngines } from '../discovery/localEngines.ts'
import type { LanguageModelProvider } from '../providers/languageModelProvider.ts'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { shallowRef } from 'vue'
import { createTestModelProvider } from '#test/testModelProvider.ts'
import { provideToasts } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { useProviderActions } from './useProviderActions.ts'
import { useRemoteTags } from './useRemoteTags.ts'

// The promise of `onConfirm` is handed back, so awaiting a confirm function in a case waits for
// the whole deletion.
vi.mock('#ui/kit/overlays/useConfirmDialogs.ts', () => {
  const confirm = ({ onConfirm }: { onConfirm: () => unknown }) => onConfirm()
  return { useConfirmDialogs: () => ({ confirmAction: confirm, confirmDelete: confirm }) }
})
/**
 * Vitest lifts `vi.mock` above the imports; `vi.hoisted` lifts the counter with it.
 */
const registry = vi.hoisted(() => ({ reloads: 0 }))
vi.mock('../registry/languageModelsRegistryStore.ts', () => ({
  useLanguageModelsRegistryStore: () => ({ removeModelsProvider: async () => Result.ok(), loadLanguageModels: async () => void registry.reloads++ }),
}))

const toasts = shallowRef<{ description?: unknown }[]>([])
const lastToast = () => toasts.value.at(-1)?.description
/**
 * `answer` puts the closing function of its room here, for `afterEach` to call.
 */
let close = () => {}
const answer = (engines: Partial<LocalEngines>) => void (close = openRoomForTest({ answers: { localEngines: () => engines as LocalEngines } }))
beforeEach(() => {
  registry.reloads = 0
  provideToasts({ toasts: toasts as never, clear: () => {}, remove: () => {} })
})
afterEach(() => close())

const provider = (vendorId: string, extras = {}): LanguageModelProvider => createTestModelProvider({ vendorId, vendor: { languageModel: () => {} }, models: { 'qwen3:4b': {} }, extras })

it.each([
  ['signs its service out, too', async () => {}, 'Provider deleted', 1],
  ['has failed when the service stays signed in', async () => Promise.reject(new Error('busy')), 'Failed to delete provider', 0],
])('the deletion of a coding service\'s provider %s', async (_, disconnect, message, reloads) => {
  const disconnectService = vi.fn(disconnect)
  answer({ disconnectService })
  await useProviderActions().confirmDeleteProvider(provider('zivuCliProxy-claude', { zivuServiceName: 'claude' }))
  expect(disconnectService).toHaveBeenCalledWith('claude')
  // A rejected sign-out ends in the error toast before the reload, hence 0 instead of 1.
  expect([lastToast(), registry.reloads]).toEqual([message, reloads])
})

it('models are deleted from Ollama servers that one may change', async () => {
  // No room is open yet, so there are no local engines and even a writable server is refused.
  expect(useRemoteTags().canDeleteFrom(provider('ollamaRemote'))).toBe(false)
  answer({ uninstallModel: async () => Result.err(new Error('in use')) })
  const { canDeleteFrom, confirmDeleteTag } = useRemoteTags()
  expect([provider('ollamaRemote'), provider('ollamaRemote', { readOnly: true }), provider('openai')].map(canDeleteFrom)).toEqual([true, false, false])
  const own = provider('ollamaRemote')
  await confirmDeleteTag(own, own.models[0]!)
  expect(lastToast()).toBe('Failed to delete qwen3:4b: in use')
})
