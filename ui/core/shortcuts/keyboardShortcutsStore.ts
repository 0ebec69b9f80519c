/*
 * Keeps the keyboard shortcuts in a Pinia store around one ShortcutRegistry, whose inner changes
 * Vue does not see, so the code that alters it calls refresh() to have the lists computed anew.
 * Creating the store starts the loading: defaults are registered, stored bindings are laid over
 * them, and then a capturing keydown listener on the document turns key events into triggers. A
 * single changed binding passes through the registry, for the app-wide toggle also through the
 * desktop process, and then into the settings; a failure on the way puts the previous one back.
 * Locks silence the shortcuts as long as at least one is held.
 */
import type { KeyBinding } from './keyBinding.ts'
import type { KeyboardShortcut, ShortcutDefinition, ShortcutTriggerEvent } from './shortcutRegistry.ts'
import { defineStore } from 'pinia'
import { computed, readonly, ref, shallowRef, triggerRef } from 'vue'
import { z } from 'zod'
import { useAppearanceStore } from '#ui/core/appearance/appearanceStore.ts'
import { isRunningAsApp, requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logDebug } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { useSettingsStore } from '#ui/core/settings/settingsStore.ts'
import { defaultShortcuts } from './defaultShortcuts.ts'
import { bindingsEqual, createPlatformBinding, MODIFIERS, readingsOfKeyEvent, toAccelerator } from './keyBinding.ts'
import { ShortcutRegistry } from './shortcutRegistry.ts'
import { useShortcutsStore } from './shortcutsStore.ts'

const GLOBAL_TOGGLE = 'general.global-toggle-app'
const DIFF_PANEL = '[data-workspace-git-diff-panel="true"]'

/**
 * The inner catch turns one bad entry into undefined, the outer one turns a value that is no
 * record at all into {}. From { a: null, b: 5 } the reader below keeps only a: null is a stored
 * value of its own, undefined means no entry.
 */
const storedBindingsSchema = z.record(z.string(), z.object({ key: z.string(), modifiers: z.array(z.enum(MODIFIERS)), display: z.string().optional() }).nullable().optional().catch(undefined)).catch({})

/** Damaged entries are left out, so that their shortcuts have their defaults. */
function readStoredBindings(stored: unknown): Record<string, KeyBinding | null> {
  const entries = Object.entries(storedBindingsSchema.parse(stored))
  return Object.fromEntries(entries.filter((entry): entry is [string, KeyBinding | null] => entry[1] !== undefined))
}

function isEditable(target: EventTarget | null): boolean {
  if (!(target instanceof HTMLElement))
    return false
  // Disabled and read-only fields take no typing, so shortcuts still work in them. A select has no
  // readOnly and counts as editable unless it is disabled.
  if (target.matches('input, textarea, select'))
    return !target.matches(':disabled') && !(target as HTMLInputElement).readOnly
  return target.isContentEditable
}

/** The program's shortcuts: one listener for all keys, the user's combinations, and who may silence them. */
export const useKeyboardShortcutsStore = defineStore('keyboardShortcutsStore', () => {
  const settings = useSettingsStore()
  const appearance = useAppearanceStore()
  const registry = new ShortcutRegistry()
  const registered = shallowRef(registry)
  const shortcutsStore = useShortcutsStore()

  /** As the screens show them: new records after every change, with their texts in the current language. What this machine cannot open is left out. */
  const shortcuts = computed<readonly KeyboardShortcut[]>(() => registered.value.getAllShortcuts().filter(({ id }) => !shortcutsStore.isShortcutDisabled(id)).map(shortcut => ({
    ...shortcut,
    name: t(shortcut.name),
    description: shortcut.description && t(shortcut.description),
    badge: shortcut.badge && t(shortcut.badge),
  })))
  const activeContext = ref<string | null>(null)
  const lastTriggeredEvent = shallowRef<ShortcutTriggerEvent>()
  const isInitialized = ref(false)
  const locks = ref(new Set<string>())
  let lockCount = 0
  /** What is stored; shortcuts that are not registered now keep their entry. */
  let storedBindings: Record<string, KeyBinding | null> = {}
  let loading: Promise<void> | undefined

  const areShortcutsEnabled = computed(() => locks.value.size === 0)
  // With || an empty category lands under 'general' just like a missing one.
  const shortcutsByCategory = computed(() => Map.groupBy(shortcuts.value, ({ category }) => category || 'general'))

  // The ref holds the same registry object throughout, so assigning it again would notify nobody;
  // only triggerRef makes the computed lists run again.
  const refresh = () => triggerRef(registered)

  async function save(): Promise<Result<unknown>> {
    // A shortcut without keys is written as null, because readStoredBindings drops undefined and
    // would take it for one that was never changed.
    const current = Object.entries(registry.exportBindings()).map(([id, binding]) => [id, binding ?? null])
    // The registry wins over what was stored: { a: X, b: Y } with a registry that knows only a,
    // now null, gives { a: null, b: Y }.
    const next = { ...storedBindings, ...Object.fromEntries(current) }
    const saved = await settings.saveShortcutBindings(next)
    // Moves on only after a successful save, so that storedBindings keeps matching what the
    // settings hold.
    if (saved.isOk)
      storedBindings = next
    return saved
  }

  function onKeyDown(event: KeyboardEvent): void {
    // One key event can be read as several bindings, and the first that belongs to a shortcut
    // counts. The method is handed over bare, so it has to work without the registry as its
    // `this`.
    const binding = readingsOfKeyEvent(event).find(registry.findShortcutByBinding)
    const shortcut = binding && registry.findShortcutByBinding(binding)
    if (!shortcut)
      return
    // Goes by the focused element, not by the event's target: these shortcuts act only while the
    // focus is within the diff panel.
    const isOutsideDiffPanel = shortcut.id.startsWith('workspace-git-diff.') && !document.activeElement?.closest(DIFF_PANEL)
    // Returns before preventDefault, so the key keeps its usual effect, such as typing a letter
    // into a field.
    if (isOutsideDiffPanel || (!shortcut.isGlobal && isEditable(event.target)) || !areShortcutsEnabled.value)
      return
    // The key is withheld from the page only if the registry reports that something fired.
    if (registry.trigger(binding, activeContext.value, appearance.isZenMode)) {
      // With 0 the browser takes back what Ctrl and the wheel have enlarged.
      if (!/^(?:Digit|Numpad)0$/.test(event.code))
        event.preventDefault()
      event.stopPropagation()
    }
  }

  async function load(): Promise<void> {
    storedBindings = readStoredBindings(await settings.loadShortcutBindings())
    defaultShortcuts.forEach(definition => registry.register(definition))
    registry.importBindings(storedBindings)
    registry.onTrigger((event) => { lastTriggeredEvent.value = event })
    refresh()
    // Added last, so that a key pressed while the settings are still being read triggers nothing.
    document.addEventListener('keydown', onKeyDown, { capture: true })
    isInitialized.value = true
  }

  // Keeps the promise of the first call, so later callers wait for the same run and the defaults
  // and the listener are not added twice.
  const initialize = () => loading ??= load()

  /** Hands the system-wide shortcut to the desktop process; a failure says why the system refused it. */
  async function updateGlobalToggle(binding?: KeyBinding | null): Promise<Result<unknown>> {
    try {
      // Without a binding null is sent in place of an accelerator.
      const { success, error } = await requireDesktopApi().sendAndReceive('globalShortcut:update', binding ? toAccelerator(binding) : null)
      return success ? Result.ok(undefined) : Result.err(new Error(error ?? 'Failed to register global shortcut'))
    }
    catch (error) {
      logDebug('Error updating global shortcut:', error)
      return Result.err(error instanceof Error ? error : new Error('Failed to update global shortcut'))
    }
  }

  async function updateBinding(id: string, binding?: KeyBinding | null): Promise<Result<unknown>> {
    // Must be read before the registry is changed, since both ways back below need it.
    const previous = registry.getShortcut(id)?.binding
    const updated = registry.updateBinding(id, binding)
    if (updated.isErr)
      return updated

    const isSystemWide = isRunningAsApp && id === GLOBAL_TOGGLE
    let outcome: Result<unknown> = isSystemWide ? await updateGlobalToggle(binding) : updated
    if (outcome.isOk) {
      outcome = await save()
      // The desktop process has already accepted the new keys when saving fails, so it gets the
      // previous ones again.
      if (outcome.isErr && isSystemWide)
        await updateGlobalToggle(previous)
    }
    if (outcome.isErr)
      registry.updateBinding(id, previous)
    refresh()
    return outcome
  }

  async function resetBinding(id: string): Promise<Result<unknown>> {
    const shortcut = registry.getShortcut(id)
    // Takes the path of any other change, so a failed reset is undone in the same way.
    return shortcut ? updateBinding(id, shortcut.defaultBinding) : Result.err(new Error('Shortcut not found'))
  }

  async function resetAllBindings(): Promise<Result<unknown>> {
    // Taken before the reset, as the only record from which a failed save can be undone.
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

  function register(definition: ShortcutDefinition): Result<KeyboardShortcut> {
    // This local Result hides the ref of the same name; refresh() still reaches the outer one.
    const registered = registry.register(definition)
    if (registered.isOk)
      refresh()
    return registered
  }

  function unregister(id: string): boolean {
    const isRemoved = registry.unregister(id)
    // The user may have given its keys to another shortcut.
    registry.importBindings(storedBindings)
    refresh()
    return isRemoved
  }

  /** Silences all shortcuts until the answer is called. */
  function acquireShortcutsLock(name = 'anonymous'): () => void {
    // The number keeps locks of the same name apart: 'dialog:1' and 'dialog:2' are released
    // separately, and releasing one twice does no harm.
    const token = `${name}:${++lockCount}`
    locks.value.add(token)
    return () => void locks.value.delete(token)
  }

  function triggerShortcut(id: string): boolean {
    const binding = registry.getShortcut(id)?.binding
    // Fires by way of the keys, so a shortcut without a binding answers false. Focus and diff
    // panel are not checked here, unlike in onKeyDown.
    return binding !== undefined && areShortcutsEnabled.value && registry.trigger(binding, activeContext.value, appearance.isZenMode)
  }

  void initialize()

  return {
    shortcuts,
    shortcutsByCategory,
    activeContext: readonly(activeContext),
    lastTriggeredEvent,
    isInitialized,
    areShortcutsEnabled,
    initialize,
    register,
    unregister,
    updateBinding,
    resetBinding,
    resetAllBindings,
    setActiveContext: (context?: string | null) => { activeContext.value = context ?? null },
    acquireShortcutsLock,
    // All callers share the one token 'legacy': disabling twice is undone by enabling once, while
    // locks from acquireShortcutsLock stay in force.
    setShortcutsEnabled: (isEnabled: boolean) => void (isEnabled ? locks.value.delete('legacy') : locks.value.add('legacy')),
    triggerShortcut,
    getShortcut: registry.getShortcut,
    getShortcutsByCategory: registry.getShortcutsByCategory,
    getShortcutsByContext: registry.getShortcutsByContext,
    findShortcutByBinding: registry.findShortcutByBinding,
    onTrigger: (listener: (event: ShortcutTriggerEvent) => void) => registry.onTrigger(listener),
    findConflicts: (binding: KeyBinding, excludeId?: string) => registry.getConflictDetector().findConflicts(binding, excludeId),
    createPlatformBinding,
    bindingsEqual,
  }
})
