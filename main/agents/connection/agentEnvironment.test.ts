/*
 * Checks that the environment built for agents keeps the user's search path and registry setting
 * but drops the program's own binaries and variables. The stubs go onto the real process
 * environment, because the builder starts from it, and are undone after each test.
 */
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { buildACPCommandEnv, usualFolders } from './agentEnvironment.ts'

afterEach(() => vi.unstubAllEnvs())

it('gives agents the user\'s tools and not the program\'s own', async () => {
  const ownBinaries = join(import.meta.dirname, '../../../node_modules/.bin')
  vi.stubEnv('PATH', [ownBinaries, '/usr/bin', '/bin'].join(delimiter))
  vi.stubEnv('npm_config_prefix', '/a')
  vi.stubEnv('NPM_CONFIG_REGISTRY', 'https://packages.firm')
  vi.stubEnv('NODE_ENV', 'production')
  const env = await buildACPCommandEnv({ warn: vi.fn() }, { KEY: 'a' })
  const folders = env.PATH!.split(delimiter)
  expect(folders).toContain('/usr/bin')
  expect(folders).not.toContain(ownBinaries)
  // A set drops repeats, so equal counts mean that no folder is listed twice.
  expect(new Set(folders).size).toBe(folders.length)
  expect(env).toMatchObject({ KEY: 'a' })
  expect(Object.keys(env)).not.toContain('NODE_ENV')
  expect(Object.keys(env)).not.toContain('npm_config_prefix')
  expect(env.NPM_CONFIG_REGISTRY).toBe('https://packages.firm')
})

// The platform is passed in, so each branch runs on whichever machine hosts the tests.
it.each(['win32', 'darwin', 'linux'] as const)('finds what an agent\'s own installer has put beside the search path on %s', async (platform) => {
  expect(await usualFolders({}, platform)).toContain(join(homedir(), '.local', 'bin'))
})
