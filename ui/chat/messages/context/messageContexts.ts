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
  /** Names the message's data of this kind; nothing where it has none. When the name changes, the data are read anew. */
  referenceOf: (node: MessageNode) => string | null | undefined
  /** Reads the data when the user opens the kind. Without `load` the message holds them itself. */
  load?: (node: MessageNode) => Promise<Result<T>>
  /** The number beside the title, once it is known. */
  count?: (node: MessageNode, data?: T) => number | undefined
  /** Gets `node`, `splitId` and `data`. Its event `refresh` reads the data anew. */
  list: Lazy<Component>
  /** With this function the data are read at once, and the kind opens by itself where something is missing. */
  needsAttention?: (data: T) => boolean
  /** For a kind that is open until the user folds it, which the message remembers. Its list shows above the line, and folds by its event `fold`. */
  folding?: { isFolded: (node: MessageNode) => boolean, fold: (node: MessageNode, isFolded: boolean) => void }
}

declare module '#ui/core/room.ts' {
  interface Room {
    messageContexts?: MessageContextKind[]
  }
}
