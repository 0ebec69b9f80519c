import type { Component, InjectionKey } from 'vue'
import type { MessageNode } from '../tree/messageNode.ts'

/** Provided by a kind of conversation whose messages look different. It gets what the chat's own get: `node`, `parent` and `splitId`. */
export const messageScreen: InjectionKey<Component> = Symbol('messageScreen')

/** Provided beside it, for messages that are not drawn: the name over a reply, and a prompt's text as it is shown. */
export const messageWords: InjectionKey<{ authorOf: (reply: MessageNode) => string, showPrompt: (text: string) => string }> = Symbol('messageWords')
