import type { EventChannel } from '#shared/channels/channels.ts'

export type ThreadLogLevel = 'debug' | 'info' | 'warn' | 'error'

export interface ThreadStart { module: string, settings: unknown }

export type ThreadRequest = [id: number, name: string, args: unknown[]]

export type ThreadMessage
  = | [kind: 'answer', id: number, value: unknown]
    | [kind: 'failure', id: number, message: string]
    | [kind: 'log', level: ThreadLogLevel, text: string]
    | [kind: 'event', channel: EventChannel, payload: never]

/** Smaller ones may share their memory with other messages, and a copy of them takes no time. */
const MOVED_FROM_BYTES = 1 << 20

/** The memory of large bytes in lists and plain records, which the receiver takes from the sender. */
export function findMovableMemory(value: unknown, found = new Set<ArrayBuffer>()): ArrayBuffer[] {
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) {
    const memory = value instanceof ArrayBuffer ? value : value.buffer
    if (value.byteLength >= MOVED_FROM_BYTES && memory instanceof ArrayBuffer)
      found.add(memory)
  }
  else if (Array.isArray(value) || (value && Object.getPrototypeOf(value) === Object.prototype)) {
    for (const item of Object.values(value)) {
      if (typeof item === 'object')
        findMovableMemory(item, found)
    }
  }
  return [...found]
}
