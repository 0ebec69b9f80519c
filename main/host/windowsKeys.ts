import type { ShortcutOutcome } from './host.ts'
import { dlopen } from 'node:ffi'
import { writeSync } from 'node:fs'

// Runs as a process of its own on Windows, since waiting for keys holds it. It takes a key and its modifiers, prints
// the outcome, and then "pressed" each time. Where `node:ffi` is missing or has changed, it ends without a word.

const NO_REPEAT = 0x4000
const HOT_KEY_MESSAGE = 0x312
const MESSAGE_BYTES = 48
const ANY_PROCESS = 0xFFFFFFFF

const CODES: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Pause: 19,
  Escape: 27,
  Space: 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  Left: 37,
  Up: 38,
  Right: 39,
  Down: 40,
  PrintScreen: 44,
  Insert: 45,
  Delete: 46,
  ContextMenu: 93,
}

const { functions: system } = dlopen('user32.dll', {
  RegisterHotKey: { arguments: ['u64', 'i32', 'u32', 'u32'], return: 'i32' },
  GetMessageW: { arguments: ['buffer', 'u64', 'u32', 'u32'], return: 'i32' },
  AllowSetForegroundWindow: { arguments: ['u32'], return: 'i32' },
  VkKeyScanW: { arguments: ['u16'], return: 'i16' },
})

/** -1 when the keyboard has no such key. */
function codeOf(key: string): number {
  // The codes of these keys are the same on all keyboards, also those of another script.
  if (/^[a-z\d]$/i.test(key))
    return key.toUpperCase().charCodeAt(0)
  if (/^F\d+$/.test(key))
    return 111 + Number(key.slice(1))
  if (key.length > 1)
    return CODES[key] ?? -1
  const found = system.VkKeyScanW(key.charCodeAt(0))
  return found === -1 ? -1 : found & 0xFF
}

function register(code: number, modifiers: number): ShortcutOutcome {
  if (code === -1)
    return 'impossible'
  return system.RegisterHotKey(0n, 1, modifiers | NO_REPEAT, code) === 0 ? 'taken' : 'registered'
}

// Written at once: what waits in a stream would never leave a process that is held.
const say = (word: string) => writeSync(1, `${word}\n`)

const [key = '', modifiers] = process.argv.slice(2)
const outcome = register(codeOf(key), Number(modifiers))
say(outcome)
if (outcome === 'registered') {
  while (system.GetMessageW(Buffer.alloc(MESSAGE_BYTES), 0n, HOT_KEY_MESSAGE, HOT_KEY_MESSAGE) > 0) {
    // Only the process that got the keys may bring a window to the front. The window is the browser's.
    system.AllowSetForegroundWindow(ANY_PROCESS)
    say('pressed')
  }
}
