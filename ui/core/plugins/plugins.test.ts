// @vitest-environment happy-dom
import type { MenuTemplate } from '#shared/channels/menu.ts'
import { mount } from '@vue/test-utils'
import { describe, expect, it, vi } from 'vitest'
import { h, ref, vModelText, withDirectives } from 'vue'
import { onAltTap } from './altTap.ts'
import { findMenuAction, toApplicationMenu } from './applicationMenu.ts'
import { keepComposingKeys } from './composingKeys.ts'
import { resizeDialog } from './dialogResize.ts'
import { endDoubleClicksWhereTheyBegan } from './doubleClicks.ts'
import { pressHeldKeysOnce } from './heldKeys.ts'
import { refuseStrayFiles } from './strayFiles.ts'

// All rows start from 400 by 300. Without Shift each side takes its own way: 400 + 40 and 300 +
// 10. With Shift both sides take the way that is larger whatever its sign, so 10 and -40 give 360
// by 260. The last two rows run into the limits: 320 by 220 at the least, and 24 less than each
// side of the window at the most.
it.each([
  ['a pull to the right and down', 40, 10, false, [440, 310]],
  ['a pull with Shift grows both sides by the larger way', 40, 10, true, [440, 340]],
  ['a pull up with Shift shrinks both', 10, -40, true, [360, 260]],
  ['a dialog stays usable', -900, -900, false, [320, 220]],
  ['a dialog stays in the window', 900, 900, false, [976, 676]],
])('%s', (_, dx, dy, isProportional, [width, height]) => {
  expect(resizeDialog({ width: 400, height: 300 }, { dx, dy, isProportional }, { width: 1000, height: 700 })).toEqual({ width, height })
})

// The keydown of a letter sets the flag in onAltTap back to false, and blur does the same, so the
// keyup of Alt that follows finds nothing to answer.
it.each([
  ['Alt alone', ['keydown Alt', 'keyup Alt'], 1],
  ['Alt with a letter', ['keydown Alt', 'keydown f', 'keyup f', 'keyup Alt'], 0],
  ['Alt+Tab to another window', ['keydown Alt', 'blur', 'keyup Alt'], 0],
  ['Alt while the mouse moves the window', ['keydown Alt', 'move', 'keyup Alt'], 0],
])('%s opens the menu %s: %i', (_, events, times) => {
  const run = vi.fn()
  const stop = onAltTap(run)
  vi.stubGlobal('screenX', 0)
  for (const [type, key] of events.map(event => event.split(' '))) {
    if (type === 'move')
      vi.stubGlobal('screenX', 40)
    // "keydown Alt" has a key and becomes a KeyboardEvent; "blur" has none and goes out as a plain
    // Event.
    window.dispatchEvent(key ? new KeyboardEvent(type!, { key }) : new Event(type!))
  }
  // Takes all four listeners off the window, which the tests of this file share.
  stop()
  expect(run).toHaveBeenCalledTimes(times)
})

it('an input method has its keys for itself, but for shortcuts', () => {
  const heard: string[] = []
  // Has to come before the listener below: stopImmediatePropagation holds back only listeners that
  // are still to be called.
  keepComposingKeys()
  window.addEventListener('keydown', ({ key }) => heard.push(key))
  for (const [key, ctrlKey] of [['Escape'], ['Enter'], ['ㄴ', true], ['Process', true], ['F5']] as const)
    window.dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey, isComposing: true }))
  // Process is refused although Ctrl is held. "ㄴ" counts as a shortcut only while isMacPlatform is
  // false, since a Mac is asked for metaKey instead.
  expect(heard).toEqual(['ㄴ', 'F5'])

  const text = ref('')
  // The field must stand in the document, or its keydown would not pass the listener on the
  // window.
  const field = mount(() => withDirectives(h('input', { 'onUpdate:modelValue': (value: string) => text.value = value }), [[vModelText, text.value]]), { attachTo: document.body }).element as HTMLInputElement
  field.dispatchEvent(new Event('compositionstart'))
  field.value = '한'
  // v-model takes nothing over between compositionstart and compositionend. Ctrl+S makes
  // handOverText send the field a compositionend, and only then does v-model write the value to
  // the ref.
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 's', ctrlKey: true, isComposing: true, bubbles: true }))
  expect(text.value).toBe('한')
})

it('a held key presses a button once, and goes on writing and scrolling where it was pressed', () => {
  pressHeldKeysOnce()
  document.body.innerHTML = '<button></button><input><textarea></textarea><p contenteditable="true"></p><ul></ul>'
  const elements = [...document.body.children]
  // dispatchEvent answers false once a listener has called preventDefault, which works only on a
  // cancelable event. True therefore means that the key may go on.
  const press = (element: Element, key: string, repeat: boolean) => element.dispatchEvent(new KeyboardEvent('keydown', { key, repeat, bubbles: true, cancelable: true }))
  const goesOn = (key: string, pressedOn?: Element) => elements.filter(element => press(pressedOn ?? element, key, false) && press(element, key, true)).map(({ localName }) => localName)
  // The input is not among LINES, so its repeated Enter is stopped like that of the button.
  expect(goesOn('Enter')).toEqual(['textarea', 'p'])
  expect(goesOn(' ')).toEqual(['input', 'textarea', 'p', 'ul'])
  expect(goesOn('Escape')).toEqual([])
  // A button such as "Edit" may lead into a field, which must not take the repeats.
  expect([goesOn('Enter', elements[0]), goesOn(' ', elements[0])]).toEqual([[], []])
})

it('the second half of a double click is for the button that the first one has pressed', () => {
  endDoubleClicksWhereTheyBegan()
  const heard = vi.fn()
  // The guard learns the pressed element from pointerdown, not from the click; without this it
  // would judge a click by an earlier press.
  const press = (button: Element) => button.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  function click(button: HTMLElement, detail: number): void {
    button.onclick = heard
    press(button)
    button.dispatchEvent(new MouseEvent('click', { detail, bubbles: true }))
  }
  // Answers how many of the two clicks reached a button. The button is looked up anew for the
  // second one, because "then" may have replaced it.
  function clickTwice(then: (first: Element) => void): number {
    document.body.innerHTML = '<button>Send</button>'
    heard.mockClear()
    for (const detail of [1, 2]) {
      const button = document.querySelector('button')!
      click(button, detail)
      then(button)
    }
    return heard.mock.calls.length
  }
  // The element is still the same, so its new text does not matter.
  expect(clickTwice(button => button.textContent = 'Sent')).toBe(2)
  // Another element with another look: "Stop" against the "Send" noted at the first click.
  expect(clickTwice(button => button.outerHTML = '<button>Stop</button>')).toBe(1)
  expect(clickTwice(button => button.outerHTML = '<button>Send</button>'), 'the next arrow of its kind').toBe(2)
  // The button is the same, but the menu was not among the overlays noted at the first click.
  expect(clickTwice(button => button.insertAdjacentHTML('afterend', '<div role="menu"></div>'))).toBe(1)

  document.body.innerHTML = '<button>Stop</button>'
  click(document.querySelector('button')!, 1)
  heard.mockClear()
  document.body.innerHTML = '<button>Order</button>';
  // Only a click with detail 1 renews what the guard has noted. Both clicks are compared with
  // "Stop", and stopping the second does not make "Order" the new first.
  [2, 3].forEach(detail => click(document.querySelector('button')!, detail))
  expect(heard, 'a third click').not.toHaveBeenCalled()

  document.body.innerHTML = '<button>Stop</button>';
  [1, 2].forEach(detail => click(document.querySelector('button')!, detail))
  heard.mockClear()
  document.body.innerHTML = '<button>Order</button>'
  click(document.querySelector('button')!, 3)
  expect(heard, 'a third click after the second was heard').not.toHaveBeenCalled()

  document.body.innerHTML = '<button>Save</button><button>Run</button>'
  const [save, run] = document.querySelectorAll('button')
  click(save!, 1)
  heard.mockClear()
  press(run!)
  click(run!, 2)
  expect(heard, 'a button that sent no click as it was not ready yet').toHaveBeenCalledOnce()
})

it('refuses files where nobody takes them, but leaves a text field the address of a picture', () => {
  refuseStrayFiles()
  document.body.innerHTML = '<p></p><textarea></textarea><input type="file"><div></div>'
  // Stands for a place that takes files itself, which it tells by preventDefault.
  document.querySelector('div')!.addEventListener('drop', event => event.preventDefault())
  const dropOnEach = (...types: string[]) => [...document.body.children].map((element) => {
    // A plain object is enough, as the test only reads back whether "copy" has been turned into
    // "none".
    const dataTransfer = { types, dropEffect: 'copy' }
    element.dispatchEvent(Object.assign(new Event('drop', { bubbles: true, cancelable: true }), { dataTransfer }))
    return dataTransfer.dropEffect
  })
  expect(dropOnEach('Files')).toEqual(['none', 'none', 'copy', 'copy'])
  // With an address among the types the textarea keeps its drop, while the paragraph still refuses
  // it.
  expect(dropOnEach('text/uri-list', 'Files')).toEqual(['none', 'copy', 'copy', 'copy'])
  expect(dropOnEach('text/plain')).toEqual(['copy', 'copy', 'copy', 'copy'])
})

describe('application menu', () => {
  const template: MenuTemplate = [{ label: 'View', items: [
    { kind: 'role', role: 'zoomIn' },
    { kind: 'separator' },
    { kind: 'command', id: 'fontSize:increase', label: 'Increase Font Size', accelerator: 'Ctrl+Shift+.' },
  ] }]

  it('leaves out what nobody can carry out', () => {
    expect(toApplicationMenu(template, () => {})[0]!.items!.map(({ label }) => label)).toEqual(['Increase Font Size'])
  })

  it('offers what happens to the window only in the program\'s own', () => {
    const windowMenu: MenuTemplate = [{ label: 'File', items: [{ kind: 'role', role: 'quit' }] }, { label: 'Window', items: [{ kind: 'role', role: 'minimize' }] }]
    // A function, because the menu has to be built again after desktopApi is stubbed.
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
    ['another layout has a letter in the place of a sign', { key: 'V', code: 'Period', shiftKey: true }, undefined],
  ])('knows a key when %s', (_, press, expected) => {
    const keys: MenuTemplate = [...template, { label: 'File', items: [{ kind: 'command', id: 'end', label: 'End', accelerator: 'Ctrl+Q' }] }]
    // Ctrl is held in every row. "й" is found by its place on KeyQ, but "a" on the same place is
    // not, as it is a letter of its own that Ctrl+Q does not name.
    const action = findMenuAction(keys, new KeyboardEvent('keydown', { ctrlKey: true, ...press }))
    expect(action && 'id' in action ? action.id : undefined).toBe(expected)
  })
})
