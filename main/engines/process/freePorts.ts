import { once } from 'node:events'
import { createServer } from 'node:net'

/** Some systems let a program listen on all addresses beside one that has this machine's own. */
const ADDRESSES = ['127.0.0.1', '0.0.0.0']

/** Found out by listening there: the system's tools for it may be missing. */
export async function isPortFree(port: number): Promise<boolean> {
  for (const host of ADDRESSES) {
    const server = createServer()
    try {
      server.listen({ port, host, exclusive: true })
      await once(server, 'listening')
    }
    catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EADDRINUSE')
        return false
      throw error
    }
    server.close()
    await once(server, 'close')
  }
  return true
}

export const isPort = (port: unknown): port is number => Number.isInteger(port) && Number(port) >= 1 && Number(port) <= 65535

/** The ports of our engines, and of programs that users run beside them. */
const KNOWN_PORTS = [11434, 11435, 11445, 11454, 11464, 11932]

/** The wished port, or else the first free one that no other program is known to use. */
export async function findFreePort(wish: number): Promise<number> {
  if (await isPortFree(wish))
    return wish
  for (let port = 11_000; port <= 20_000; port++) {
    if (!KNOWN_PORTS.includes(port) && await isPortFree(port))
      return port
  }
  throw new Error('No free port was found')
}
