import type { PublishedRelease } from './engineReleases.ts'
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** A build of llama.cpp as it is published, with the stand-in for its server, and the release that points to it. */
export function llamaCppBuild(tag = 'b6900'): PublishedRelease[] {
  const folder = mkdtempSync(join(tmpdir(), 'llama-build-'))
  mkdirSync(join(folder, `llama-${tag}`))
  writeFileSync(join(folder, `llama-${tag}/llama-server`), `#!/bin/sh\nexec "${process.execPath}" "${join(import.meta.dirname, 'llamaServer.ts')}" "$@"\n`, { mode: 0o755 })
  const archive = join(folder, 'archive')
  execFileSync('tar', ['-czf', archive, '-C', folder, `llama-${tag}`])
  const files = { [`llama-${tag}-bin-ubuntu-x64.tar.gz`]: readFileSync(archive) }
  rmSync(folder, { recursive: true })
  return [{ tag, prerelease: true, files }, { tag: 'v1.1.0', files: { 'nightly-tag.txt': `${tag}\n` } }]
}
