/*
 * Checks how stored tools and the user's parameters become the configuration that a server is
 * started or reached with, including blank, odd and damaged input.
 */
import { expect, it } from 'vitest'
import { combineToolArgs, toServerConfig } from './serverConfig.ts'

// Each row holds arguments, values, custom arguments and the result. In the first, "{port}" has no
// value, so it is dropped and reported, and the empty piece between the commas vanishes.
it.each([
  [['--root', '{folder}', '{port}'], { folder: '/data' }, ' -v ,, --fast', { combinedArgs: ['--root', '/data', '-v', '--fast'], missingKeys: ['port'] }],
  [['{}'], {}, '', { combinedArgs: [], missingKeys: ['{}'] }],
  [['--info', '{"id":"a","of":{"b":1}}', '{"id":"a"}', '{folder of "Notes"}'], {}, null, { combinedArgs: ['--info', '{"id":"a","of":{"b":1}}', '{"id":"a"}'], missingKeys: ['folder of "Notes"'] }],
  // A variable of the environment is not missing: its value comes from elsewhere.
  [['{VORN_KEY}'], {}, null, { combinedArgs: ['{VORN_KEY}'], missingKeys: [] }],
])('fills %j with %j and adds "%s"', (args, values, customArgs, expected) => {
  expect(combineToolArgs(values as Record<string, string>, args, customArgs)).toEqual(expected)
})

it('keeps a key that the tool has where a toolset leaves it blank', () => {
  const tool = { toolId: 'a', config: { command: 'npx', env: { KEY: 'secret', LANG: 'de' } } }
  // The blank KEY is skipped because the tool has one, while LANG is filled in and wins over "de".
  expect(toServerConfig(tool, { env: { KEY: '', LANG: 'en' } }).serverConfig).toEqual({ toolId: 'a', command: 'npx', args: [], env: { KEY: 'secret', LANG: 'en' } })
})

it('sends a token as web pages show it, also one that was stored so', () => {
  const auth = { type: 'bearer' as const, token: ' Bearer abc\n' }
  // Trimming comes first, so the leading space does not hide the word "Bearer".
  expect(toServerConfig({ toolId: 'a', config: { transport: 'http', url: 'https://a.example', auth } }).serverConfig.auth).toEqual({ type: 'bearer', token: 'abc' })
})

it('leaves it to the server to fail when a stored tool is damaged', () => {
  expect(toServerConfig({ toolId: 'a', config: null as never })).toEqual({ serverConfig: { toolId: 'a', command: undefined, args: [], env: {} }, missingKeys: [] })
})
