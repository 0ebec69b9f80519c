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
