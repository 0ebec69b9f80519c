import type { ThreadService } from '#main/threads/threadService.ts'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { getQuickJS } from '@tootallnate/quickjs-emscripten'
import { createPacResolver } from 'pac-resolver'
import { deviceNetworkIp } from './whoAmI.ts'

export interface ProxyScriptFunctions {
  findProxy: (script: string, address: string) => Promise<string>
  /** Answers at once, unless a script keeps the thread busy. */
  isFree: () => boolean
}

/** Runs the scripts that choose proxies in a thread of its own, since some of them never end. */
export function createService(): ThreadService<ProxyScriptFunctions> {
  let compiled: { script: string, run: ReturnType<typeof compile> } | undefined

  return {
    isFree: () => true,
    async findProxy(script, address) {
      // The interpreter never gives back the memory of a script.
      if (compiled?.script !== script)
        compiled = { script, run: compile(script) }
      // Some scripts answer nothing for addresses that need no proxy.
      return await (await compiled.run)(address) || 'DIRECT'
    },
  }
}

async function compile(script: string) {
  return createPacResolver(await getQuickJS(), script, { sandbox: { myIpAddress: findOwnAddress, alert: () => {} } })
}

/** The address from which the system would reach the outside. Nothing is sent there, since a company's firewall may swallow it. */
async function findOwnAddress(): Promise<string> {
  const socket = createSocket('udp4')
  try {
    socket.connect(53, '8.8.8.8')
    await once(socket, 'connect')
    return socket.address().address
  }
  catch {
    return deviceNetworkIp() ?? '127.0.0.1'
  }
  finally {
    socket.close()
  }
}
