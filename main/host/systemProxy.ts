import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { runCommand } from './runCommand.ts'

/** Proxies by the scheme of the address; `all` holds where no other does. */
export interface ProxySettings {
  http?: string
  https?: string
  /** host:port of a SOCKS proxy. */
  socks?: string
  bypass: string[]
  /** Where the script lies that chooses a proxy for each address. */
  script?: string
}

export interface SystemProxy {
  /** "DIRECT" or "PROXY host:port"; nothing where only a script was set. */
  route?: string
  /** What is reached without the proxy, as the system writes it. */
  exceptions: string[]
  /** The script that chooses the proxy. Used instead of the route, as long as it can be loaded. */
  script?: string
}

/** How the system's settings lead to this address. Nothing when they name neither a proxy nor a script: then the environment may name one. */
export async function resolveSystemProxy(address: string): Promise<SystemProxy | undefined> {
  const settings = await readSystemSettings()
  if (!settings)
    return undefined
  const { http, https, socks, script, bypass: exceptions } = settings
  const route = http || https || socks ? chooseProxy(address, settings) : undefined
  return route || script ? { route, exceptions, script } : undefined
}

/** The tools are asked again and again: without a limit, those that hang would pile up. After a timeout the known proxy stays. */
const PATIENCE_MS = 8000
const ask = async (command: string, ...args: string[]) => (await runCommand(command, args, {}, PATIENCE_MS)).output

async function readSystemSettings(): Promise<ProxySettings | undefined> {
  if (process.platform === 'darwin')
    return parseMacSettings(await ask('scutil', '--proxy'))
  if (process.platform === 'win32')
    return parseWindowsSettings(await ask('reg', 'query', 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings'))
  const ofKde = process.env.XDG_CURRENT_DESKTOP?.split(':').includes('KDE') ? parseKdeSettings(await readKdeFile()) : undefined
  return ofKde ?? parseGnomeSettings(await ask('gsettings', 'list-recursively', 'org.gnome.system.proxy'))
}

const readKdeFile = () => readFile(join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'kioslaverc'), 'utf8').catch(() => '')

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

/** Nothing unless the user set proxies or a script: other desktops keep theirs in the environment. */
export function parseGnomeSettings(output: string): ProxySettings | undefined {
  const values = new Map<string, string>(
    Array.from(output.matchAll(/^org\.gnome\.system\.proxy(\S*) (\S+) (.*)$/gm), ([, section, key, value]) => [`${section}.${key}`, value!] as const),
  )
  const text = (key: string) => values.get(key)?.replaceAll('\'', '')
  if (text('.mode') === 'auto')
    return { script: text('.autoconfig-url'), bypass: [] }
  if (text('.mode') !== 'manual')
    return undefined
  const read = (section: string) => {
    const host = text(`.${section}.host`)
    const port = Number(values.get(`.${section}.port`))
    return host && port ? `${host}:${port}` : undefined
  }
  const bypass = Array.from((values.get('.ignore-hosts') ?? '').matchAll(/'([^']+)'/g), ([, rule]) => rule!)
  return { http: read('http'), https: read('https'), socks: read('socks'), bypass }
}

/** Nothing unless the user set proxies or a script. */
export function parseKdeSettings(text: string): ProxySettings | undefined {
  const group = text.split(/^(?=\[)/m).find(part => part.startsWith('[Proxy Settings]')) ?? ''
  // Behind a key may stand how its value is to be read, such as "[$e]".
  const values = new Map(Array.from(group.matchAll(/^([^=[\n]+)(?:\[\$\w+\])?=(.*)$/gm), ([, key, value]) => [key!, value!.trim()] as const))
  const script = values.get('Proxy Config Script')
  if (values.get('ProxyType') === '2')
    return { script: script?.startsWith('/') ? pathToFileURL(script).href : script, bypass: [] }
  // The exceptions may be turned round: then the proxy is for them alone.
  if (values.get('ProxyType') !== '1' || values.get('ReversedException') === 'true')
    return undefined
  const read = (name: string) => {
    const server = values.get(name)
    return server ? withPort(server.replace(/\/? +/, ':')) : undefined
  }
  return { http: read('httpProxy'), https: read('httpsProxy'), socks: read('socksProxy'), bypass: splitList(values.get('NoProxyFor')) }
}

export function parseMacSettings(text: string): ProxySettings {
  const values = new Map(Array.from(text.matchAll(/^\s*(\w+) : (.*)$/gm), ([, key, value]) => [key!, value!.trim()] as const))
  const read = (name: string) => values.get(`${name}Enable`) === '1' ? `${values.get(`${name}Proxy`)}:${values.get(`${name}Port`)}` : undefined
  const list = /ExceptionsList : <array> \{([^}]*)\}/.exec(text)?.[1] ?? ''
  const script = values.get('ProxyAutoConfigEnable') === '1' ? values.get('ProxyAutoConfigURLString') : undefined
  return { http: read('HTTP'), https: read('HTTPS'), socks: read('SOCKS'), script, bypass: Array.from(list.matchAll(/\d+ : (\S+)/g), ([, rule]) => rule!) }
}

export function parseWindowsSettings(text: string): ProxySettings {
  // An empty value ends with its line.
  const read = (name: string) => new RegExp(`^ *${name} +REG_\\w+ *(.*?) *$`, 'm').exec(text)?.[1]
  const script = read('AutoConfigURL')
  if (read('ProxyEnable') !== '0x1')
    return { script, bypass: [] }
  const bypass = splitList(read('ProxyOverride'))
  const entries = splitList(read('ProxyServer')).map(entry => /^(?:(\w+)=)?(.*)$/.exec(entry)!)
  const { all, ...servers } = Object.fromEntries(entries.map(([, scheme = 'all', server]) => [scheme, withPort(server!)]))
  return { http: all, https: all, ...servers, script, bypass }
}

/** Windows also takes a server like a web address, and one without a port. */
function withPort(server: string): string {
  const name = server.replace(/^\w+:\/\//, '').replace(/\/$/, '')
  return /:\d+$/.test(name) ? name : `${name}:80`
}

const splitList = (text = '') => text.split(/[,;\s]+/).filter(Boolean)
