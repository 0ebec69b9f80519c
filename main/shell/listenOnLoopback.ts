import type { AddressInfo, Server } from 'node:net'
import { once } from 'node:events'

/**
 * Listens on both addresses of this machine. A browser takes either for "localhost": another program on one
 * of them would get what is meant for us, keys included. So a port counts as free only if both are.
 */
export async function listenOnLoopback<S extends Server>(createServer: () => S, ports: Iterable<number>): Promise<{ port: number, servers: S[] }> {
  let reason: unknown
  for (const candidate of ports) {
    const servers: S[] = []
    try {
      servers.push(await listen(createServer(), candidate, '127.0.0.1'))
      const { port } = servers[0]!.address() as AddressInfo
      const second = await listen(createServer(), port, '::1').catch((error) => {
        if (isTaken(error))
          throw error
        // This system has no IPv6.
      })
      return { port, servers: second ? [...servers, second] : servers }
    }
    catch (error) {
      servers.forEach(server => server.close())
      if (!isTaken(error))
        throw error
      reason = error
    }
  }
  throw reason
}

async function listen<S extends Server>(server: S, port: number, address: string): Promise<S> {
  server.listen(port, address)
  await once(server, 'listening')
  return server
}

const isTaken = (error: unknown) => ['EADDRINUSE', 'EACCES'].includes((error as NodeJS.ErrnoException).code ?? '')
