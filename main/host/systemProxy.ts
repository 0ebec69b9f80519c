import { runCommand } from './runCommand.ts'

/** Proxies by the scheme of the address; `all` holds where no other does. */
export interface ProxySettings {
  http?: string
  https?: string
  /** host:port of a SOCKS proxy. */
  socks?: string
  bypass: string[]
}

export interface SystemProxy {
  /** "DIRECT" or "PROXY host:port". */
  route: string
  /** What is reached without the proxy, as the system writes it. */
  exceptions: string[]
}

/** How the system's settings lead to this address. Nothing when no proxy was set by hand: then the environment may name one. */
export async function resolveSystemProxy(address: string): Promise<SystemProxy | undefined> {
  const settings = await readSystemSettings()
  if (settings && (settings.http || settings.https || settings.socks))
    return { route: chooseProxy(address, settings), exceptions: settings.bypass }
}

async function readSystemSettings(): Promise<ProxySettings | undefined> {
  if (process.platform === 'darwin')
    return parseMacSettings((await runCommand('scutil', ['--proxy'])).output)
  if (process.platform === 'win32')
    return parseWindowsSettings((await runCommand('reg', ['query', 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings'])).output)
  return parseGnomeSettings((await runCommand('gsettings', ['list-recursively', 'org.gnome.system.proxy'])).output)
}

export function chooseProxy(address: string, settings: ProxySettings): string {
  const { hostname, protocol } = new URL(address)
  const isLocal = /^(?:localhost|127(?:\.\d+){3}|\[::1\])$/.test(hostname)
  if (isLocal || settings.bypass.some(rule => isBypassed(hostname, rule)))
    return 'DIRECT'
  const proxy = protocol === 'http:' ? settings.http : settings.https
  if (proxy)
    return `PROXY ${proxy}`
  return settings.socks ? `SOCKS5 ${settings.socks}` : 'DIRECT'
}

function isBypassed(hostname: string, rule: string): boolean {
  if (rule === '*')
    return true
  if (rule === '<local>')
    return !hostname.includes('.')
  if (rule.includes('*')) {
    const pattern = rule.split('*').map(part => RegExp.escape(part)).join('.*')
    return new RegExp(`^${pattern}$`, 'i').test(hostname)
  }
  const name = rule.toLowerCase().replace(/^\./, '')
  return hostname === name || hostname.endsWith(`.${name}`)
}

/** Nothing unless the user set proxies by hand: other desktops keep theirs in the environment. */
export function parseGnomeSettings(text: string): ProxySettings | undefined {
  const values = new Map(Array.from(text.matchAll(/^org\.gnome\.system\.proxy(\S*) (\S+) (.*)$/gm), ([, section, key, value]) => [`${section}.${key}`, value!] as const))
  if (values.get('.mode') !== '\'manual\'')
    return undefined
  const read = (section: string) => {
    const host = values.get(`.${section}.host`)?.replaceAll('\'', '')
    const port = Number(values.get(`.${section}.port`))
    return host && port ? `${host}:${port}` : undefined
  }
  const bypass = Array.from((values.get('.ignore-hosts') ?? '').matchAll(/'([^']+)'/g), ([, rule]) => rule!)
  return { http: read('http'), https: read('https'), socks: read('socks'), bypass }
}

export function parseMacSettings(text: string): ProxySettings {
  const values = new Map(Array.from(text.matchAll(/^\s*(\w+) : (.*)$/gm), ([, key, value]) => [key!, value!.trim()] as const))
  const read = (name: string) => values.get(`${name}Enable`) === '1' ? `${values.get(`${name}Proxy`)}:${values.get(`${name}Port`)}` : undefined
  const list = /ExceptionsList : <array> \{([^}]*)\}/.exec(text)?.[1] ?? ''
  return { http: read('HTTP'), https: read('HTTPS'), socks: read('SOCKS'), bypass: Array.from(list.matchAll(/\d+ : (\S+)/g), ([, rule]) => rule!) }
}

export function parseWindowsSettings(text: string): ProxySettings {
  const read = (name: string) => new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(.*?)\\s*$`, 'm').exec(text)?.[1]
  if (read('ProxyEnable') !== '0x1')
    return { bypass: [] }
  const server = read('ProxyServer') ?? ''
  const bypass = splitList(read('ProxyOverride'))
  if (!server.includes('='))
    return { http: server, https: server, bypass }
  return { ...Object.fromEntries(server.split(';').map(entry => entry.split('='))), bypass }
}

const splitList = (text = '') => text.split(/[,;]/).map(entry => entry.trim()).filter(Boolean)
