/*
 * Maps the `bindingKey` of a combination to the ids that hold it, so a conflict is found with one
 * lookup. A removal must name the same combination that was added, or the id stays in the map.
 */
import type { KeyBinding } from '#ui/core/typing/keyBinding.ts'
import { bindingKey } from '#ui/core/typing/keyBinding.ts'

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
    const key = bindingKey(binding)
    const ids = this.bindingsMap.get(key)
    ids?.delete(id)
    // An emptied set is dropped, so the map keeps just combinations in use.
    if (ids?.size === 0)
      this.bindingsMap.delete(key)
  }

  findConflicts(binding: KeyBinding, excludeId?: string): ShortcutConflict[] {
    const ids = [...this.bindingsMap.get(bindingKey(binding)) ?? []]
    return ids.filter(id => id !== excludeId).map(shortcutId => ({ shortcutId, binding }))
  }
}
