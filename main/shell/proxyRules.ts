import { BlockList, isIP } from 'node:net'

/** Usual forms of a proxy's address, as our client knows them: curl and browsers also take one without a scheme. */
export function proxyAddress(text = ''): string {
  const address = text.trim()
  if (!address || /^(?:https?|socks5?):\/\//i.test(address))
    return address
  // Names are always looked up by the proxy, which the letter asks for.
  return address.replace(/^socks5h:/i, 'socks5:').replace(/^(?!\w+:\/\/)/, 'http://')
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
