import type { InjectionKey } from 'vue'

/** Texts tell their message that they stand on the page, so that it no longer has to keep their place. */
export const messageIsRendered: InjectionKey<() => void> = Symbol('messageIsRendered')
