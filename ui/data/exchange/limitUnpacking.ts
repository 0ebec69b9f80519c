import type { UnzipFileInfo } from 'fflate'

/** Unpacked in memory: what is larger than this and was packed this tightly is no archive of ours. */
const UNPACKED_LIMIT = 400 * 1024 * 1024
const PACKING_LIMIT = 50

/** A filter that takes all files of an archive of this size, as long as they can have come out of it. */
export function limitUnpacking(packedSize: number): (file: Pick<UnzipFileInfo, 'originalSize'>) => boolean {
  let size = 0
  return ({ originalSize }) => {
    size += originalSize
    if (size > UNPACKED_LIMIT && size > packedSize * PACKING_LIMIT)
      throw new Error('The archive unpacks to far more than it should')
    return true
  }
}
