/*
 * Runs the search for runtimes against small shell scripts that stand in for them in a temporary
 * folder. Each script shows one way a version may be printed, or fail to be.
 */
import { chmod, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { fetchToolDependencies } from './toolDependencies.ts'

describe.skipIf(process.platform === 'win32')('the runtimes that tools need', () => {
  let folder: string
  // The second folder's name holds a space, quotes and a command substitution, so a path that
  // reached a shell unquoted would break. Its `npx` exits with 9 when run directly, so a version
  // can only come from the `node` beside it.
  const runtimes: Record<string, string> = {
    'bin/node': 'echo v26.1.0',
    'bin/uv': 'echo "uv 1.2 (build 7)" >&2',
    'bin/uvx': 'echo uvx; echo 1.2',
    'bin/docker': 'echo 3; exit 1',
    'own $(touch x) \'place\'/node': 'echo "run by it: $(basename "$1") $2"',
    'own $(touch x) \'place\'/npx': 'exit 9',
  }
  beforeAll(async () => {
    folder = await mkdtemp(join(tmpdir(), 'runtimes-'))
    for (const [path, script] of Object.entries(runtimes)) {
      await mkdir(join(folder, path, '..'), { recursive: true })
      await writeFile(join(folder, path), `#!/bin/sh\n${script}\n`)
      await chmod(join(folder, path), 0o755)
    }
    vi.stubEnv('PATH', `${join(folder, 'bin')}:/bin`)
  })
  afterAll(async () => {
    vi.unstubAllEnvs()
    await rm(folder, { recursive: true })
  })

  it('are found on the search path and where the user says, whatever the folder is called', async () => {
    const place = join(folder, 'own $(touch x) \'place\'')
    const features = await fetchToolDependencies([{ command: 'npx', path: place }], { info: vi.fn(), warn: vi.fn() })
    expect(features).toMatchObject({
      node: { version: 'v26.1.0', path: 'node' },
      uv: { version: 'uv 1.2 (build 7)', path: 'uv' },
      uvx: { version: 'uvx1.2', path: 'uvx' },
      npx: { version: 'run by it: npx --version', path: `${place}/node ${place}/npx` },
    })
    // Its script prints 3 but exits with 1, and a failed command counts as not available whatever
    // it printed.
    expect(features.docker).toBeUndefined()
  })
})
