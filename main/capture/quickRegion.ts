/*
 * Lets the system's tool write the chosen region to a temporary file and hands back its bytes.
 */
import { randomBytes } from 'node:crypto'
import { readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { runCommand } from '#main/host/runCommand.ts'
import { captureCanceled } from './captureErrors.ts'

/** The region that the user draws with the tool of macOS. */
export async function captureQuickRegion({ isMac, command = '/usr/sbin/screencapture' }: { isMac: boolean, command?: string }): Promise<Uint8Array> {
  if (!isMac)
    throw new Error('Quick region capture is only available on macOS')
  const file = join(tmpdir(), `vorn-screenshot-${Date.now()}-${randomBytes(8).toString('hex')}.png`)
  try {
    const { code } = await runCommand(command, ['-i', '-x', file])
    // Exit code 1 counts as the user giving up, which isCaptureCanceledError can tell from a
    // failure.
    if (code === 1)
      throw captureCanceled()
    if (code !== 0)
      throw new Error(`Screenshot capture failed with exit code ${code ?? -1}`)
    return await readFile(file)
  }
  finally {
    // After a cancelation there may be no file; force keeps that from replacing the first error.
    await rm(file, { force: true })
  }
}
