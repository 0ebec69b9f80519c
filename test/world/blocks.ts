/*
 * Groups the pieces of speak into numbered blocks, where neighbours of the same type share a
 * block.
 */
import type { ReplyPiece, ReplyRequest } from './replies.ts'
import { speak } from './replies.ts'

type BlockPiece = Exclude<ReplyPiece, { type: 'error' }>

/** Some protocols send a reply as numbered blocks, each with a beginning and an end. */
export type BlockEvent
  = | { event: 'start' | 'end', index: number, piece: BlockPiece }
    | { event: 'piece', index: number, piece: BlockPiece }
    | { event: 'error', message: string }

export async function* speakInBlocks(request: ReplyRequest): AsyncGenerator<BlockEvent> {
  let open: BlockPiece | undefined
  let index = -1
  for await (const piece of speak(request)) {
    if (piece.type === 'error') {
      yield { event: 'error', message: piece.message }
      return
    }
    // Each tool call gets a block of its own: text, text, call, call are numbered 0, 0, 1, 2.
    if (open?.type !== piece.type || piece.type === 'tool-call') {
      if (open)
        yield { event: 'end', index, piece: open }
      index++
      yield { event: 'start', index, piece }
    }
    // The end event thus carries the last piece of its block. An error returns earlier and leaves
    // the block without an end.
    open = piece
    yield { event: 'piece', index, piece }
  }
  if (open)
    yield { event: 'end', index, piece: open }
}
