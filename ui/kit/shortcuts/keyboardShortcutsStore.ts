import type { KeyBinding } from '#ui/core/typing/keyBinding.ts'
import type { KeyboardShortcut, ShortcutTriggerEvent } from './shortcutRegistry.ts'
import { useEventListener } from '@vueuse/core'
import { defineStore } from 'pinia'
import { computed, ref, shallowRef, triggerRef } from 'vue'
import { z } from 'zod'
import { once } from '#shared/once.ts'
import { isRunningAsApp, requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logDebug } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { fromAccelerator, MODIFIERS, readingsOfKeyEvent, toAccelerator } from '#ui/core/typing/keyBinding.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useAppearanceStore } from '../appearance/appearanceStore.ts'
import { defaultShortcuts, GLOBAL_TOGGLE } from './defaultShortcuts.ts'
import { ShortcutRegistry } from './shortcutRegistry.ts'
import { useShortcutsStore } from './shortcutsStore.ts'

const storedBindingSchema = z.object({ key: z.string(), modifiers: z.array(z.enum(MODIFIERS)), display: z.string().optional() })
const storedBindingsSchema = z.record(z.string(), storedBindingSchema.nullable().optional().catch(undefined)).catch({})

/** Damaged entries are left out, so that their shortcuts have their defaults. */
function readStoredBindings(stored: unknown): Record<string, KeyBinding | null> {
  const entries = Object.entries(storedBindingsSchema.parse(stored))
  return Object.fromEntries(entries.filter((entry): entry is [string, KeyBinding | null] => entry[1] !== undefined))
}

/** The program's shortcuts: one listener for all keys, the user's combinations, and who may silence them. */
export const useKeyboardShortcutsStore = defineStore('keyboardShortcutsStore', () => {
  const settings = useSettingsStore()
  const appearance = useAppearanceStore()
  const registry = new ShortcutRegistry()
  const registered = shallowRef(registry)
  const shortcutsStore = useShortcutsStore()

  /** The shortcuts as the screens show them: new records after every change, with their texts in the current language. Those that this machine cannot follow are left out. */
  const shortcuts = computed<readonly KeyboardShortcut[]>(() =>
    registered.value.getAllShortcuts().filter(({ id }) => !shortcutsStore.isShortcutDisabled(id)).map(shortcut => ({
      ...shortcut,
      name: t(shortcut.name),
      description: shortcut.description && t(shortcut.description),
      badge: shortcut.badge && t(shortcut.badge),
    })),
  )
  const locks = ref(new Set<string>())
  let lockCount = 0
  /** What is stored; shortcuts that are not registered now keep their entry. */
  let storedBindings: Record<string, KeyBinding | null> = {}

  const areShortcutsEnabled = computed(() => locks.value.size === 0)

  const refresh = () => triggerRef(registered)

  async function save(): Promise<Result<unknown>> {
    const current = Object.entries(registry.exportBindings()).map(([id, binding]) => [id, binding ?? null])
    const next = { ...storedBindings, ...Object.fromEntries(current) }
    const saved = await settings.saveShortcutBindings(next)
    if (saved.isOk)
      storedBindings = next
    return saved
  }

  const trigger = (binding: KeyBinding) => areShortcutsEnabled.value && registry.trigger(binding, appearance.isZenMode)

  /** An editor of formatted text gets the keys first: Ctrl+B is bold there. Keys that it leaves are shortcuts. */
  function onKeyDown(event: KeyboardEvent): void {
    const editor = event.target instanceof Element && event.target.closest<HTMLElement>('[data-hears-keys-first]')
    if (editor)
      editor.addEventListener('keydown', answerUnlessHandled)
    else
      answer(event)
  }

  const answerUnlessHandled = (event: KeyboardEvent) => event.defaultPrevented || answer(event)

  function isHeardHere(binding: KeyBinding): boolean {
    const shortcut = registry.findShortcutByBinding(binding)
    return shortcut !== undefined && (!shortcut.within || Boolean(document.activeElement?.closest(shortcut.within)))
  }

  function answer(event: KeyboardEvent): void {
    const binding = readingsOfKeyEvent(event).find(isHeardHere)
    if (!binding)
      return
    // Ignores the repeats of a held key, which would make nine chats of one.
    const isIgnored = event.repeat && !registry.findShortcutByBinding(binding)?.repeats
    const isAnswered = isIgnored || trigger(binding)
    if (!isAnswered)
      return
    // Ctrl+0 is left to the browser, too: it takes back what Ctrl and the wheel have enlarged.
    if (!/^(?:Digit|Numpad)0$/.test(event.code))
      event.preventDefault()
    event.stopPropagation()
  }

  async function load(): Promise<void> {
    storedBindings = readStoredBindings(await settings.loadShortcutBindings())
    defaultShortcuts.forEach(definition => registry.register(definition))
    registry.importBindings(storedBindings)
    refresh()
    if (isRunningAsApp)
      void showGlobalToggle()
  }

  /** The global shortcut's keys belong to the device, whatever workspace they were chosen in. Another shortcut with these keys would never get them. */
  async function showGlobalToggle(): Promise<void> {
    try {
      const accelerator = await requireDesktopApi().sendAndReceive('globalShortcut:getCurrent')
      storedBindings[GLOBAL_TOGGLE] = accelerator ? fromAccelerator(accelerator) : null
      registry.importBindings({ [GLOBAL_TOGGLE]: storedBindings[GLOBAL_TOGGLE] })
      refresh()
    }
    catch (error) {
      logDebug('The global shortcut could not be read:', error)
    }
  }

  const initialize = once(load)

  /** Hands the system-wide shortcut to the desktop process, which logs why the system refused it. */
  async function updateGlobalToggle(binding?: KeyBinding | null): Promise<Result<unknown>> {
    try {
      const { success, error } = await requireDesktopApi().sendAndReceive('globalShortcut:update', binding ? toAccelerator(binding) : null)
      return success ? Result.ok(undefined) : Result.err(new Error(error))
    }
    catch (error) {
      logDebug('Error updating global shortcut:', error)
      return Result.err(error)
    }
  }

  async function updateBinding(id: string, binding?: KeyBinding | null): Promise<Result<unknown>> {
    const previous = registry.getShortcut(id)?.binding
    const updated = registry.updateBinding(id, binding)
    if (updated.isErr)
      return updated

    const isSystemWide = isRunningAsApp && id === GLOBAL_TOGGLE
    let outcome: Result<unknown> = isSystemWide ? await updateGlobalToggle(binding) : updated
    if (outcome.isOk) {
      outcome = await save()
      if (outcome.isErr && isSystemWide)
        await updateGlobalToggle(previous)
    }
    if (outcome.isErr)
      registry.updateBinding(id, previous)
    refresh()
    return outcome
  }

  async function resetAllBindings(): Promise<Result<unknown>> {
    const before = registry.exportBindings()
    registry.resetToDefaults()
    const saved = await save()
    if (saved.isErr)
      registry.importBindings(before)
    else if (isRunningAsApp)
      await updateGlobalToggle(registry.getShortcut(GLOBAL_TOGGLE)?.binding)
    refresh()
    return saved
  }

  function unregister(id: string): boolean {
    const isRemoved = registry.unregister(id)
    // The user may have given the removed shortcut's keys to another one.
    registry.importBindings(storedBindings)
    refresh()
    return isRemoved
  }

  /** Silences all shortcuts until the answer is called. */
  function acquireShortcutsLock(name = 'anonymous'): () => void {
    const token = `${name}:${++lockCount}`
    locks.value.add(token)
    return () => void locks.value.delete(token)
  }

  const triggerShortcut = (id: string): boolean => areShortcutsEnabled.value && registry.triggerById(id, appearance.isZenMode)

  useEventListener(document, 'keydown', onKeyDown, { capture: true })
  void initialize()

  return {
    shortcuts,
    initialize,
    unregister,
    updateBinding,
    resetAllBindings,
    acquireShortcutsLock,
    triggerShortcut,
    getShortcut: registry.getShortcut,
    onTrigger: (listener: (event: ShortcutTriggerEvent) => void) => registry.onTrigger(listener),
    findConflicts: (binding: KeyBinding, excludeId?: string) => registry.getConflictDetector().findConflicts(binding, excludeId),
  }
})
