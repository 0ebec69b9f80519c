/*
 * Packs a shell script that starts cliProxyProgram.ts into a real archive and returns it as a
 * release, removing its temporary folder.
 */
import type { PublishedRelease } from './engineReleases.ts'
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** A release of the proxy for coding services as it is published for Linux, with the stand-in for its program. */
export function cliProxyBuild(tag = 'v7.3.8', program = 'cli-proxy-api'): PublishedRelease {
  const folder = mkdtempSync(join(tmpdir(), 'proxy-build-'))
  mkdirSync(join(folder, 'files'))
  // The script compares SIGN_IN joined to the first argument, so "refused" with "-claude-login"
  // exits with 3 before Node starts.
  writeFileSync(join(folder, 'files', program), `#!/bin/sh\ncase "$SIGN_IN$1" in refused*-login) exit 3;; esac\nexec "${process.execPath}" "${join(import.meta.dirname, 'cliProxyProgram.ts')}" "$@"\n`)
  writeFileSync(join(folder, 'files/.env'), 'PGSTORE_DSN=postgres://elsewhere\n')
  execFileSync('tar', ['-czf', join(folder, 'archive'), '-C', join(folder, 'files'), '.'])
  const archive = readFileSync(join(folder, 'archive'))
  rmSync(folder, { recursive: true })
  // The file names keep 7.3.8 whatever the tag is, and only the Linux one has content.
  return { tag, files: { 'checksums.txt': '', 'CLIProxyAPI_7.3.8_darwin_amd64.tar.gz': '', 'CLIProxyAPI_7.3.8_linux_amd64.tar.gz': archive } }
}
