import type { StandIn } from './standIn.ts'
import { execFileSync } from 'node:child_process'
import { hash } from 'node:crypto'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startStandIn } from './standIn.ts'

/** The engine MLX as it is published, with the stand-in for its program. `folder` holds all of it within the archive. */
export function mlxArchive(folder = '.', program = 'vorn-mlx-studio'): Uint8Array {
  const work = mkdtempSync(join(tmpdir(), 'mlx-build-'))
  const bundle = join(work, 'files', folder)
  mkdirSync(join(bundle, 'python/bin'), { recursive: true })
  writeFileSync(join(bundle, program), `#!/bin/sh\nexec "${process.execPath}" "${join(import.meta.dirname, 'mlxProgram.ts')}" "$@"\n`)
  writeFileSync(join(bundle, 'python/bin/python3'), '')
  execFileSync('tar', ['-czf', join(work, 'archive'), '-C', join(work, 'files'), folder])
  const archive = readFileSync(join(work, 'archive'))
  rmSync(work, { recursive: true })
  return archive
}

export interface MLXServer extends StandIn {
  /** The files on offer by their names. They may be changed while the server runs. */
  files: Record<string, Uint8Array | string>
}

/** Where the engine MLX is offered for download. */
export async function startMLXServer(archive = mlxArchive(), port?: number): Promise<MLXServer> {
  const files: MLXServer['files'] = { 'vorn-mlx-studio.tgz': archive, 'vorn-mlx-studio.tgz.sha256': `${hash('sha256', archive)}  vorn-mlx-studio.tgz\n` }
  const standIn = await startStandIn(({ path }, response) => {
    const content = files[path.slice(1)]
    return content === undefined ? response.writeHead(404).end() : response.end(content)
  }, port)
  return Object.assign(standIn, { files })
}
