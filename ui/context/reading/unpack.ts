import { unzipSync, zipSync } from 'fflate'
import { UnreadableFile } from './unreadableFile.ts'

export type ArchiveFiles = Record<string, Uint8Array<ArrayBuffer>>

/** A few kilobytes can unpack to more than any machine holds. */
const MAX_UNPACKED = 400 * 1024 * 1024

const ENCRYPTED = 1

/** The wanted files of an archive, in its order. What is larger than the archive says is cut at that length. */
export function unpack(bytes: Uint8Array, isWanted: (path: string) => boolean = () => true): ArchiveFiles {
  if (bytes[6]! & ENCRYPTED)
    throw new UnreadableFile('protected')
  let size = 0
  try {
    return unzipSync(bytes, {
      filter({ name, originalSize }) {
        const isTaken = !name.endsWith('/') && isWanted(name)
        size += isTaken ? originalSize : 0
        if (size > MAX_UNPACKED)
          throw new UnreadableFile('unpacksTooLarge')
        return isTaken
      },
    }) as ArchiveFiles
  }
  catch (error) {
    throw error instanceof UnreadableFile ? error : new UnreadableFile('damaged', { cause: error })
  }
}

/** For readers that unpack by themselves: an archive whose sizes are true. */
export const packPlainly = (files: ArchiveFiles): Uint8Array<ArrayBuffer> => zipSync(files, { level: 0 }) as Uint8Array<ArrayBuffer>
