import { copyFile, rm } from 'node:fs/promises'
import { renamePatiently } from '../../shell/system/files.ts'

/** Under its new name there is only ever a whole file, also when the program ends meanwhile. */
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
