// @vitest-environment happy-dom
import { sql } from 'drizzle-orm'
import { createPinia, disposePinia, getActivePinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { createPlatformBinding } from '#ui/core/typing/keyBinding.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { useKeyboardShortcutsStore } from './keyboardShortcutsStore.ts'

beforeEach(async () => {
  await openTestWorkspaceDb()
  // A fresh Pinia gives each test its own store. The store begins to load as soon as it is
  // created, so tests that need stored combinations save them before they first call
  // useKeyboardShortcutsStore.
  setActivePinia(createPinia())
})
// Disposing ends the store's keydown listener. It sits on the document, which the tests share, so
// an earlier store would otherwise go on answering keys in later tests.
afterEach(() => disposePinia(getActivePinia()!))

it('starts with what can be read of the stored combinations', async () => {
  // Four cases in order: 5 is no binding and {key: 'k'} lacks its modifiers, so both are dropped
  // and the defaults "," and "s" stay. null is valid and means that the user removed the keys. The
  // last entry is complete and gives "m" to a shortcut without default keys.
  const stored = { 'general.settings': 5, 'general.new-split': { key: 'k' }, 'general.toggle-sidebar': null, 'appearance.cycle-mode': { key: 'm', modifiers: ['alt'] } }
  await saveSettingValueByKey(SETTINGS_KEYS.SHORTCUT_BINDINGS, JSON.stringify(stored))
  const store = useKeyboardShortcutsStore()
  await store.initialize()
  const keys = Object.keys(stored).map(id => store.getShortcut(id)?.binding?.key)
  expect(keys).toEqual([',', 's', undefined, 'm'])
})

it('keeps keys that the user took from a shortcut which this build lacks', async () => {
  // The same keys as the toolbox has by default, so the two shortcuts compete until the toolbox is
  // unregistered.
  const toolboxKeys = createPlatformBinding('t', true, true)
  await saveSettingValueByKey(SETTINGS_KEYS.SHORTCUT_BINDINGS, JSON.stringify({ 'navigation.open-model-squad': toolboxKeys }))
  const store = useKeyboardShortcutsStore()
  await store.initialize()
  store.unregister('navigation.open-toolbox')
  // Looks in the translated list, so the name is the English text and not its message key.
  expect(store.shortcuts.find(({ name }) => name === 'Open Model Squad')?.binding).toEqual(toolboxKeys)
})

it('finds the keys of other keyboards, after those that the user recorded on them', async () => {
  await saveSettingValueByKey(SETTINGS_KEYS.SHORTCUT_BINDINGS, JSON.stringify({ 'general.toggle-workspace': createPlatformBinding('и') }))
  const store = useKeyboardShortcutsStore()
  await store.initialize()
  const fired: string[] = []
  store.onTrigger(({ shortcutId }) => void fired.push(shortcutId))
  // Each row holds the written key, the physical key's code, whether Shift is down, and the old
  // keyCode where it matters.
  const keys = [
    ['л', 'KeyK'],
    // The key of "B" writes "и" here, which the user has recorded for another shortcut.
    ['и', 'KeyB'],
    // A German letter on the key that writes "-" elsewhere.
    ['ß', 'Minus'],
    // "+" on a number pad, on a German keyboard, and with Shift on an English one.
    ['+', 'NumpadAdd'],
    ['+', 'BracketRight'],
    ['+', 'Equal', true],
    ['/', 'Digit7', true],
    ['?', 'Slash', true],
    // French keys write digits only with Shift. The first one of a Czech keyboard writes "+".
    ['à', 'Digit0'],
    ['0', 'Digit0', true],
    ['+', 'Digit1'],
    // An English keyboard writes ")" with Shift.
    [')', 'Digit0', true],
    // An Arabic keyboard writes a sign on the key of "O".
    ['×', 'KeyO', true, 79],
  ] as const
  // Dispatched on the document itself, which is no Element, so the store answers at once without
  // looking for an editor.
  for (const [key, code, shiftKey, keyCode] of keys)
    document.dispatchEvent(new KeyboardEvent('keydown', { key, code, ctrlKey: true, shiftKey, keyCode }))
  const [larger, usual] = ['appearance.increase-font-size', 'appearance.reset-font-size']
  const help = 'general.show-keyboard-shortcuts-help'
  // Thirteen presses give ten triggers: "ß" and ")" fire nothing, and "/" and "?" together ask for
  // the help once.
  expect(fired).toEqual(['general.command-palette', 'general.toggle-workspace', larger, larger, larger, help, usual, usual, larger, 'general.new-conversation'])

  // The browser takes back its own zoom by the same keys.
  const reset = new KeyboardEvent('keydown', { key: '0', code: 'Digit0', ctrlKey: true, cancelable: true })
  // Ctrl+0 fires the shortcut, yet its default is not prevented.
  document.dispatchEvent(reset)
  expect([fired.at(-1), reset.defaultPrevented]).toEqual(['appearance.reset-font-size', false])
})

it('fires once while its keys are held, unless it goes on in steps', async () => {
  const store = useKeyboardShortcutsStore()
  await store.initialize()
  const fired: string[] = []
  store.onTrigger(({ shortcutId }) => void fired.push(shortcutId))
  // dispatchEvent returns false when a listener prevented the default, so false means here that
  // the store took the key.
  const press = (key: string, shiftKey: boolean, repeat: boolean) => document.dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey: true, shiftKey, repeat, cancelable: true }))
  // The browser must not hear the repeats either.
  expect([false, true, true].map(repeat => press('S', true, repeat))).toEqual([false, false, false])
  press('-', false, false)
  press('-', false, true)
  // The split fires for the first of three presses, while the font size, marked as repeating, also
  // fires for the held one.
  expect(fired).toEqual(['general.new-split', 'appearance.decrease-font-size', 'appearance.decrease-font-size'])
})

it('hears the keys of a panel only while the focus is there', async () => {
  // The panel's shortcuts have no default keys, so the test has to store some.
  await saveSettingValueByKey(SETTINGS_KEYS.SHORTCUT_BINDINGS, JSON.stringify({ 'workspace-git-diff.next-file': createPlatformBinding('j') }))
  const store = useKeyboardShortcutsStore()
  await store.initialize()
  const fired: string[] = []
  store.onTrigger(({ shortcutId }) => void fired.push(shortcutId))
  document.body.innerHTML = '<button>Outside</button><aside data-workspace-git-diff-panel="true"><button>Inside</button></aside>'
  const press = () => {
    const event = new KeyboardEvent('keydown', { key: 'j', ctrlKey: true, bubbles: true, cancelable: true })
    // The store judges by the focused element. Focusing each button before the press is therefore
    // what makes the difference between outside and inside.
    document.activeElement!.dispatchEvent(event)
    return event.defaultPrevented
  }
  const wasTaken = [...document.querySelectorAll('button')].map((button) => {
    button.focus()
    return press()
  })
  expect([wasTaken, fired]).toEqual([[false, true], ['workspace-git-diff.next-file']])
})

it('leaves the keys of an editor for formatted text to it', async () => {
  const store = useKeyboardShortcutsStore()
  await store.initialize()
  const fired: string[] = []
  store.onTrigger(({ shortcutId }) => void fired.push(shortcutId))
  const editor = Object.assign(document.createElement('div'), { innerHTML: '<p>Text</p>' })
  // Becomes the attribute data-hears-keys-first, by which the store recognizes such an editor.
  editor.dataset.hearsKeysFirst = ''
  // Registered before the store adds its own listener to the same element, so it runs first and
  // the store sees "b" as already handled.
  editor.addEventListener('keydown', event => event.key === 'b' && event.preventDefault())
  // The store listens on the document, so keys in a detached element would never reach it.
  document.body.append(editor)
  // The store adds its listener at each press. As it is the same function, the element keeps it
  // once, and the second "k" fires once, not twice.
  for (const key of ['b', 'k', 'b', 'k'])
    editor.firstChild!.dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey: true, bubbles: true, cancelable: true }))
  expect(fired).toEqual(['general.command-palette', 'general.command-palette'])
})

it('gives a shortcut its keys back when new ones cannot be stored', async () => {
  const store = useKeyboardShortcutsStore()
  await store.initialize()
  const before = store.getShortcut('general.settings')?.binding
  // SQLite then refuses writes on this connection but still reads, so saving fails after the
  // registry has already taken the new keys.
  await getWorkspaceDb().run(sql`PRAGMA query_only = ON`)
  expect((await store.updateBinding('general.settings', createPlatformBinding('j'))).isErr).toBe(true)
  expect(store.getShortcut('general.settings')?.binding).toEqual(before)
})
