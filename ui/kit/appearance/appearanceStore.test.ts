// @vitest-environment happy-dom
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { schemaSettings } from '#ui/data/schema/schema.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useAppearanceStore } from './appearanceStore.ts'

const root = document.documentElement

/** The store as the next start of the program finds it. */
async function reopen() {
  // A new Pinia forgets all stores, so whatever the next store knows must come from the database.
  setActivePinia(createPinia())
  // The settings have to be there before the appearance store is made, which reads its first
  // choices from their rows.
  await useSettingsStore().ensureLoaded()
  return useAppearanceStore()
}

describe('appearance', () => {
  let db: Awaited<ReturnType<typeof openTestWorkspaceDb>>
  beforeEach(async () => { db = await openTestWorkspaceDb() })

  // The font sizes cover three cases: text that is no number gives the default, "17.5" is cut to
  // 17 by `parseInt`, and 700 is held at the maximum. An unknown accent falls back to sky, but an
  // unknown accent for one colour becomes null, which means that the shared one applies.
  it.each([
    ['appearance.preferredFontSize', 'abc', { fontSize: 16 }],
    ['appearance.preferredFontSize', '17.5', { fontSize: 17 }],
    ['appearance.preferredFontSize', '700', { fontSize: 32 }],
    ['appearance.preferredCodeTheme.light', 'mud', { codeThemeLight: 'vitesse-light' }],
    ['appearance.preferredAccent', 'mud', { accent: 'sky' }],
    ['appearance.preferredAccent.light', 'mud', { accentOverrides: { light: null, dark: null } }],
    ['appearance.preferredMode', 'zen', { mode: 'zen' }],
  ])('reads %s "%s"', async (key, value, expected) => {
    await db.insert(schemaSettings).values({ key, value }).onConflictDoUpdate({ target: schemaSettings.key, set: { value } })
    expect((await reopen()).appearance).toMatchObject(expected)
  })

  it('shows a choice at once and finds it again at the next start', async () => {
    const kept = new Map<string, string>()
    // Stands in for the browser's storage and must be in place before the store is made, which
    // binds to it during setup.
    vi.stubGlobal('localStorage', { getItem: (key: string) => kept.get(key) ?? null, setItem: (key: string, value: string) => kept.set(key, value) })
    const store = await reopen()
    await store.setPreferredTheme('dark')
    await store.setAccent('rose', 'dark')
    await store.setFontStyle('home-alone')
    await store.setFontSize(99)
    const expectLook = () => {
      // The whole list is compared: "home-alone" brings no font, so no class for a font style may
      // remain.
      expect([...root.classList]).toEqual(['dark'])
      expect(root.style.fontSize).toBe('32px')
      expect(root.style.getPropertyValue('--custom-sans-font')).toBe('')
    }
    expectLook()
    // With the classes gone, the second check passes only if the reopened store sets them again by
    // itself.
    root.removeAttribute('class')
    const { appearance } = await reopen()
    expectLook()
    // The rose was chosen for dark alone, so the shared accent is still the default.
    expect(appearance).toMatchObject({ accent: 'rose', accentUniversal: 'sky', activeCodeTheme: 'vitesse-dark' })
    // The storage is written a tick after the value changes.
    await nextTick()
    expect(kept.get('appearance.lastTheme')).toBe('dark')
  })
})
