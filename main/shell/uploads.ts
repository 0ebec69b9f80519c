import type { IncomingMessage } from 'node:http'
import { randomBytes } from 'node:crypto'

const PATIENCE_MS = 60_000

type Receive = (bytes: AsyncIterable<Uint8Array>) => Promise<unknown>

/** Large files travel between the page and us as requests of their own: the bridge would take several times as long. */
export function createUploads() {
  const expected = new Map<string, Receive>()
  const offered = new Map<string, string>()

  return {
    /** Answers the address from which the page may fetch the file at this path, once. */
    offer(path: string): string {
      const address = `/desktop-download/${randomBytes(32).toString('base64url')}`
      offered.set(address, path)
      setTimeout(() => offered.delete(address), PATIENCE_MS).unref()
      return address
    },
    /** The path of the file that is offered there. */
    take(address: string): string | undefined {
      const path = offered.get(address)
      offered.delete(address)
      return path
    },
    /** Answers the address to which the page may send one file. Only who has asked over the bridge knows it. */
    expect(receive: Receive): string {
      const address = `/desktop-upload/${randomBytes(32).toString('base64url')}`
      expected.set(address, receive)
      setTimeout(() => expected.delete(address), PATIENCE_MS).unref()
      return address
    },
    /** Answers why it failed, empty when all is well, and nothing when no file is expected there. */
    async accept(address: string, request: IncomingMessage): Promise<string | undefined> {
      const receive = expected.get(address)
      if (!receive)
        return undefined
      expected.delete(address)
      try {
        await receive(request.iterator({ destroyOnReturn: false }))
        return ''
      }
      catch (error) {
        // A browser hears no answer before it has sent everything.
        request.resume()
        return (error as Error).message || 'The file could not be stored'
      }
    },
  }
}

export type Uploads = ReturnType<typeof createUploads>
