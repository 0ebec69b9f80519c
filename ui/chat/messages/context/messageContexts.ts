import type { Component } from 'vue'
import type { Result } from '#ui/core/result.ts'
import type { Lazy } from '#ui/core/room.ts'
import type { MessageNode } from '../../tree/messageNode.ts'

/** Something that went into a message, or came with it. Closed, it is a word in the line that all kinds share. */
export interface MessageContextKind<T = any> {
  id: string
  /** Small numbers come first. */
  order: number
  /** Message key. */
  title: string
  icon: string
  /** What the message refers to; nothing where it has none of this kind. When it changes, it is read anew. */
  referenceOf: (node: MessageNode) => string | null | undefined
  /** Reads it when somebody opens it. Without this the message holds everything itself. */
  load?: (node: MessageNode) => Promise<Result<T>>
  /** How many there are, once that is known. */
  count?: (node: MessageNode, data?: T) => number | undefined
  /** Gets `node`, `splitId` and `data`. Its event `refresh` reads the data anew. */
  list: Lazy<Component>
  /** Then it is read at once and opens by itself: what is missing must not be looked for. */
  needsAttention?: (data: T) => boolean
  /** For a kind that is open until it is folded, which the message remembers. Its list then stands for itself, and folds by its event `fold`. */
  folding?: { isFolded: (node: MessageNode) => boolean, fold: (node: MessageNode, isFolded: boolean) => void }
}

declare module '#ui/core/room.ts' {
  interface Room {
    messageContexts?: MessageContextKind[]
  }
}
