import { applicationName } from '#main/shell/identity.ts'
import { outsideFetch } from '#main/shell/outsideFetch.ts'
import { addressOf } from '#shared/addresses.ts'
import { whenOffline } from '../whenOffline.ts'

export interface ReleaseAsset {
  name: string
  browser_download_url: string
  /** "sha256:" and hexadecimal text. */
  digest?: string | null
}

export interface EngineRelease {
  tag_name: string
  draft?: boolean
  prerelease?: boolean
  assets: ReleaseAsset[]
}

export const RELEASES_PER_PAGE = 100

const PATIENCE_MS = 60_000

type Answer = Awaited<ReturnType<typeof outsideFetch>>

/** For small answers. The engine's other work waits for them, hence the time limit. */
async function ask<T>(
  address: string,
  read: (response: Answer) => Promise<T>,
  { headers = {}, server = 'GitHub' }: { headers?: Record<string, string>, server?: string } = {},
): Promise<T> {
  try {
    return await read(await outsideFetch(address, { headers, signal: AbortSignal.timeout(PATIENCE_MS) }))
  }
  catch (error) {
    throw whenOffline(error, server, 'Check the internet connection') ?? error
  }
}

/** What a project has published, in the words of GitHub. */
export function engineReleases(project: string) {
  const askApi = <T>(path: string) =>
    ask(`${addressOf('gitHubApi')}/repos/${project}/releases${path}`, async (response): Promise<T | undefined> => {
      if (response.ok)
        return await response.json() as T
      await response.body?.cancel()
      if (response.status === 404)
        return undefined
      // Only GitHub answers in JSON; a web page comes from a network that blocks GitHub.
      const isLimit = [403, 429].includes(response.status) && /json/.test(response.headers.get('content-type') ?? '')
      const reason = isLimit ? 'GitHub takes no more requests from this network for now. Try again in an hour.' : response.statusText || response.status
      throw new Error(`Failed to fetch GitHub releases: ${reason}`)
    }, { headers: { 'accept': 'application/vnd.github+json', 'user-agent': applicationName } })

  return {
    latest: () => askApi<EngineRelease>('/latest'),
    /** For the digests of a chosen release, which may no longer be the latest. */
    withTag: (tag: string) => askApi<EngineRelease>(`/tags/${encodeURIComponent(tag)}`),
    /** The newest come first, on page 1. */
    page: async (page: number) => await askApi<EngineRelease[]>(`?per_page=${RELEASES_PER_PAGE}&page=${page}`) ?? [],
  }
}

/** The whole text of a small file of a release; nothing when it cannot be had. */
export function readAssetText({ browser_download_url: address }: ReleaseAsset, server?: string): Promise<string | undefined> {
  return ask(address, async (response) => {
    if (response.ok)
      return (await response.text()).trim()
    await response.body?.cancel()
  }, { server })
}
