import { isMacPlatform } from '../desktop.ts'
import { t } from '../i18n/i18n.ts'

export const MODIFIERS = ['meta', 'ctrl', 'alt', 'shift'] as const
export type KeyModifier = typeof MODIFIERS[number]
export const isModifier = (key: string): key is KeyModifier => (MODIFIERS as readonly string[]).includes(key)

export interface KeyBinding {
  /** A character or a key's name: "k", "/", "Space", "Up", "F5". Letters compare without regard to case. */
  key: string
  modifiers: KeyModifier[]
  /** A fixed text in place of the formatted one. */
  display?: string
}

const PUNCTUATION: Record<string, string> = {
  Backslash: '\\',
  Equal: '=',
  Minus: '-',
  BracketLeft: '[',
  BracketRight: ']',
  Semicolon: ';',
  Quote: '\'',
  Comma: ',',
  Period: '.',
  Slash: '/',
  Backquote: '`',
  Space: 'Space',
}
const KEY_NAMES: Record<string, string> = { ' ': 'Space', 'ArrowUp': 'Up', 'ArrowDown': 'Down', 'ArrowLeft': 'Left', 'ArrowRight': 'Right' }

/** The character of a physical key without Shift or Alt. */
export function keyOfCode(code: string): string | undefined {
  if (code.startsWith('Key'))
    return code.slice(3).toLowerCase()
  if (code.startsWith('Digit'))
    return code.slice(5)
  return PUNCTUATION[code]
}

/** A keyboard of another script has the Latin letters at their usual places, where some write vowels or signs; all others type them. */
export function latinKey({ key, code, keyCode, shiftKey }: Pick<KeyboardEvent, 'key' | 'code' | 'keyCode' | 'shiftKey'>): string {
  // The Hebrew key of Q writes "/", which opens the list of shortcuts, and must not quit the program. An Arabic keyboard has "/" on L, with Shift.
  const isLetterKey = /^\p{L}$/u.test(key) || (keyCode >= 65 && keyCode <= 90 && (shiftKey || key !== '/'))
  return (isLetterKey && !/\p{Script=Latin}/u.test(key) && keyOfCode(code)) || key
}

type KeyEvent = Pick<KeyboardEvent, 'key' | 'code' | 'keyCode' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'>

/** The combination that was pressed. Where Alt types another character, the physical key counts. */
export function normalizeKeyEvent({ key, code, metaKey, ctrlKey, altKey, shiftKey }: KeyEvent): KeyBinding {
  const isNamed = key.startsWith('Arrow') || key === 'Enter' || key === 'Tab'
  const usesCode = code && ((altKey && !/^[a-z]$/i.test(key)) || (key.length > 1 && !isNamed))
  const pressed = (usesCode && keyOfCode(code)) || key
  const held = { meta: metaKey, ctrl: ctrlKey && !metaKey, alt: altKey, shift: shiftKey }
  return { key: KEY_NAMES[pressed] ?? pressed, modifiers: MODIFIERS.filter(modifier => held[modifier]) }
}

/** The same for a keyboard of another script as for a Latin one. */
export function normalizeLatinKeyEvent(event: KeyEvent): KeyBinding {
  const typed = normalizeKeyEvent(event)
  const latin = latinKey(event)
  return latin === event.key ? typed : { ...typed, key: latin }
}

/** The digit of a key that types it only with Shift, as on French and Czech keyboards. */
const digitOfKey = ({ key, code, shiftKey }: KeyEvent) => code.startsWith('Digit') && /^\d$/.test(key) === shiftKey ? keyOfCode(code) : undefined

/** All that pressed keys may stand for, the likeliest first. */
export function readingsOfKeyEvent(event: KeyEvent): KeyBinding[] {
  const typed = normalizeKeyEvent(event)
  // Many keyboards have "+" where others have "=", and some have "/" only with Shift.
  const plain = { '+': '=', '/': '/' }[typed.key] ?? digitOfKey(event)
  return [typed, normalizeLatinKeyEvent(event), ...plain ? [{ key: plain, modifiers: typed.modifiers.filter(modifier => modifier !== 'shift') }] : []]
}

/** One text for each combination, whatever the order of its modifiers. */
export const bindingKey = ({ key, modifiers }: KeyBinding): string => [...[...modifiers].sort(), key.toLowerCase()].join('+')

export const bindingsEqual = (a: KeyBinding, b: KeyBinding): boolean => bindingKey(a) === bindingKey(b)

/** A single character needs a modifier; a modifier alone is no binding. */
export function isValidBinding({ key, modifiers }: KeyBinding): boolean {
  if (!key || ['Meta', 'Control', 'Alt', 'Shift'].includes(key))
    return false
  return modifiers.length > 0 || key.length > 1
}

export function createPlatformBinding(key: string, primary = true, alt = false, shift = false): KeyBinding {
  const held = { meta: primary && isMacPlatform, ctrl: primary && !isMacPlatform, alt, shift }
  return { key, modifiers: MODIFIERS.filter(modifier => held[modifier]) }
}

const MAC_SYMBOLS = { meta: '⌘', ctrl: '⌃', alt: '⌥', shift: '⇧' }
const NAMES = { meta: isMacPlatform ? 'Cmd' : 'Win', ctrl: 'Ctl', alt: isMacPlatform ? 'Opt' : 'Alt', shift: 'Shf' }

/** What stands on the key: a Mac has signs, other keyboards have words of their language. */
export function modifierSymbol(modifier: KeyModifier): string {
  return isMacPlatform ? MAC_SYMBOLS[modifier] : t(`message.sendModifier.${modifier === 'meta' ? 'ctrl' : modifier}`)
}
export const modifierName = (modifier: KeyModifier): string => NAMES[modifier]

export function formatShortcutBinding({ key, modifiers, display }: KeyBinding): string {
  if (display)
    return display
  const held = MODIFIERS.filter(modifier => modifiers.includes(modifier)).map(modifierSymbol)
  return [...held, key.charAt(0).toUpperCase() + key.slice(1)].join(isMacPlatform ? '' : '+')
}

const ACCELERATOR_KEYS: Record<string, string> = { 'ArrowUp': 'Up', 'ArrowDown': 'Down', 'ArrowLeft': 'Left', 'ArrowRight': 'Right', ' ': 'Space' }

/** The form in which the desktop process registers a shortcut with the system. */
export function toAccelerator({ key, modifiers }: KeyBinding): string {
  const parts = [
    (modifiers.includes('ctrl') || modifiers.includes('meta')) && 'CommandOrControl',
    modifiers.includes('alt') && (isMacPlatform ? 'Option' : 'Alt'),
    modifiers.includes('shift') && 'Shift',
    ACCELERATOR_KEYS[key] ?? key,
  ]
  return parts.filter(Boolean).join('+')
}

/** What `toAccelerator` has written. */
export function fromAccelerator(accelerator: string): KeyBinding {
  const [, modifiers, key] = /^((?:(?:CommandOrControl|Option|Alt|Shift)\+)*)(.+)$/.exec(accelerator)!
  return createPlatformBinding(key!, modifiers!.includes('Control'), /Option|Alt/.test(modifiers!), modifiers!.includes('Shift'))
}
