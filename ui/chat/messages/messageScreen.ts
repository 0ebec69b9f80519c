import type { Component, InjectionKey } from 'vue'

/** Provided by a kind of conversation whose messages look different. It gets what the chat's own get: `node`, `parent` and `splitId`. */
export const messageScreen: InjectionKey<Component> = Symbol('messageScreen')
