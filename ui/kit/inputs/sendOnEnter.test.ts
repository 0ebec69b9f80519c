/*
 * Checks which key presses send a prompt, and how the choice is kept in two settings: the
 * modifier, and the older switch that knows only on and off. Each test starts with a new store.
 */
import type { SendModifier } from '#ui/core/typing/sendModifiers.ts'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { isSendKeyPress, useSendOnEnter } from './sendOnEnter.ts'

/**
 * A complete key press with nothing held; `held` comes last and so overrides single fields.
 */
function enter(held: Partial<KeyboardEvent> = {}) {
  return { key: 'Enter', isComposing: false, shiftKey: false, altKey: false, ctrlKey: false, metaKey: false, ...held }
}

describe('sending with Enter', () => {
  beforeEach(async () => {
    await openTestWorkspaceDb()
    setActivePinia(createPinia())
  })

  // "none" refuses Enter with a modifier held, while "shift" asks only for Shift and ignores an
  // additional Ctrl.
  it.each<[SendModifier, Partial<KeyboardEvent>, boolean]>([
    ['none', {}, true],
    ['none', { shiftKey: true }, false],
    ['none', { isComposing: true }, false],
    ['shift', { shiftKey: true, ctrlKey: true }, true],
    ['shift', {}, false],
  ])('with the modifier "%s" and %j: %s', (modifier, held, isSend) => {
    expect(isSendKeyPress(enter(held), modifier)).toBe(isSend)
  })

  it('takes over the choice of an installation that knew no modifiers', async () => {
    const settings = useSettingsStore()
    await settings.setSetting(SETTINGS_KEYS.SEND_ON_ENTER, '0', false)
    expect(await useSendOnEnter().loadModifier()).toBe('shift')
    expect(await settings.findSetting(SETTINGS_KEYS.SEND_MODIFIER, null)).toBe('shift')

    // An unknown modifier is read as "none", which also turns the older switch from "0" back to
    // "1".
    await settings.setSetting(SETTINGS_KEYS.SEND_MODIFIER, 'hyper', false)
    expect(await useSendOnEnter().loadModifier()).toBe('none')
    expect(await settings.findSetting(SETTINGS_KEYS.SEND_ON_ENTER, null)).toBe('1')
  })

  it('knows the choice before the next composer has read it', async () => {
    // Each call of useSendOnEnter makes its own ref, so the second one can know "ctrl" only from
    // the settings store.
    await useSendOnEnter().saveModifier('ctrl')
    expect(useSendOnEnter().sendModifier.value).toBe('ctrl')
  })
})
