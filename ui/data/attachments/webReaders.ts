import type { Component } from 'vue'
import type { WebContentResponse, YouTubeInfo } from '#shared/web/webContent.ts'
import type { Lazy } from '#ui/core/room.ts'
import { additions } from '#ui/core/room.ts'

export type WebReaderKind = 'webpage' | 'youTubeLink'

/** A way to read pages or videos of the web. */
export interface WebReader {
  id: string
  /** The first that is ready is asked; small numbers come first. */
  order: number
  kinds: WebReaderKind[]
  /** Reactive where it changes. */
  isReady: () => boolean
  /** Throws when the page cannot be read; its message is shown. What lies there may also be a file. */
  readPage?: (address: string, signal: AbortSignal) => Promise<WebContentResponse>
  readVideo?: (videoId: string, signal: AbortSignal) => Promise<YouTubeInfo>
  /** Stands in place of the field for addresses while no reader is ready: how to get one. */
  notice?: Lazy<Component>
}

/** The chosen service needs a key; the message says so. */
export class ReaderKeyMissing extends Error {}

declare module '#ui/core/room.ts' {
  interface Room { webReaders?: WebReader[] }
}

const readersOf = (kind: WebReaderKind) => additions('webReaders').filter(({ kinds }) => kinds.includes(kind)).sort((a, b) => a.order - b.order)

export const findWebReader = (kind: WebReaderKind): WebReader | undefined => readersOf(kind).find(reader => reader.isReady())

export const webReaderNotice = (kind: WebReaderKind): Lazy<Component> | undefined => readersOf(kind).find(({ notice }) => notice)?.notice
