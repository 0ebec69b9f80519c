import type { KeyBinding } from '#ui/core/typing/keyBinding.ts'
import { Result } from '#ui/core/result.ts'
import { bindingsEqual, isValidBinding } from '#ui/core/typing/keyBinding.ts'
import { ShortcutConflictDetector } from './shortcutConflictDetector.ts'

export interface ShortcutDefinition {
  id: string
  /** Message key, or the text itself where there is none. The same holds for `description` and `badge`. */
  name: string
  /** Missing where the name says all. */
  description?: string
  category?: string
  defaultBinding?: KeyBinding
  enableInZenMode?: boolean
  /** The shortcut fires again and again while its keys are held. */
  repeats?: boolean
  /** Selector of the part of the page that has to have the focus. */
  within?: string
  badge?: string
}

export interface KeyboardShortcut extends ShortcutDefinition {
  category: string
  enableInZenMode: boolean
  /** The combination in force; none: the shortcut has no keys. */
  binding?: KeyBinding
}

export interface ShortcutTriggerEvent { shortcutId: string, binding?: KeyBinding, timestamp: number }

/** All shortcuts with the combinations in force. */
export class ShortcutRegistry {
  private readonly shortcuts = new Map<string, KeyboardShortcut>()
  private readonly conflictDetector = new ShortcutConflictDetector()
  private readonly triggerListeners = new Set<(event: ShortcutTriggerEvent) => void>()

  register(definition: ShortcutDefinition): Result<KeyboardShortcut> {
    const { id, name, defaultBinding } = definition
    if (!id || !name)
      return Result.err(new Error('Shortcut id and name are required'))
    if (defaultBinding && !isValidBinding(defaultBinding))
      return Result.err(new Error('Invalid key binding'))
    const shortcut: KeyboardShortcut = {
      ...definition,
      category: definition.category ?? 'custom',
      enableInZenMode: definition.enableInZenMode ?? false,
    }
    this.setBinding(id, undefined)
    this.shortcuts.set(id, shortcut)
    this.setBinding(id, defaultBinding)
    return Result.ok(shortcut)
  }

  unregister(id: string): boolean {
    this.setBinding(id, undefined)
    return this.shortcuts.delete(id)
  }

  updateBinding(id: string, binding?: KeyBinding | null): Result<void> {
    if (!this.shortcuts.has(id))
      return Result.err(new Error('Shortcut not found'))
    if (binding && !isValidBinding(binding))
      return Result.err(new Error('Invalid key binding'))
    const conflicts = binding ? this.conflictDetector.findConflicts(binding, id) : []
    if (conflicts.length > 0)
      return Result.err(new Error(`Conflict with: ${conflicts.map(({ shortcutId }) => shortcutId).join(', ')}`))
    this.setBinding(id, binding ?? undefined)
    return Result.ok(undefined)
  }

  private setBinding(id: string, binding?: KeyBinding): void {
    const shortcut = this.shortcuts.get(id)
    if (!shortcut)
      return
    if (shortcut.binding)
      this.conflictDetector.removeBinding(id, shortcut.binding)
    shortcut.binding = binding
    if (binding)
      this.conflictDetector.addBinding(id, binding)
  }

  getShortcut = (id: string) => this.shortcuts.get(id)
  getAllShortcuts = () => [...this.shortcuts.values()]
  findShortcutByBinding = (binding: KeyBinding) => this.getAllShortcuts().find(shortcut => shortcut.binding && bindingsEqual(shortcut.binding, binding))
  getConflictDetector = () => this.conflictDetector

  /** Fires the shortcut of this combination; false when there is none or it may not fire now. */
  trigger(binding: KeyBinding, isZenMode = false): boolean {
    const shortcut = this.findShortcutByBinding(binding)
    return shortcut !== undefined && this.triggerById(shortcut.id, isZenMode)
  }

  /** Also fires a shortcut that has no keys. */
  triggerById(id: string, isZenMode = false): boolean {
    const shortcut = this.shortcuts.get(id)
    if (!shortcut || (isZenMode && !shortcut.enableInZenMode))
      return false
    const event = { shortcutId: id, binding: shortcut.binding, timestamp: Date.now() }
    this.triggerListeners.forEach(listener => listener(event))
    return true
  }

  onTrigger(listener: (event: ShortcutTriggerEvent) => void): () => void {
    this.triggerListeners.add(listener)
    return () => void this.triggerListeners.delete(listener)
  }

  resetToDefaults(): void {
    for (const { id, defaultBinding } of this.shortcuts.values())
      this.setBinding(id, defaultBinding)
  }

  exportBindings(): Record<string, KeyBinding | undefined> {
    return Object.fromEntries(this.getAllShortcuts().map(({ id, binding }) => [id, binding]))
  }

  /**
   * All named shortcuts lose their keys first, since two may have changed places. Entries that no longer fit
   * are skipped; their shortcuts get back what they had if no other has taken it.
   */
  importBindings(bindings: Record<string, KeyBinding | null | undefined>): void {
    const entries = Object.entries(bindings).filter(([id]) => this.shortcuts.has(id))
    const before = this.exportBindings()
    for (const [id] of entries)
      this.setBinding(id, undefined)
    // Another shortcut that still holds a chosen combination has it only by default, and loses it.
    for (const { shortcutId } of entries.flatMap(([id, binding]) => binding ? this.conflictDetector.findConflicts(binding, id) : []))
      this.setBinding(shortcutId, undefined)
    for (const [id] of entries.filter(([id, binding]) => this.updateBinding(id, binding).isErr))
      this.updateBinding(id, before[id])
  }
}
