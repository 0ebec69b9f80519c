import { BlockList, isIP } from 'node:net'

/** A proxy's address as all programs can read it: curl and browsers also take one without a scheme, and a password with a "%" as it is. */
export function soundProxy(text = ''): string {
  return text.trim()
    .replace(/^(?!\w+:\/\/)(?=.)/, 'http://')
    .replace(/(?:%[\da-f]{2})+|%/gi, signs => isDecodable(signs) ? signs : signs.replaceAll('%', '%25'))
}

function isDecodable(signs: string): boolean {
  try {
    decodeURIComponent(signs)
    return true
  }
  catch {
    return false
  }
}

/** A proxy's address as our client knows it. Names are always looked up by the proxy, which the letter asks for. */
export const proxyAddress = (text?: string): string => soundProxy(text).replace(/^socks5h:/i, 'socks5:')

/** The first proxy in an answer such as "PROXY host:port; DIRECT": empty when there is none, nothing when we know none of them. */
export function proxyOfRoute(route: string): string | undefined {
  if (/^\s*(?:DIRECT\b|$)/i.test(route))
    return ''
  const [, kind, server] = /\b(PROXY|SOCKS5?)\s+([^\s:]+:\d+)/i.exec(route) ?? []
  return kind && `${/^socks/i.test(kind) ? 'socks5' : 'http'}://${server}`
}

/** Systems and scripts name a proxy without its login, which may stand in the environment. */
export function withLogin(proxy: string, known: string[]): string {
  const placeOf = (address: string) => URL.parse(address)?.href.replace(/\/\/.*@/, '//') ?? address
  return known.find(other => placeOf(other) === placeOf(proxy)) ?? proxy
}

/** Exceptions in all the forms that environments and systems have: names, patterns, networks, "*" and "<local>". */
export function goesPastProxy(address: string, exceptions: string[]): boolean {
  const { hostname, port, protocol } = new URL(address)
  const host = hostname.replace(/^\[|\]$/g, '')
  return exceptions.some(rule => isMeant(host, port || (protocol === 'https:' ? '443' : '80'), rule.toLowerCase()))
}

function isMeant(host: string, port: string, rule: string): boolean {
  if (rule === '*')
    return true
  if (rule === '<local>')
    return !isIP(host) && !host.includes('.')
  if (rule.includes('/'))
    return isInNetwork(host, rule)
  // More than one colon is an address, not a port.
  const [, name = '', onlyPort] = /^([^:]*):(\d+)$/.exec(rule) ?? [undefined, rule.replace(/^\[|\]$/g, '')]
  if (onlyPort && onlyPort !== port)
    return false
  const end = name.replace(/^\*?\./, '')
  if (end.includes('*'))
    return new RegExp(`^${end.split('*').map(part => RegExp.escape(part)).join('.*')}$`).test(host)
  return host === end || host.endsWith(`.${end}`)
}

function isInNetwork(host: string, network: string): boolean {
  const [start = '', length] = network.split('/')
  const family = isIP(host) === 6 ? 'ipv6' : 'ipv4'
  // macOS leaves zeros at the end out, as in "169.254/16".
  const whole = start.includes(':') ? start : [...start.split('.'), '0', '0', '0'].slice(0, 4).join('.')
  if (!isIP(host) || isIP(whole) !== isIP(host) || !length)
    return false
  const list = new BlockList()
  try {
    list.addSubnet(whole, Number(length), family)
    return list.check(host, family)
  }
  catch {
    return false
  }
}
