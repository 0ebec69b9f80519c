import { spawn } from 'node:child_process'
import { createHash, sign } from 'node:crypto'
import { once } from 'node:events'
import { createWriteStream } from 'node:fs'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { createZstdCompress } from 'node:zlib'
import { defaultTrackOf, feedPath } from '#main/shell/updates/updateFeed.ts'

interface PackOptions {
  /** The finished program. */
  folder: string
  /** Gets what the server has to offer, at the same paths. */
  output: string
  /** As PEM text. */
  privateKey: string
  machine?: { platform: string, arch: string }
}

/** Packs a program for machines like this one, and signs its description. */
export async function packRelease({ folder, output, privateKey, machine = process }: PackOptions): Promise<void> {
  const { platform, arch } = machine
  const { version } = JSON.parse(await readFile(join(folder, 'package.json'), 'utf8')) as { version: string }
  const track = defaultTrackOf(version)
  const feed = join(output, feedPath(track, machine))
  const archive = `zidezarezi-${version}-${platform}-${arch}.tar.zst`
  await mkdir(feed, { recursive: true })
  const description = JSON.stringify({ version, releaseDate: new Date().toISOString(), platform, arch, archive, ...await pack(folder, join(feed, archive)) })
  const signature = sign(null, Buffer.from(description), privateKey).toString('base64')
  await writeFile(join(feed, `${arch}.json`), JSON.stringify({ release: description, signature }))

  const tracks = join(output, 'app', 'channels')
  await mkdir(tracks, { recursive: true })
  await writeFile(join(tracks, `${track}.json`), JSON.stringify({ enabled: true, major: Number.parseInt(version) }))
}

async function pack(folder: string, archive: string): Promise<{ size: number, sha512: string }> {
  const digest = createHash('sha512')
  let size = 0
  // When root unpacks the archive, the files would otherwise belong to whichever user has our number there.
  const nobody = process.platform === 'linux' ? ['--owner=0', '--group=0'] : ['--uid', '0', '--gid', '0']
  const tar = spawn('tar', ['-cf', '-', ...nobody, '-C', folder, '.'], { stdio: ['ignore', 'pipe', 'inherit'] })
  const ended = once(tar, 'close')
  await pipeline(tar.stdout, createZstdCompress(), async function* (pieces: AsyncIterable<Buffer>) {
    for await (const piece of pieces) {
      digest.update(piece)
      size += piece.length
      yield piece
    }
  }, createWriteStream(archive))
  const [code] = await ended
  if (code !== 0)
    throw new Error('The program could not be packed')
  return { size, sha512: digest.digest('hex') }
}
