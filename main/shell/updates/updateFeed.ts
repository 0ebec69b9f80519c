import { addressOf } from '#shared/addresses.ts'
import { outsideFetch } from '../outsideFetch.ts'

/** Releases of the 2.x line; it is always offered. */
const OLD_TRACK = 'legacy-2'
const ANSWER_LIMIT_MS = 5000

interface Machine { platform: string, arch: string }

const isVersionTrack = (track: string) => /^v(?:[3-9]|[1-9]\d+)$/.test(track)

/** The track of a version, for who has chosen none. */
export function defaultTrackOf(version: string): string {
  const track = `v${Number.parseInt(version)}`
  return isVersionTrack(track) ? track : OLD_TRACK
}

/** Each system has a folder of its own on the server, and each processor a description there. */
export function feedPath(track: string, { platform, arch }: Machine): string {
  const systems: Record<string, string> = { darwin: 'mac', win32: arch === 'arm64' ? 'win-arm64' : 'win', linux: 'linux' }
  const system = systems[platform]
  if (!system)
    throw new Error(`Unsupported platform for app updates: ${platform}`)
  return ['app', 'latest', ...track === 'v3' ? [track] : [], system].join('/')
}

/** The makers can switch a track off; its users then follow the old one. */
async function isTrackEnabled(track: string): Promise<boolean> {
  try {
    const answer = await outsideFetch(`${addressOf('assets')}/app/channels/${track}.json`, { cache: 'no-store', signal: AbortSignal.timeout(ANSWER_LIMIT_MS) })
    const { enabled, major } = await answer.json() as { enabled?: unknown, major?: unknown }
    return answer.ok && enabled === true && major === Number(track.slice(1))
  }
  catch {
    return false
  }
}

/** Where the releases of a track lie for this machine. */
export async function findFeed(chosenTrack: string | null | undefined, version: string, machine: Machine): Promise<string> {
  const track = chosenTrack && (chosenTrack === OLD_TRACK || isVersionTrack(chosenTrack)) ? chosenTrack : defaultTrackOf(version)
  const isOffered = track !== OLD_TRACK && await isTrackEnabled(track)
  return `${addressOf('assets')}/${feedPath(isOffered ? track : OLD_TRACK, machine)}`
}
