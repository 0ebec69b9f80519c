import { shallowReactive } from 'vue'

interface WaitingMessage {
  /** Catalogue key of what the reply waits for. */
  key?: string
  extras?: Record<string, unknown>
}

const messages = shallowReactive(new Map<string, WaitingMessage>())

/** Tells what a streaming reply waits for, until its first words come. */
export function setWaitingMessage(messageId: string, key: string, extras?: Record<string, unknown>): void {
  messages.set(messageId, { key, extras })
}

export const getWaitingMessage = (messageId: string): WaitingMessage => messages.get(messageId) ?? {}

/** A text may hold several phrasings. Each reply keeps to one of them. */
export function phraseFor(messageId: string, text: string): string {
  const phrases = text.split(' :: ')
  return phrases[[...messageId].reduce((sum, letter) => sum + letter.charCodeAt(0), 0) % phrases.length]!
}

export function clearWaitingMessage(messageId: string): void {
  messages.delete(messageId)
}
