// @vitest-environment happy-dom
import type { MenuTemplate } from '#shared/channels/menu.ts'
import { describe, expect, it, vi } from 'vitest'
import { onAltTap } from './altTap.ts'
import { findMenuAction, toApplicationMenu } from './applicationMenu.ts'

// Each event is written as its type and, after a space, its key. "blur" and "move" have no key and
// are sent as plain events; no listener of onAltTap hears "move", only the changed window place
// counts.
it.each([
  ['Alt alone', ['keydown Alt', 'keyup Alt'], 1],
  ['Alt with a letter', ['keydown Alt', 'keydown f', 'keyup f', 'keyup Alt'], 0],
  ['Alt+Tab to another window', ['keydown Alt', 'blur', 'keyup Alt'], 0],
  ['Alt while the mouse moves the window', ['keydown Alt', 'move', 'keyup Alt'], 0],
])('%s opens the menu %s: %i', (_, events, times) => {
  const run = vi.fn()
  const stop = onAltTap(run)
  // Gives the window a known place before the first keydown stores it; "move" then makes it 40, so
  // the places differ at keyup.
  vi.stubGlobal('screenX', 0)
  for (const [type, key] of events.map(event => event.split(' '))) {
    if (type === 'move')
      vi.stubGlobal('screenX', 40)
    window.dispatchEvent(key ? new KeyboardEvent(type!, { key }) : new Event(type!))
  }
  // All cases share one window, so the listeners must go before the next case sends its events.
  stop()
  expect(run).toHaveBeenCalledTimes(times)
})

describe('application menu', () => {
  const template: MenuTemplate = [{ label: 'View', items: [
    { kind: 'role', role: 'zoomIn' },
    { kind: 'separator' },
    { kind: 'command', id: 'fontSize:increase', label: 'Increase Font Size', accelerator: 'Ctrl+Shift+.' },
  ] }]

  // Without a desktopApi the zoomIn role cannot run. The separator then stands first and is
  // dropped as well, which leaves one row of three.
  it('leaves out what nobody can carry out', () => {
    expect(toApplicationMenu(template, () => {})[0]!.items!.map(({ label }) => label)).toEqual(['Increase Font Size'])
  })

  it('offers what happens to the window only in the program\'s own', () => {
    // "quit" passes in a browser too, while "minimize" needs isOwnWindow. Its menu is left with no
    // rows and so disappears whole.
    const windowMenu: MenuTemplate = [{ label: 'File', items: [{ kind: 'role', role: 'quit' }] }, { label: 'Window', items: [{ kind: 'role', role: 'minimize' }] }]
    const labels = () => toApplicationMenu(windowMenu, () => {}).map(({ label }) => label)
    expect(labels()).toEqual(['File'])
    vi.stubGlobal('desktopApi', { isOwnWindow: true })
    expect(labels()).toEqual(['File', 'Window'])
    vi.unstubAllGlobals()
  })

  it.each([
    ['Shift makes another sign of it', { key: '>', code: 'Period', shiftKey: true }, 'fontSize:increase'],
    ['Alt is held too', { key: '>', code: 'Period', shiftKey: true, altKey: true }, undefined],
    ['a French keyboard has A in the place of Q', { key: 'a', code: 'KeyQ' }, undefined],
    ['a French keyboard has Q in the place of A', { key: 'q', code: 'KeyA' }, 'end'],
    ['a Russian keyboard types another letter', { key: 'й', code: 'KeyQ' }, 'end'],
    ['another layout has a sign in the place of Q', { key: '\'', code: 'KeyQ' }, undefined],
    ['a Hebrew keyboard has "/" on the key of Q', { key: '/', code: 'KeyQ', keyCode: 81 }, undefined],
    ['another layout has a letter in the place of a sign', { key: 'V', code: 'Period', shiftKey: true }, undefined],
  ])('knows a key when %s', (_, press, expected) => {
    // The second menu shows that the search runs through all menus. Ctrl is held in each case, so
    // what differs is the key, its place and the other modifiers.
    const keys: MenuTemplate = [...template, { label: 'File', items: [{ kind: 'command', id: 'end', label: 'End', accelerator: 'Ctrl+Q' }] }]
    const action = findMenuAction(keys, new KeyboardEvent('keydown', { ctrlKey: true, ...press }))
    // An action of kind "role" has no id, so the id is read only where there is one; no match
    // gives undefined as well.
    expect(action && 'id' in action ? action.id : undefined).toBe(expected)
  })
})
