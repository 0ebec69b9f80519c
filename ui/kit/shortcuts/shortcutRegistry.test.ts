/*
 * Checks how a key press becomes a combination, how a combination is written for the system and
 * read back, and how the registry gives combinations out. The registry tests use a real
 * `ShortcutRegistry` with its own conflict detector, so they cover the two together. Each test
 * builds a new registry, because bindings and listeners live in the instance.
 */
import type { KeyBinding, KeyModifier } from '#ui/core/typing/keyBinding.ts'
import { describe, expect, it, vi } from 'vitest'
import { bindingKey, fromAccelerator, isValidBinding, normalizeKeyEvent, toAccelerator } from '#ui/core/typing/keyBinding.ts'
import { ShortcutRegistry } from './shortcutRegistry.ts'

const binding = (key: string, ...modifiers: KeyModifier[]): KeyBinding => ({ key, modifiers })
/**
 * All modifiers count as released unless `held`, which is spread last, overrides them.
 */
function press(key: string, code: string, held: Partial<KeyboardEvent> = {}) {
  return normalizeKeyEvent({ key, code, keyCode: 0, metaKey: false, ctrlKey: false, altKey: false, shiftKey: false, ...held })
}

describe('key combinations', () => {
  it.each([
    ['Meta and Control together are Meta', press('k', 'KeyK', { metaKey: true, ctrlKey: true }), 'meta+k'],
    ['Alt counts the physical key when it types a sign', press('˚', 'KeyK', { altKey: true }), 'alt+k'],
    ['Alt leaves the letters of a German keyboard where they are', press('z', 'KeyY', { altKey: true, ctrlKey: true }), 'alt+ctrl+z'],
    ['a dead key still gives its letter', press('Dead', 'KeyE', { ctrlKey: true }), 'ctrl+e'],
    ['Shift keeps the typed character', press('!', 'Digit1', { shiftKey: true }), 'shift+!'],
    ['arrows have short names', press('ArrowUp', 'ArrowUp'), 'up'],
    ['function keys keep their names', press('F5', 'F5'), 'f5'],
  ])('%s', (_, pressed, expected) => expect(bindingKey(pressed)).toBe(expected))

  it('needs a modifier for a single character', () => {
    // F5 may stand alone, while a plain letter may not; Shift as the key itself is no combination
    // even with its own modifier.
    expect([binding('k'), binding('F5'), binding('k', 'alt'), binding('Shift', 'shift')].map(isValidBinding)).toEqual([false, true, true, false])
  })

  it('names the primary modifier once for the system', () => {
    expect(toAccelerator(binding('k', 'meta', 'ctrl', 'shift'))).toBe('CommandOrControl+Shift+k')
  })

  // `toEqual` compares the modifiers in order, so they are listed here as `fromAccelerator`
  // returns them. The key "+" is the hard case, since the same sign joins the parts of an
  // accelerator.
  it.each([binding('k', 'ctrl', 'alt', 'shift'), binding('Space', 'alt'), binding('+', 'ctrl'), binding('F5')])('reads what it wrote for the system: %o', (chosen) => {
    expect(fromAccelerator(toAccelerator(chosen))).toEqual(chosen)
  })
})

describe('shortcut registry', () => {
  it('fires when the shortcut may fire, and tells whoever listens', () => {
    const registry = new ShortcutRegistry()
    const heard = vi.fn()
    registry.register({ id: 'a', name: 'A', defaultBinding: binding('k', 'ctrl') })
    const stop = registry.onTrigger(heard)
    // The definition leaves out `enableInZenMode`, which then counts as false, so zen mode blocks
    // the shortcut and the listener hears nothing. The capital K still finds the binding with the
    // small one.
    expect(registry.trigger(binding('K', 'ctrl'), true)).toBe(false)
    expect(registry.trigger(binding('K', 'ctrl'))).toBe(true)
    stop()
    registry.trigger(binding('k', 'ctrl'))
    // Of three triggers one is heard: the first was blocked, and the last came after `stop`.
    expect(heard).toHaveBeenCalledTimes(1)
  })

  it('refuses a combination that another shortcut holds, until that one lets it go', () => {
    const registry = new ShortcutRegistry()
    registry.register({ id: 'a', name: 'A', defaultBinding: binding('a', 'ctrl') })
    registry.register({ id: 'b', name: 'B', defaultBinding: binding('b', 'ctrl') })
    const refused = registry.updateBinding('b', binding('a', 'ctrl'))
    expect(refused.isErr && refused.error.message).toBe('Conflict with: a')
    // `a` gives up Ctrl+A in the same import that hands it to `b`; the unknown id `gone` is
    // skipped and does not turn up in the export.
    registry.importBindings({ a: null, b: binding('a', 'ctrl'), gone: binding('x', 'ctrl') })
    expect(registry.exportBindings()).toEqual({ a: undefined, b: binding('a', 'ctrl') })
  })

  it('lets a new shortcut take no keys that the user has chosen for another one', () => {
    const registry = new ShortcutRegistry()
    for (const id of ['new', 'old'])
      registry.register({ id, name: id, defaultBinding: binding(id[0]!, 'ctrl') })
    // Ctrl+N is the default of `new`, which the import does not name, so `new` loses it instead of
    // blocking the choice for `old`.
    registry.importBindings({ old: binding('n', 'ctrl') })
    expect(registry.exportBindings()).toEqual({ new: undefined, old: binding('n', 'ctrl') })
  })

  it.each([
    ['passed on from a later shortcut to an earlier one', { a: binding('b', 'ctrl'), b: binding('c', 'ctrl'), c: undefined }],
    ['exchanged', { a: binding('b', 'ctrl'), b: binding('a', 'ctrl'), c: binding('c', 'ctrl') }],
  ])('gives back combinations that were %s', (_, chosen) => {
    const registry = new ShortcutRegistry()
    for (const id of ['a', 'b', 'c'])
      registry.register({ id, name: id, defaultBinding: binding(id, 'ctrl') })
    // Applied one by one, `a` would be refused Ctrl+B while `b` still holds it. The import first
    // takes the keys from all three, so the order of the entries does not matter.
    registry.importBindings(chosen)
    expect(registry.exportBindings()).toEqual(chosen)
  })
})
