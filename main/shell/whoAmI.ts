/*
 * Describes this machine and program, and looks up a port and a network address. The `local` type
 * gets the paths of log and data but no port; the others get a freshly probed port and an empty
 * `appData`.
 */
import type { AddressInfo } from 'node:net'
import type { WhoAmIInfo } from '#shared/channels/shell.ts'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { hostname, networkInterfaces } from 'node:os'
import { join } from 'node:path'
import { applicationName, applicationVersion, logsFolder, userDataPath } from './identity.ts'

export async function whoAmI(type: WhoAmIInfo['type']): Promise<WhoAmIInfo> {
  const isLocal = type === 'local'
  return {
    name: applicationName,
    version: applicationVersion,
    os: process.platform,
    status: 'ok',
    type,
    hostname: hostname(),
    port: isLocal ? undefined : await getAvailablePort(),
    appData: isLocal ? { logsPath: join(logsFolder, 'app.log'), dataPath: userDataPath } : {},
  }
}

/** A TCP port that was free a moment ago. */
export async function getAvailablePort(): Promise<number | undefined> {
  const server = createServer()
  try {
    // With port 0 the system itself picks one that is free.
    server.listen(0)
    await once(server, 'listening')
    const { port } = server.address() as AddressInfo
    // The port is released before it is answered, so another process can still take it before the
    // caller listens there.
    server.close()
    await once(server, 'close')
    return port
  }
  catch {
    return undefined
  }
}

/** The address under which other machines of the network reach this one. */
export function deviceNetworkIp(): string | undefined {
  return Object.values(networkInterfaces()).flat().find(entry => entry?.family === 'IPv4' && !entry.internal)?.address
}
