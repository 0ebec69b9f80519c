import type { ThreadLog } from '#main/threads/threadService.ts'
import { createReadStream } from 'node:fs'
import { mkdir, statfs } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import { createGunzip } from 'node:zlib'
import { untar } from '#main/shell/system/archives.ts'

/** Unpacks a store that comes from elsewhere, if there is room for it: few bytes may hold enough to fill the disk. */
export async function unpackStore(archive: string, folder: string, log: ThreadLog): Promise<void> {
  await mkdir(folder, { recursive: true })
  const { bavail, bsize } = await statfs(folder)
  let room = bavail * bsize
  await pipeline(createReadStream(archive), createGunzip(), async (unpacked: AsyncIterable<Uint8Array>) => {
    for await (const { length } of unpacked) {
      room -= length
      if (room < 0)
        throw new Error('There is not enough free space for the store in the archive')
    }
  })
  await untar(archive, folder, log)
}
