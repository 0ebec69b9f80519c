/*
 * Checks that a denied macOS permission is reported and stops the listing of sources, on any
 * system with a POSIX shell.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { listCaptureSources, readScreenAccess } from './screenCapture.ts'

it('takes no picture where macOS would show only the empty desktop', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'access-'))
  await writeFile(join(folder, 'osascript'), '#!/bin/sh\necho false\n', { mode: 0o755 })
  vi.stubEnv('PATH', folder)
  expect(await readScreenAccess('darwin')).toBe('denied')
  await expect(listCaptureSources('screen', 'darwin')).rejects.toThrow('does not let the program see the screen')
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})
