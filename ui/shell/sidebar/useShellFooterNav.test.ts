/*
 * Runs the footer's arrangement against a real test database, comparing the three stored settings
 * with what the composable shows. The wells and the folding flag live in the module and outlast a
 * new Pinia, so each test calls `load` before it looks at them.
 */
import { sql } from 'drizzle-orm'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { fetchSettingValueByKey, saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { useShellFooterNav } from './useShellFooterNav.ts'

/**
 * None is marked `desktopOnly`, so all three are shown wherever the tests run.
 */
const entries = ['persona', 'toolbox', 'settings'].map((id, order) => ({ id, order, label: id, icon: '', route: `/${id}` }))
/**
 * `stored()` answers in this order, which the arrays of expected values follow.
 */
const keys = ['visibleItems', 'hiddenItems', 'isHiddenExpanded'].map(name => `shellFooterNav.${name}`)
const stored = async () => (await Promise.all(keys.map(key => fetchSettingValueByKey(key)))).map(result => result.unwrap())

beforeEach(async () => {
  for (const level of ['debug', 'info', 'warn'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
})

describe('the footer of the sidebar', () => {
  // Each row gives the settings before and after loading: visible ids, hidden ids, folding flag.
  // The second row's list lacks its closing bracket, so parsing throws and the defaults are
  // written over it.
  it.each([
    ['starts with all areas in view', [null, null, null], ['["persona","toolbox","settings"]', '[]', '0']],
    ['starts anew when a list cannot be read', ['["toolbox"', '[]', '0'], ['["persona","toolbox","settings"]', '[]', '0']],
    ['opens as it was left', ['["settings","toolbox"]', '["persona"]', '0'], ['["settings","toolbox"]', '["persona"]', '0']],
  ])('%s', async (_, before, after) => {
    // `null` stands for a setting that was never saved.
    for (const [index, value] of before.entries()) {
      if (value !== null)
        await saveSettingValueByKey(keys[index]!, value)
    }
    const nav = useShellFooterNav(entries)
    await nav.load()
    expect(await stored()).toEqual(after)
    expect(nav.isHiddenExpanded.value).toBe(after[2] === '1')
    expect(JSON.stringify(nav.hiddenItems.value.map(({ id }) => id))).toBe(after[1])
  })

  it('keeps the arrangement when it could not be read', async () => {
    const before = ['["settings","toolbox"]', '["persona"]', '1']
    for (const [index, key] of keys.entries())
      await saveSettingValueByKey(key, before[index]!)
    // Without its table every read fails, while the rows survive to be compared once the name is
    // restored.
    await getWorkspaceDb().run(sql`ALTER TABLE settings RENAME TO away`)
    const nav = useShellFooterNav(entries)
    await nav.load()
    await getWorkspaceDb().run(sql`ALTER TABLE away RENAME TO settings`)
    expect(nav.visibleItems.value).toEqual(entries)
    // A change after the failed load shows in the list but must not be saved, or it would replace
    // the arrangement nobody could read.
    nav.visibleItems.value = []
    // Awaiting another write gives a save wrongly begun by the line above time to show up in the
    // comparison.
    await saveSettingValueByKey('another', '')
    expect(await stored()).toEqual(before)
  })

  it('stores what is dragged from one well to the other', async () => {
    const nav = useShellFooterNav(entries)
    await nav.load()
    const [persona, toolbox, settings] = nav.visibleItems.value
    nav.hiddenItems.value = [toolbox!]
    nav.visibleItems.value = [settings!, persona!]
    // The setters start their saves without handing back a promise, so the result has to be polled
    // for.
    await vi.waitFor(async () => expect(await stored()).toEqual(['["settings","persona"]', '["toolbox"]', '0']))
  })
})
