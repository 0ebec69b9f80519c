/**
 * Turns the text of a keyboard shortcut into four modifier flags and a key; one spelling may stand
 * for a different modifier on macOS than elsewhere.
 */
export interface Accelerator {
  control: boolean
  alt: boolean
  shift: boolean
  meta: boolean
  key: string
}

const MODIFIERS: Record<string, keyof Omit<Accelerator, 'key'>> = {
  control: 'control',
  ctrl: 'control',
  alt: 'alt',
  option: 'alt',
  shift: 'shift',
  meta: 'meta',
  super: 'meta',
  command: 'meta',
  cmd: 'meta',
}

/** Reads "CommandOrControl+Shift+k"; nothing when it is malformed. */
export function parseAccelerator(text: string, platform: string): Accelerator | undefined {
  // The plus key itself stands last, behind the sign that joins.
  const [, modifiers = '', key] = /^((?:[^+]+\+)*)([^+]+|\+)$/.exec(text.trim()) ?? []
  // Text such as "Ctrl+" or "" does not match at all, so the key is missing; "Ctrl++" gives the
  // key "+".
  if (!key)
    return undefined
  // The key keeps the case it was written in; only modifier names are lowercased.
  const accelerator = { control: false, alt: false, shift: false, meta: false, key }
  // "ctrl+shift+" splits into "ctrl", "shift" and an empty piece, which the slice drops: it would
  // otherwise count as an unknown modifier.
  for (const name of modifiers.toLowerCase().split('+').slice(0, -1)) {
    const isEither = name === 'commandorcontrol' || name === 'cmdorctrl'
    const modifier = isEither ? (platform === 'darwin' ? 'meta' : 'control') : MODIFIERS[name]
    if (!modifier)
      return undefined
    accelerator[modifier] = true
  }
  return accelerator
}
