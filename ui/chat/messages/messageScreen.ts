import type { Component, InjectionKey } from 'vue'
import type { MessageNode } from '../tree/messageNode.ts'
import { inject } from 'vue'
import { authorOfReply } from './useReplyModel.ts'

/** Provided by a kind of conversation whose messages look different. It gets what the chat's own get: `node`, `parent` and `splitId`. */
export const messageScreen: InjectionKey<Component> = Symbol('messageScreen')

interface MessageWords {
  /** The name over a reply. */
  authorOf: (reply: MessageNode) => string
  /** A prompt's text as it is shown. */
  showPrompt: (text: string) => string
}

/** Provided beside it, for places that name messages without drawing them. */
export const messageWords: InjectionKey<MessageWords> = Symbol('messageWords')

export const useMessageWords = (): MessageWords => inject(messageWords, { authorOf: authorOfReply, showPrompt: text => text })
