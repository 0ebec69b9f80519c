import type { Page } from 'puppeteer-core'
import { soundProxy } from '#main/shell/proxyRules.ts'
import { resolveSystemProxy } from './systemProxy.ts'

/** The proxies of the environment, by the addresses that they are for. */
function readProxies(env: NodeJS.ProcessEnv): { scheme: string, proxy: URL }[] {
  return ['https', 'http'].flatMap((scheme) => {
    const proxy = URL.parse(soundProxy(env[`${scheme}_proxy`]))
    return proxy ? [{ scheme, proxy }] : []
  })
}

/** On some systems the browser heeds only their own settings. Where these name no proxy, it is told that of the environment. */
export async function proxyFlags(env: NodeJS.ProcessEnv, resolveProxy = resolveSystemProxy): Promise<string[]> {
  const proxies = readProxies(env).map(({ scheme, proxy }) => `${scheme}=${proxy.protocol.replace('socks5h:', 'socks5:')}//${proxy.host}`)
  // The window must open even if the system does not answer.
  if (proxies.length === 0 || await resolveProxy('http://localhost').catch(() => undefined))
    return []
  // A name in `no_proxy` also covers its subdomains, for which the browser wants a pattern.
  const exceptions = (env.no_proxy ?? '').split(',').flatMap(rule => /[/:*]/.test(rule) ? rule : [rule.replace(/^\./, ''), `*.${rule.replace(/^\./, '')}`])
  return [`--proxy-server=${proxies.join(';')}`, `--proxy-bypass-list=${exceptions.join(';')}`]
}

/** The browser leaves out the name and password in a proxy's address, and would ask the user for them. */
export async function logInToProxy(page: Page, env: NodeJS.ProcessEnv, urlPatterns = ['*']): Promise<void> {
  const proxies = readProxies(env).map(({ proxy }) => proxy).filter(({ username }) => username)
  if (proxies.length === 0)
    return
  const session = await page.createCDPSession()
  const tried = new Set<string>()
  // Fails when the page has been closed, and its requests with it.
  session.on('Fetch.requestPaused', ({ requestId }) => void session.send('Fetch.continueRequest', { requestId }).catch(() => {}))
  session.on('Fetch.authRequired', ({ requestId, authChallenge }) => {
    // A strange network may name a proxy of its own, which the login is not for.
    const login = authChallenge.source === 'Proxy' ? proxies.find(({ host }) => host === URL.parse(authChallenge.origin)?.host) : undefined
    const response = !login ? 'Default' : tried.has(requestId) ? 'CancelAuth' : 'ProvideCredentials'
    tried.add(requestId)
    const [username, password] = login && response === 'ProvideCredentials' ? [login.username, login.password].map(decodeURIComponent) : []
    session.send('Fetch.continueWithAuth', { requestId, authChallengeResponse: { response, username, password } }).catch(() => {})
  })
  await session.send('Fetch.enable', { handleAuthRequests: true, patterns: urlPatterns.map(urlPattern => ({ urlPattern })) })
}
