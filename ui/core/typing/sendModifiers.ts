/** The keys that may have to be held with Enter to send a prompt. */
export const SEND_MODIFIERS = ['none', 'shift', 'alt', 'ctrl', 'meta'] as const
export type SendModifier = typeof SEND_MODIFIERS[number]
