// @vitest-environment happy-dom
import type { Toast } from '@nuxt/ui/composables'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { provideToasts } from '#ui/core/notices/toast.ts'
import { createPlatformBinding } from '#ui/core/typing/keyBinding.ts'
import { useKeyboardShortcutsStore } from '#ui/kit/shortcuts/keyboardShortcutsStore.ts'
import { filterShortcuts } from '#ui/kit/shortcuts/shortcutCategories.ts'
import { useShortcutEditor } from './useShortcutEditor.ts'

/**
 * Answers the question for the current system-wide keys with Alt+Space, and any other channel with
 * undefined.
 */
const sendAndReceive = vi.fn(async (channel: string) => channel === 'globalShortcut:getCurrent' ? 'Alt+Space' : undefined)
// vi.mock is hoisted above the imports, so sendAndReceive may be read only inside
// requireDesktopApi(), when that is called, and not while the factory runs.
vi.mock('#ui/core/desktop.ts', async original => ({ ...await original<object>(), isRunningAsApp: true, requireDesktopApi: () => ({ sendAndReceive }) }))

// Each test starts with its own database and store. Pinia has to be active before the store is
// asked for.
beforeEach(async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  await useKeyboardShortcutsStore().initialize()
})

it('names the shortcut that has the keys which a reset would give back', async () => {
  const toasts = shallowRef<Toast[]>([])
  provideToasts({ toasts, clear: vi.fn(), remove: vi.fn() })
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const store = useKeyboardShortcutsStore()
  // The order matters: the settings shortcut first moves away from the comma, which frees it for
  // Open Environments. The reset then wants the comma back and finds it taken.
  await store.updateBinding('general.settings', createPlatformBinding('j'))
  await store.updateBinding('general.open-environments', createPlatformBinding(','))
  await scope.run(useShortcutEditor)!.reset('general.settings')
  expect(toasts.value.map(({ title }) => title)).toEqual(['Conflicts with: Open Environments'])
})

it('shows the system-wide keys in a workspace where nobody has chosen them', async () => {
  const store = useKeyboardShortcutsStore()
  // Polled because the keys may arrive from the desktop side only after initialize() has finished.
  await expect.poll(() => store.getShortcut('general.global-toggle-app')?.binding).toEqual({ key: 'Space', modifiers: ['alt'] })
})

it('says why the system does not give the program system-wide keys', async () => {
  const store = useKeyboardShortcutsStore()
  const error = 'This system cannot give the program such a shortcut'
  // Replaces the answer for a single call; after it the default mock serves again. The cast is
  // needed because the mock is typed to return a string or undefined.
  sendAndReceive.mockResolvedValueOnce({ success: false, error } as never)
  const saved = await store.updateBinding('general.global-toggle-app', createPlatformBinding('j'))
  // A success would give an empty string, so the comparison fails unless the message of the system
  // comes through.
  expect(saved.unwrap(() => '', ({ message }) => message)).toBe(error)
})

// Neither "zen" nor "focus" occurs in the name "Cycle Mode", so the mode called 'name' has to
// search more than the name.
it('finds shortcuts by what they do', () => {
  const found = filterShortcuts(useKeyboardShortcutsStore().shortcuts, { mode: 'name', text: 'zen focus' })
  expect(found.map(({ name }) => name)).toEqual(['Cycle Mode'])
})
