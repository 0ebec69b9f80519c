import { addressOf } from '#shared/addresses.ts'
import { applicationName } from '../../shell/identity.ts'
import { outsideFetch } from '../../shell/outsideFetch.ts'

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

/** What a project has published, in the words of GitHub. */
export function engineReleases(project: string) {
  async function ask<T>(path: string): Promise<T | undefined> {
    const response = await outsideFetch(`${addressOf('gitHubApi')}/repos/${project}/releases${path}`, {
      headers: { 'accept': 'application/vnd.github+json', 'user-agent': applicationName },
    })
    if (response.ok)
      return await response.json() as T
    await response.body?.cancel()
    if (response.status === 404)
      return undefined
    const isLimit = response.status === 403 || response.status === 429
    throw new Error(`Failed to fetch GitHub releases: ${isLimit ? 'GitHub takes no more requests from this network for now. Try again in an hour.' : response.statusText || response.status}`)
  }

  return {
    latest: () => ask<EngineRelease>('/latest'),
    /** From its own record come the digests of what is downloaded; meanwhile another one may have become the latest. */
    withTag: (tag: string) => ask<EngineRelease>(`/tags/${encodeURIComponent(tag)}`),
    /** The newest come first, on page 1. */
    page: async (page: number) => await ask<EngineRelease[]>(`?per_page=${RELEASES_PER_PAGE}&page=${page}`) ?? [],
  }
}

/** The whole text of a small file of a release; nothing when it cannot be had. */
export async function readAssetText({ browser_download_url: address }: ReleaseAsset): Promise<string | undefined> {
  const response = await outsideFetch(address)
  if (response.ok)
    return (await response.text()).trim()
  await response.body?.cancel()
}
