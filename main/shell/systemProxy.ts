import type { DesktopLogger } from './log/desktopLogger.ts'

const PROXY_VARIABLES = ['HTTP_PROXY', 'HTTPS_PROXY', 'http_proxy', 'https_proxy']

interface SystemProxyOptions {
  resolveProxy: (address: string) => Promise<string | undefined>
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
    const answer = await resolveProxy(probeAddress)
    if (answer === undefined) {
      log.debug('The system has no proxy settings of its own; those of the environment stay')
      return spreadProxyForAll(env)
    }
    if (!answer || answer === 'DIRECT') {
      log.debug('No proxy detected (DIRECT connection)')
      for (const name of PROXY_VARIABLES)
        delete env[name]
      return
    }
    const [, host, port] = /\b(?:PROXY|SOCKS5?)\s+([^\s:]+):(\d+)/i.exec(answer) ?? []
    if (!host)
      return log.warn(`Proxy detected but could not parse format: ${answer}`)
    const address = `${/socks/i.test(answer) ? 'socks5' : 'http'}://${host}:${port}`
    for (const name of PROXY_VARIABLES)
      env[name] = address
    log.info(`proxy detected: ${address}`)
  }
  catch (error) {
    log.warn('Failed to configure proxy settings:', error)
  }
}
