import type { IncomingMessage } from 'node:http'
import { randomBytes } from 'node:crypto'

const PATIENCE_MS = 60_000

type Receive = (bytes: AsyncIterable<Uint8Array>) => Promise<unknown>

/** The sender of the file reports how that ended, and stops at the signal. */
export interface Offer extends Pick<PromiseWithResolvers<void>, 'resolve' | 'reject'> { path: string, signal: AbortSignal }

export interface Download {
  address: string
  /** Fails when the page has not fetched the whole file. */
  fetched: Promise<void>
  withdraw: () => void
}

/** Large files travel between the page and us as requests of their own: the bridge would take several times as long. */
export function createUploads() {
  const expected = new Map<string, Receive>()
  const offered = new Map<string, Offer>()

  return {
    /** Makes an address from which the page may fetch the file at this path, once. */
    offer(path: string): Download {
      const address = `/desktop-download/${randomBytes(32).toString('base64url')}`
      const { promise, resolve, reject } = Promise.withResolvers<void>()
      const fetched = promise.catch(() => {
        throw new Error('The file was not downloaded as a whole')
      })
      // A caller that does not wait for `fetched` need not handle its failure.
      fetched.catch(() => {})
      const stopper = new AbortController()
      offered.set(address, { path, signal: stopper.signal, resolve, reject })
      const expire = () => void (offered.delete(address) && reject())
      setTimeout(expire, PATIENCE_MS).unref()
      return {
        address,
        fetched,
        withdraw() {
          expire()
          stopper.abort()
        },
      }
    },
    take(address: string): Offer | undefined {
      const offer = offered.get(address)
      offered.delete(address)
      return offer
    },
    /** Answers the address to which the page may send one file. Only the caller on the bridge knows it. */
    expect(receive: Receive): string {
      const address = `/desktop-upload/${randomBytes(32).toString('base64url')}`
      expected.set(address, receive)
      setTimeout(() => expected.delete(address), PATIENCE_MS).unref()
      return address
    },
    /** Answers why the upload failed, empty when all is well, and nothing when no file is expected there. */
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
        // A browser reads the answer only after it has sent the whole file.
        request.resume()
        return (error as Error).message || 'The file could not be stored'
      }
    },
  }
}

export type Uploads = ReturnType<typeof createUploads>
