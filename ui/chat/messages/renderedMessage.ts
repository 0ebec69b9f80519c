import type { InjectionKey } from 'vue'

/** Called by a text that is drawn: its message no longer has to keep its height. */
export const messageIsRendered: InjectionKey<() => void> = Symbol('messageIsRendered')
