/*
 * Sends real key strokes through `user32.dll` and checks that shortcuts act, stop acting and
 * exclude each other. Everywhere but on Windows it only checks that shortcuts and windows on top
 * are refused without an exception.
 */
import { describe, expect, it, vi } from 'vitest'
import { setAboveOnWindows } from './desktopWindows.ts'
import { createWindowsShortcuts } from './windowsShortcuts.ts'

const KEYBOARD = 1
const KEY_RELEASE = 2
const INPUT_BYTES = 40
const [SHIFT, CONTROL] = [16, 17]

/** Only some versions of Node have the interface to the system's libraries without a flag. */
async function press(...codes: number[]) {
  const { dlopen } = await import('node:ffi')
  const { functions } = dlopen('user32.dll', { SendInput: { arguments: ['u32', 'buffer', 'i32'], return: 'u32' } })
  // Keys go down in the given order and up in reverse: 17, 16, 75 becomes down 17, 16, 75, then up
  // 75, 16, 17.
  const strokes = [...codes.map(code => ({ code, flags: 0 })), ...codes.toReversed().map(code => ({ code, flags: KEY_RELEASE }))]
  const inputs = strokes.map(({ code, flags }) => {
    const input = Buffer.alloc(INPUT_BYTES)
    input.writeUInt32LE(KEYBOARD, 0)
    input.writeUInt16LE(code, 8)
    input.writeUInt32LE(flags, 12)
    return input
  })
  // The system returns how many strokes it accepted, so a blocked one fails here and not later as
  // a missing action.
  expect(functions.SendInput(strokes.length, Buffer.concat(inputs), INPUT_BYTES)).toBe(strokes.length)
}

describe.runIf(process.platform === 'win32')('global shortcuts on Windows', () => {
  // One key for each way in which `codeOf` finds a code: the letter itself, the table, 111 + 5 =
  // 116 for F5, and the keyboard layout for the slash.
  it.each([['k', 75], ['PageUp', 33], ['F5', 116], ['/', 191]])('act on %s until they are released', async (key, code) => {
    const shortcuts = createWindowsShortcuts()
    const action = vi.fn()
    expect(await shortcuts.register(`CommandOrControl+Shift+${key}`, action)).toBe('registered')
    // Without Shift nothing may happen; a call from here would break the count of one below.
    await press(CONTROL, code)
    await press(CONTROL, SHIFT, code)
    // The press comes back as a line from another process, hence the wait.
    await vi.waitFor(() => expect(action).toHaveBeenCalledOnce())
    await shortcuts.unregisterAll()
    await press(CONTROL, SHIFT, code)
    expect(action).toHaveBeenCalledOnce()
  }, 30_000)

  it('are refused while another program holds the keys, and where no keyboard has them', async () => {
    const [ours, theirs] = [createWindowsShortcuts(), createWindowsShortcuts()]
    expect(await theirs.register('Alt+Up', () => {})).toBe('registered')
    expect(await ours.register('Alt+Up', () => {})).toBe('taken')
    // Resolves only when the other process has closed, so the keys are free for the next line.
    await theirs.unregister('Alt+Up')
    expect(await ours.register('Alt+Up', () => {})).toBe('registered')
    expect(await ours.register('Alt+NoSuchKey', () => {})).toBe('impossible')
    await ours.unregisterAll()
  }, 60_000)
})

it.runIf(process.platform !== 'win32')('gives no keys where the libraries of Windows cannot be called', async () => {
  expect(await createWindowsShortcuts().register('Alt+Up', () => {})).toBe('impossible')
  expect(await setAboveOnWindows(process.pid, true)).toBe(false)
})
