/*
 * Compares the incremental hasher with Node's own SHA-256, feeding the same bytes in pieces of
 * different sizes.
 */
import { hash } from 'node:crypto'
import { expect, it } from 'vitest'
import { IncrementalSHA256 } from './incrementalSHA256.ts'

// 55 bytes are the most that fit one block with their padding: 55 + 1 + 8 = 64.
it.each([0, 1, 55, 56, 63, 64, 65, 119, 120, 200_000])('%i bytes have the digest that everybody gives them, in whichever pieces they come', (length) => {
  const bytes = Uint8Array.from({ length }, (_, index) => index * 31)
  for (const pieceLength of [length || 1, 7, 64, 100]) {
    const hasher = new IncrementalSHA256()
    for (let start = 0; start < length; start += pieceLength)
      hasher.update(bytes.subarray(start, start + pieceLength))
    expect(hasher.finalize()).toBe(`sha256:${hash('sha256', bytes)}`)
  }
})
