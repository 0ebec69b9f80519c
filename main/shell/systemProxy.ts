import type { Host } from '#main/host/host.ts'
import type { DesktopLogger } from './log/desktopLogger.ts'
import { proxyOfRoute, soundProxy, withLogin } from './proxyRules.ts'
import { askProxyScript } from './proxyScript.ts'

type Environment = Record<string, string | undefined>

interface SystemProxyOptions {
  resolveProxy: Host['resolveProxy']
  probeAddress: string
  env: Environment
  log: Pick<DesktopLogger, 'debug' | 'info' | 'warn'>
}

/** Services of this machine, in the form that all programs know. */
const OWN_ADDRESSES = ['localhost', '127.0.0.1', '::1']

/** What applies now. Without a proxy, that of the environment. */
interface FoundProxy { proxy?: string, script?: string, exceptions: string[] }

/** The variables in which programs look for the proxy. */
function proxyVariables(launchedWith: Environment, { proxy, script, exceptions }: FoundProxy): Environment {
  const read = (name: string) => launchedWith[name] || launchedWith[name.toUpperCase()]
  const own = ['http_proxy', 'https_proxy'].map(name => soundProxy(read(name) || read('all_proxy')))
  const [http, https] = proxy === undefined ? own : [withLogin(proxy, own), withLogin(proxy, own)]
  const noProxy = [...new Set([...(read('no_proxy') ?? '').split(/[,\s]+/).filter(Boolean), ...exceptions, ...OWN_ADDRESSES])].join()
  // Some versions of Node do not start with a proxy of another kind.
  const isForNode = [http, https].every(address => /^(?:https?:|$)/i.test(address!))
  return {
    http_proxy: http,
    HTTP_PROXY: http,
    https_proxy: https,
    HTTPS_PROXY: https,
    no_proxy: noProxy,
    NO_PROXY: noProxy,
    NODE_USE_ENV_PROXY: launchedWith.NODE_USE_ENV_PROXY ?? (isForNode ? '1' : undefined),
    // Our own requests ask this script for each address.
    ZIDEZAREZI_PROXY_SCRIPT: script,
  }
}

/** Answers a function that gives the system's proxy, as it is then, to this process and to every child that it starts from then on. */
export function createSystemProxy({ resolveProxy, probeAddress, env, log }: SystemProxyOptions): () => Promise<void> {
  const launchedWith = { ...env }
  let lastWords: unknown

  /** Logs only what differs from the last message. */
  function say(level: keyof typeof log, ...words: unknown[]) {
    const said = words.join(' ')
    if (said !== lastWords)
      log[level](...words)
    lastWords = said
  }

  async function findProxy(): Promise<FoundProxy> {
    const found = await resolveProxy(probeAddress)
    if (!found) {
      say('debug', 'The system has no proxy settings of its own; those of the environment stay')
      return { exceptions: [] }
    }
    const { script, exceptions } = found
    const answer = script && await askProxyScript(script, probeAddress).catch((error: Error): undefined => {
      if (!found.route)
        say('warn', `The script that chooses the proxy cannot be used: ${error.message}`)
    })
    const route = answer ?? found.route
    if (route === undefined)
      return { exceptions }
    const proxy = proxyOfRoute(route)
    if (proxy === undefined)
      say('warn', `Proxy detected but could not parse format: ${route}`)
    else if (proxy)
      say('info', `proxy detected: ${proxy}`)
    else
      say('debug', 'No proxy detected (DIRECT connection)')
    return { proxy, script: answer && script, exceptions }
  }

  return async function applySystemProxy() {
    try {
      for (const [name, value] of Object.entries(proxyVariables(launchedWith, await findProxy()))) {
        if (value)
          env[name] = value
        else
          delete env[name]
      }
    }
    catch (error) {
      say('warn', 'Failed to configure proxy settings:', error)
    }
  }
}
