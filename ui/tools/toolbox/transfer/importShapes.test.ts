/*
 * Checks how JSON from other programs becomes tool entries. Pasted text goes through `parsePasted`
 * and its value through `extractAllTools`, while the form's input takes its own way through
 * `normalizeConfig` and `isUsableConfig`. No test needs a store or a database.
 */
import { expect, it } from 'vitest'
import { extractAllTools, isUsableConfig, normalizeConfig, parsePasted } from './importShapes.ts'

const program = { command: 'node', args: ['server.js'] }
const server = { type: 'http', url: 'https://tools.example/mcp' }

it.each([
  ['a list of servers, with those that cannot run', { mcpServers: { fs: { command: 'node' }, web: server, broken: { args: [] }, empty: { ...server, url: '' } } }, ['fs', 'web', 'broken?', 'empty?']],
  ['a plain map', { fs: program, web: server }, ['fs', 'web']],
  ['what other programs write', { servers: { fs: program, web: { url: 'https://tools.example/mcp' }, new: { type: 'streamable-http', url: 'https://tools.example/mcp' } } }, ['fs', 'web', 'new']],
  ['the settings of an editor', { mcp: { servers: { fs: program, web: { serverUrl: server.url } } } }, ['fs', 'web']],
  ['a map with something else in it', { fs: program, theme: 'dark' }, []],
  ['an export of toolsets', { vornToolsetsExport: true, toolsets: [], tools: [{ toolId: 'fs', name: 'Files', config: program }] }, ['fs']],
  ['an address without a server', { web: { type: 'http' } }, []],
  ['arguments that are no texts', { fs: { command: 'node', args: [{ a: 1 }] } }, []],
  ['a list', [program], []],
  ['nothing', null, []],
])('finds the tools in %s', (_, value, expected) => {
  // A `?` marks an entry without a config. A named list of servers keeps such entries, while a
  // plain map with a single unusable value, like `theme`, yields nothing.
  expect(extractAllTools(value).map(({ toolId, config }) => config ? toolId : `${toolId}?`)).toEqual(expected)
})

it('puts arguments back in order that were stored as a map', () => {
  // Gaps between the numbers close: 0, 1 and 10 become three arguments.
  expect(extractAllTools({ fs: { command: 'node', args: { 10: 'k', 1: 'b', 0: 'a' } } })[0]?.config?.args).toEqual(['a', 'b', 'k'])
})

it('lets the user fill in what another editor would ask for', () => {
  const config = { command: 'npx', args: ['--key', `\${input:apiKey}`, `--mode=\${input:mode}`], env: { API_KEY: `\${input:apiKey}`, LANG: 'de' } }
  // Only an argument that is a request as a whole becomes `{apiKey}`; `--mode=…` merely contains
  // one and stays. In `env` it becomes blank.
  expect(extractAllTools({ servers: { fs: config } })[0]?.config).toEqual({ command: 'npx', args: ['--key', '{apiKey}', `--mode=\${input:mode}`], env: { API_KEY: '', LANG: 'de' } })
})

it('reads what stands in the instructions of a server', () => {
  const text = '{\n  // Add this:\n  "mcpServers": {"fs": {"command": "node", "args": ["a//b", "c",],}}\n}'
  // Removing remarks must not cut `a//b`, which stands within a string.
  expect(extractAllTools(parsePasted(text))).toMatchObject([{ toolId: 'fs', config: { args: ['a//b', 'c'] } }])
})

it('reads a part that was cut out of a larger file, and says what is wrong with half of one', () => {
  expect(extractAllTools(parsePasted('"fs": {"command": "node", "args": []},\n'))).toMatchObject([{ toolId: 'fs' }])
  // This text does not end with `}`, so it is not mended, and the parser's first error is thrown.
  expect(() => parsePasted('{"mcpServers": {"fs": {')).toThrow(SyntaxError)
})

it.each([
  [{ mcpServers: { fs: program, other: program } }, { config: program, extractedToolId: 'fs' }, true],
  [{ fs: program }, { config: program, extractedToolId: 'fs' }, true],
  [{ command: 'node' }, { config: { command: 'node' } }, true],
  [{ comm: 'node' }, { config: { comm: 'node' } }, false],
])('unwraps %j in the form', (value, expected, isUsable) => {
  // `{ comm: 'node' }` has one key but no server behind it, so it comes back unchanged and without
  // an id.
  const found = normalizeConfig(JSON.stringify(value))
  expect(found).toEqual(expected)
  expect(isUsableConfig(found!.config)).toBe(isUsable)
})
