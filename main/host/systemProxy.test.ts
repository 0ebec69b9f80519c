/*
 * Feeds sample output of each system's settings tool or file to its parser and checks the proxy
 * that results for an address. The first table goes through the choice of a route, including
 * exceptions; the second covers settings that name a script.
 */
import { describe, expect, it } from 'vitest'
import { chooseProxy, parseGnomeSettings, parseKdeSettings, parseMacSettings, parseWindowsSettings } from './systemProxy.ts'

/**
 * The empty SOCKS host with port 0 must count as no proxy.
 */
const gnome = `org.gnome.system.proxy ignore-hosts ['localhost', '*.intern']
org.gnome.system.proxy mode 'manual'
org.gnome.system.proxy.https host 'proxy.example'
org.gnome.system.proxy.https port 3128
org.gnome.system.proxy.socks host ''
org.gnome.system.proxy.socks port 0`
const kde = `[$Version]
update_info=kioslave.upd:kde2.2/r1

[Proxy Settings]
NoProxyFor=localhost,.intern
Proxy Config Script=http://proxy.firm/proxy.pac
ProxyType=1
httpProxy[$e]=http://proxy.example/ 3128
httpsProxy=
socksProxy=socks://socks.example 1080

[Other]
httpsProxy=http://other.example 1`
/**
 * HTTPS has an address but is switched off, so https addresses go to the SOCKS proxy.
 */
const mac = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : 169.254/16
  }
  HTTPSEnable : 0
  HTTPSProxy : old.example
  SOCKSEnable : 1
  SOCKSPort : 1080
  SOCKSProxy : socks.example
}`
/**
 * Lines end with a carriage return, as Windows writes them; it must not become part of a value.
 */
function windows(server: string, enabled = '0x1') {
  return `
    ProxyEnable    REG_DWORD    ${enabled}\r
    ProxyServer    REG_SZ    ${server}\r
    ProxyOverride    REG_SZ    *.intern;<local>\r
`
}

describe('the system proxy', () => {
  // The parsers run while the table is built, so each row already holds finished settings. A
  // server without a port gets 80, and loopback addresses go direct even without an exception.
  it.each([
    ['of the desktop', parseGnomeSettings(gnome), 'https://web.example', 'PROXY proxy.example:3128'],
    ['of the desktop, for an exception', parseGnomeSettings(gnome), 'https://a.intern', 'DIRECT'],
    ['of KDE', parseKdeSettings(kde), 'http://web.example', 'PROXY proxy.example:3128'],
    ['of KDE, for another scheme', parseKdeSettings(kde), 'https://web.example', 'SOCKS5 socks.example:1080'],
    ['of KDE, for an exception', parseKdeSettings(kde), 'https://a.intern', 'DIRECT'],
    ['on macOS', parseMacSettings(mac), 'https://web.example', 'SOCKS5 socks.example:1080'],
    ['on macOS, for an exception', parseMacSettings(mac), 'https://printer.local', 'DIRECT'],
    ['on Windows', parseWindowsSettings(windows('proxy:8080')), 'https://web.example', 'PROXY proxy:8080'],
    ['on Windows, by scheme', parseWindowsSettings(windows('http=a:1;https=b:2')), 'https://web.example', 'PROXY b:2'],
    ['on Windows, written like a web address', parseWindowsSettings(windows('http://proxy.firm:8080/')), 'https://web.example', 'PROXY proxy.firm:8080'],
    ['on Windows, without a port and in a list with blanks', parseWindowsSettings(windows('http=a:1 https=proxy.firm')), 'https://web.example', 'PROXY proxy.firm:80'],
    ['on Windows, with an empty server', parseWindowsSettings(windows('')), 'https://web.example', 'DIRECT'],
    ['on Windows, for a name without dots', parseWindowsSettings(windows('proxy:8080')), 'http://wiki', 'DIRECT'],
    ['on Windows, switched off', parseWindowsSettings(windows('proxy:8080', '0x0')), 'https://web.example', 'DIRECT'],
    ['never for this machine', parseWindowsSettings(windows('proxy:8080')), 'http://127.0.0.1:11434', 'DIRECT'],
  ])('%s', (_, settings, address, expected) => {
    expect(chooseProxy(address, settings!)).toBe(expected)
  })

  it.each([
    ['of the desktop', parseGnomeSettings, `org.gnome.system.proxy autoconfig-url 'http://proxy.firm/proxy.pac'\norg.gnome.system.proxy mode 'auto'`],
    ['of KDE', parseKdeSettings, kde.replace('ProxyType=1', 'ProxyType=2')],
    ['on macOS', parseMacSettings, '<dictionary> {\n  HTTPEnable : 0\n  ProxyAutoConfigEnable : 1\n  ProxyAutoConfigURLString : http://proxy.firm/proxy.pac\n}'],
    ['on Windows', parseWindowsSettings, '\r\n    ProxyEnable    REG_DWORD    0x0\r\n    AutoConfigURL    REG_SZ    http://proxy.firm/proxy.pac\r\n'],
  ])('may be chosen by a script: %s', (_, parse, output) => {
    // Compares the script alone, since the parsers differ in what else they return.
    expect(parse(output)).toMatchObject({ script: 'http://proxy.firm/proxy.pac' })
    // With the switch or the script's key spoiled, no script may remain. The GNOME and KDE parsers
    // then return nothing at all, hence the optional access.
    expect(parse(output.replace(/'auto'|ProxyType=2|AutoConfigEnable : 1|AutoConfigURL/, 'none'))?.script).toBeUndefined()
  })
})
