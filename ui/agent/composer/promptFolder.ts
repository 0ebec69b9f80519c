import type { InjectionKey } from 'vue'

/** Where the files that a prompt names lie. */
export const promptFolder: InjectionKey<() => string> = Symbol('promptFolder')
