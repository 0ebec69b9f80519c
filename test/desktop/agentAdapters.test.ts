/*
 * Tests how agent adapters are found, downloaded, checked and updated, without the network. A
 * local server plays the releases on GitHub, and the commands npx and npm are replaced by ones
 * that fail, so the downloaded adapter has to step in. The connect helper pretends to be the agent
 * client and notes which commands were tried. The release server is shared and changed by the
 * tests as they go, so their order matters. The last cases test the choice of a release asset on
 * its own.
 */
import type { AgentClient } from '#main/agents/connectAgent.ts'
import { appendFileSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { ACPError } from '#main/agents/acpError.ts'
import { createAdapters } from '#main/agents/adapters/adapters.ts'
import { findReleaseAsset } from '#main/agents/adapters/releaseAsset.ts'
import { overrideAddresses } from '#shared/addresses.ts'
import { startEngineReleases } from '../world/engineReleases.ts'
import { install, log } from './agentsClient.ts'

/**
 * Gives the platform part of the asset's name: x86_64-unknown-linux-musl on Linux with x64,
 * aarch64-apple-darwin on a Mac with arm64.
 */
const machine = `${process.arch === 'arm64' ? 'aarch64' : 'x86_64'}-${{ linux: 'unknown-linux-musl', darwin: 'apple-darwin' }[process.platform as string]}`
/** Like the real one, it refuses to tell its version. */
const adapter = (version: string) => ({ tag: `v${version}`, files: { [`codex-acp-${machine}`]: `#!/bin/sh\necho "error: unexpected argument '$1' found" >&2\nexit 2 # ${version}\n` } })
const releases = await startEngineReleases({ 'zed-industries/codex-acp': [adapter('1.2.0')] })

beforeAll(() => {
  overrideAddresses({ gitHubApi: releases.address })
  install('npx', 'exit 1')
  install('npm', 'exit 1')
})
afterAll(releases.stop)

/**
 * Each call gets a new empty folder, so no adapter is left from an earlier test.
 */
const open = () => createAdapters({ folder: mkdtempSync(join(homedir(), 'adapters-')), log })
const codexOf = async ({ readInfos }: ReturnType<typeof open>) => (await readInfos()).find(({ agentId }) => agentId === 'codex')

/** Says which commands were tried; npx brings nothing. */
async function connect({ connect }: ReturnType<typeof open>) {
  const tried: string[] = []
  await connect('codex', async ({ command }) => {
    // Keeps only the last part of the path, since the downloaded command lies in a random folder.
    tried.push(command.split(/[/\\]/).at(-1)!)
    if (command === 'npx')
      throw new ACPError('CONNECTION_FAILED', 'npm is offline')
    // The script ends in a comment with its version, so reading the file shows which release was
    // really brought.
    return { version: readFileSync(command, 'utf8').match(/# (.+)/)![1] } as AgentClient
  })
  return tried
}

it.skipIf(process.platform === 'win32')('keeps an adapter for when npx brings none', async () => {
  const adapters = open()
  expect(await codexOf(adapters)).toMatchObject({ status: 'unavailable' })
  expect(await connect(adapters)).toEqual(['npx', 'codex-acp'])
  // Polls because the new status may appear a moment after the connection is made.
  await expect.poll(() => codexOf(adapters)).toMatchObject({ status: 'fallback', version: '1.2.0' })

  releases.projects['zed-industries/codex-acp'] = [adapter('1.3.0')]
  const { updated, failed } = await adapters.update()
  // The server has releases for codex alone, so claude is the one that fails to update.
  expect([updated, failed.map(({ agentId }) => agentId)]).toEqual([['codex'], ['claude']])
  expect(await codexOf(adapters)).toMatchObject({ version: '1.3.0' })
})

it.skipIf(process.platform === 'win32').each(['missing', 'wrong'] as const)('runs nothing whose checksum is %s', async (digests) => {
  releases.faults.digests = digests
  const adapters = open()
  // The error that comes out is the one from npx, and the unavailable status afterwards shows that
  // the download was not kept.
  await expect(connect(adapters)).rejects.toThrow('npm is offline')
  expect(await codexOf(adapters)).toMatchObject({ status: 'unavailable' })
})

it.skipIf(process.platform === 'win32')('goes on with an old adapter that knows no version and waits for input', async () => {
  const folder = mkdtempSync(join(homedir(), 'adapters-'))
  mkdirSync(join(folder, 'claude'))
  // The script turns into cat, which waits for input and prints no version, so asking it for one
  // brings no answer.
  writeFileSync(join(folder, 'claude/claude-agent-acp'), '#!/bin/sh\nexec cat\n', { mode: 0o755 })
  install('node', 'echo v20.0.0')
  const adapters = createAdapters({ folder, log })
  expect(await adapters.findProblem('claude')).toBeUndefined()
  expect((await adapters.update()).failed.map(({ agentId }) => agentId)).not.toContain('claude')
  // An empty folder has no adapter to fall back on, so there the old Node version is a problem,
  // while the folder with the script has none.
  expect(await open().findProblem('claude')).toContain('version 20')

  // The adapter's version is known once it has run, until its file is replaced.
  const versionOf = async () => (await adapters.readInfos()).find(({ agentId }) => agentId === 'claude')!.version
  expect(await versionOf()).toBeUndefined()
  await adapters.connect('claude', async () => ({ version: '0.9.1' }) as AgentClient)
  await expect.poll(versionOf).toBe('0.9.1')
  // Changing the file makes the remembered 0.9.1 invalid, and the version is unknown again until
  // the next run.
  appendFileSync(join(folder, 'claude/claude-agent-acp'), '# new\n')
  expect(await versionOf()).toBeUndefined()
})

/**
 * For Linux on x64 three names come close: a checksum file, the archive and a plain binary; the
 * archive is expected. Windows on arm64 has no build of its own here and gets the x86_64 one.
 */
const names = ['adapter-aarch64-apple-darwin.tar.gz', 'adapter-x86_64-unknown-linux-musl.tar.gz.sha256', 'adapter-x86_64-unknown-linux-musl.tar.gz', 'adapter-linux-x64', 'adapter-x86_64-pc-windows-msvc.zip']
const release = { tag_name: 'v1', assets: names.map(name => ({ name, browser_download_url: '', digest: `sha256:${'a'.repeat(64)}` })) }

it.each([
  [{ platform: 'linux', arch: 'x64' }, names[2]],
  [{ platform: 'darwin', arch: 'arm64' }, names[0]],
  [{ platform: 'win32', arch: 'arm64' }, names[4]],
])('finds what a release has for %o', (machine, name) => {
  expect(findReleaseAsset(release, machine).name).toBe(name)
})
