import { hash } from 'node:crypto'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/** Lists the files of each unfinished download for the next run of the program. */
export function createDownloadNotes(folder: string) {
  const pathOf = (download: string) => join(folder, `${hash('sha256', download)}.json`)

  return {
    /** Nothing if there is no note, or only half of one. */
    read: (download: string): Promise<string[] | undefined> => readFile(pathOf(download), 'utf8').then(JSON.parse).catch(() => undefined),
    async write(download: string, paths: Iterable<string>): Promise<void> {
      await mkdir(folder, { recursive: true })
      await writeFile(pathOf(download), JSON.stringify([...paths]))
    },
    remove: (download: string): Promise<void> => rm(pathOf(download), { force: true }),
  }
}
