import { copyFile, rm } from 'node:fs/promises'
import { renamePatiently } from '#main/shell/system/files.ts'

/** `target` is never half a file, even if the program ends during the copy. */
export async function copyWhole(source: string, target: string): Promise<void> {
  const unfinished = `${target}.part`
  try {
    await copyFile(source, unfinished)
    await renamePatiently(unfinished, target)
  }
  catch (error) {
    await rm(unfinished, { force: true })
    throw error
  }
}
