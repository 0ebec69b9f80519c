import type { Page } from 'puppeteer-core'
import { resolveSystemProxy } from './systemProxy.ts'

/** The proxies of the environment, by the addresses that they are for. */
function readProxies(env: NodeJS.ProcessEnv): { scheme: string, proxy: URL }[] {
  return ['https', 'http'].flatMap((scheme) => {
    const proxy = URL.parse(env[`${scheme}_proxy`] ?? '')
    return proxy ? [{ scheme, proxy }] : []
  })
}

/** On some systems the browser heeds only their own settings. Where these name no proxy, it is told that of the environment. */
export async function proxyFlags(env: NodeJS.ProcessEnv, resolveProxy = resolveSystemProxy): Promise<string[]> {
  const proxies = readProxies(env).map(({ scheme, proxy }) => `${scheme}=${proxy.protocol.replace('socks5h:', 'socks5:')}//${proxy.host}`)
  if (proxies.length === 0 || await resolveProxy('http://localhost'))
    return []
  // A name also stands for all below it, for which the browser wants a pattern.
  const exceptions = (env.no_proxy ?? '').split(',').flatMap(rule => /[/:*]/.test(rule) ? rule : [rule.replace(/^\./, ''), `*.${rule.replace(/^\./, '')}`])
  return [`--proxy-server=${proxies.join(';')}`, `--proxy-bypass-list=${exceptions.join(';')}`]
}

/** The browser leaves out the name and password in a proxy's address, and would ask the user for them. */
export async function logInToProxy(page: Page, env: NodeJS.ProcessEnv, urlPatterns = ['*']): Promise<void> {
  const login = readProxies(env).find(({ proxy }) => proxy.username)?.proxy
  if (!login)
    return
  const session = await page.createCDPSession()
  const [username, password] = [login.username, login.password].map(decodeURIComponent)
  const tried = new Set<string>()
  // A page that goes away takes its requests along.
  session.on('Fetch.requestPaused', ({ requestId }) => void session.send('Fetch.continueRequest', { requestId }).catch(() => {}))
  session.on('Fetch.authRequired', ({ requestId, authChallenge }) => {
    const response = authChallenge.source !== 'Proxy' ? 'Default' : tried.has(requestId) ? 'CancelAuth' : 'ProvideCredentials'
    tried.add(requestId)
    session.send('Fetch.continueWithAuth', { requestId, authChallengeResponse: { response, ...response === 'ProvideCredentials' && { username, password } } }).catch(() => {})
  })
  await session.send('Fetch.enable', { handleAuthRequests: true, patterns: urlPatterns.map(urlPattern => ({ urlPattern })) })
}
