/*
 * Maps each combination, in the form bindingKey gives it, to the ids of the shortcuts that hold
 * it, so that a lookup need not walk through them. The map is kept up binding by binding or
 * rebuilt from a whole list, and the conflict checks all rest on findConflicts.
 */
import type { KeyBinding } from './keyBinding.ts'
import type { KeyboardShortcut } from './shortcutRegistry.ts'
import { bindingKey } from './keyBinding.ts'

export interface ShortcutConflict { shortcutId: string, binding: KeyBinding }

/** Knows which shortcuts hold a combination. */
export class ShortcutConflictDetector {
  private readonly bindingsMap = new Map<string, Set<string>>()

  addBinding(id: string, binding: KeyBinding): void {
    const key = bindingKey(binding)
    const ids = this.bindingsMap.get(key) ?? new Set()
    this.bindingsMap.set(key, ids.add(id))
  }

  removeBinding(id: string, binding: KeyBinding): void {
    // Needs the binding under which the id was added; another one leaves the old entry standing.
    const key = bindingKey(binding)
    const ids = this.bindingsMap.get(key)
    ids?.delete(id)
    if (ids?.size === 0)
      this.bindingsMap.delete(key)
  }

  findConflicts(binding: KeyBinding, excludeId?: string): ShortcutConflict[] {
    const ids = [...this.bindingsMap.get(bindingKey(binding)) ?? []]
    // With a and b on the same keys, excluding a leaves b as the only conflict.
    return ids.filter(id => id !== excludeId).map(shortcutId => ({ shortcutId, binding }))
  }

  hasConflict(binding: KeyBinding, excludeId?: string): boolean {
    return this.findConflicts(binding, excludeId).length > 0
  }

  clear(): void {
    this.bindingsMap.clear()
  }

  updateFromShortcuts(shortcuts: ReadonlyMap<string, KeyboardShortcut>): void {
    this.clear()
    for (const { id, binding } of shortcuts.values()) {
      if (binding)
        this.addBinding(id, binding)
    }
  }

  validateBinding(binding: KeyBinding, shortcuts: ReadonlyMap<string, KeyboardShortcut>, excludeId?: string) {
    // The shortcut is undefined if the given map lacks an indexed id.
    const conflicts = this.findConflicts(binding, excludeId).map(({ shortcutId }) => ({ shortcut: shortcuts.get(shortcutId), binding }))
    return { isValid: conflicts.length === 0, conflicts }
  }
}
