import { expect, it } from 'vitest'
import { goesPastProxy, proxyAddress } from './proxyRules.ts'

it.each([
  ['proxy.company:8080', 'http://proxy.company:8080'],
  ['socks5h://user:pass@proxy:1080', 'socks5://user:pass@proxy:1080'],
  ['HTTP://proxy:8080', 'HTTP://proxy:8080'],
  ['http://ada:50%off%ab@proxy:1', 'http://ada:50%25off%25ab@proxy:1'],
  ['http://ada:se%3Acr%C3%A9t@proxy:1', 'http://ada:se%3Acr%C3%A9t@proxy:1'],
  [undefined, ''],
])('understands the proxy %s', (text, expected) => {
  expect(proxyAddress(text)).toBe(expected)
})

it.each([
  ['http://10.1.2.3:8080', '10.0.0.0/8', true],
  ['http://11.1.2.3', '10.0.0.0/8', false],
  ['http://169.254.1.1', '169.254/16', true],
  ['http://[fd00::1]', 'fd00::/8', true],
  ['http://[::1]:80', '::1', true],
  ['http://10.company', '10.0.0.0/8', false],
  ['https://any.example', '*', true],
  ['https://models.company', '.company', true],
  ['https://models.company', '*.Company', true],
  ['https://mycompany', 'company', false],
  ['https://models.company', 'models.company:8443', false],
  ['https://models.company:8443', 'models.company:8443', true],
  ['http://192.168.7.1', '192.168.*', true],
  ['http://wiki', '<local>', true],
  ['http://wiki.example', '<local>', false],
])('%s with the exception %s: goes past the proxy is %s', (address, exception, expected) => {
  expect(goesPastProxy(address, ['other.example', exception])).toBe(expected)
})
