/*
 * Encodes a PNG picture by hand: rows of raw pixels are compressed and wrapped, with the header
 * and the end mark, in chunks of size, type, data and checksum.
 */
import { crc32, deflateSync } from 'node:zlib'

function chunk(type: string, data: Uint8Array): Buffer {
  const body = Buffer.concat([Buffer.from(type), data])
  const size = Buffer.alloc(4)
  size.writeUInt32BE(data.length)
  const checksum = Buffer.alloc(4)
  // The checksum covers type and data, but not the size.
  checksum.writeUInt32BE(crc32(body))
  return Buffer.concat([size, body, checksum])
}

/** A picture of stripes, each one in other colours. */
export function drawPicture(number = 0, width = 320, height = 480): Buffer {
  const row = (y: number) => {
    // Six bands: at height 480 each has 80 rows, so row 100 gets shade 36.
    const shade = Math.floor(y * 6 / height) * 36
    // The extra first byte stays 0, which means an unfiltered row.
    const line = Buffer.alloc(1 + width * 3)
    for (let x = 0; x < width; x++)
      line.set([(number * 83 + shade) % 256, (number * 47 + 90 + shade / 2) % 256, (number * 29 + 160) % 256], 1 + x * 3)
    return line
  }
  const head = Buffer.alloc(13)
  head.writeUInt32BE(width)
  head.writeUInt32BE(height, 4)
  // 8 bits per channel, colour type RGB.
  head.set([8, 2], 8)
  const pixels = deflateSync(Buffer.concat(Array.from({ length: height }, (_, y) => row(y))))
  return Buffer.concat([Buffer.from('\x89PNG\r\n\x1A\n', 'latin1'), chunk('IHDR', head), chunk('IDAT', pixels), chunk('IEND', new Uint8Array())])
}

/** The beginning of a clip, by which it is known as one. */
export const clip = Buffer.from('\0\0\0\x18ftypisom\0\0\x02\0isomiso2mp41', 'latin1')
