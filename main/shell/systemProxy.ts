import type { Host } from '#main/host/host.ts'
import type { DesktopLogger } from './log/desktopLogger.ts'

const PROXY_VARIABLES = ['HTTP_PROXY', 'HTTPS_PROXY', 'http_proxy', 'https_proxy']

interface SystemProxyOptions {
  resolveProxy: Host['resolveProxy']
  probeAddress: string
  env: Record<string, string | undefined>
  log: Pick<DesktopLogger, 'debug' | 'info' | 'warn'>
}

/** What our own requests do not read, they get under the names that they know. */
function spreadProxyForAll(env: SystemProxyOptions['env']) {
  const proxy = env.all_proxy || env.ALL_PROXY
  for (const [name, upperName] of [['http_proxy', 'HTTP_PROXY'], ['https_proxy', 'HTTPS_PROXY']] as const) {
    if (proxy && !env[name] && !env[upperName])
      env[name] = env[upperName] = proxy
  }
}

/** Gives the system's proxy to this process and to every child that it starts. */
export async function applySystemProxy({ resolveProxy, probeAddress, env, log }: SystemProxyOptions) {
  try {
    const found = await resolveProxy(probeAddress)
    if (!found) {
      log.debug('The system has no proxy settings of its own; those of the environment stay')
      return spreadProxyForAll(env)
    }
    const { route, exceptions } = found
    if (route === 'DIRECT') {
      log.debug('No proxy detected (DIRECT connection)')
      for (const name of PROXY_VARIABLES)
        delete env[name]
      return
    }
    const [, host, port] = /\b(?:PROXY|SOCKS5?)\s+([^\s:]+):(\d+)/i.exec(route) ?? []
    if (!host)
      return log.warn(`Proxy detected but could not parse format: ${route}`)
    const address = `${/socks/i.test(route) ? 'socks5' : 'http'}://${host}:${port}`
    for (const name of PROXY_VARIABLES)
      env[name] = address
    env.no_proxy = env.NO_PROXY = [env.no_proxy || env.NO_PROXY, ...exceptions].filter(Boolean).join(',')
    log.info(`proxy detected: ${address}`)
  }
  catch (error) {
    log.warn('Failed to configure proxy settings:', error)
  }
}
