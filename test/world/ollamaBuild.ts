/*
 * Packs small shell scripts and empty library files into the archives of a release. The scripts
 * start the server program with the running Node.
 */
import type { PublishedRelease } from './engineReleases.ts'
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'

/**
 * `$0` tells the program where its script was unpacked, which it needs to find the scripts beside
 * it.
 */
const program = `#!/bin/sh\nOLLAMA_PROGRAM="$0" exec "${process.execPath}" "${join(import.meta.dirname, 'ollamaBuildServer.ts')}" "$@"\n`

/**
 * Files are laid out in a subfolder, so that the archive, written next to it, does not contain
 * itself.
 */
function pack(files: Record<string, string>): Uint8Array {
  const folder = mkdtempSync(join(tmpdir(), 'ollama-build-'))
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, 'files', path)), { recursive: true })
    // The mode makes the scripts executable once unpacked.
    writeFileSync(join(folder, 'files', path), content, { mode: 0o755 })
  }
  execFileSync('tar', ['--zstd', '-cf', join(folder, 'archive'), '-C', join(folder, 'files'), '.'])
  const bytes = readFileSync(join(folder, 'archive'))
  rmSync(folder, { recursive: true })
  return bytes
}

/** A release of Ollama as it is published for Linux, with the stand-in for its program. */
export function ollamaBuild(tag = 'v0.34.0'): PublishedRelease {
  return {
    tag,
    files: {
      'ollama-linux-amd64.tar.zst': pack({ 'bin/ollama': program, 'lib/ollama/cuda_v13/libggml-cuda.so': '', 'lib/ollama/llama-server': program }),
      'ollama-linux-amd64-rocm.tar.zst': pack({ 'lib/ollama/rocm_v7_2/libggml-hip.so': '' }),
    },
  }
}
