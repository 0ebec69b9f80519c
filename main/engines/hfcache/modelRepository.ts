import { explainHubStatus } from '#main/shell/modelHub.ts'
import { assertMayLead, outsideFetch, outsideRequest } from '#main/shell/outsideFetch.ts'
import { addressOf } from '#shared/addresses.ts'

const MAX_REDIRECTS = 5
/** After such a silence the connection counts as dead, as when the machine has slept. */
const SILENCE_LIMIT_MS = 60_000

/** A file of a public repository. `blob` names its content, mostly by another hash than `sha256`. */
export interface RepositoryFile { path: string, size: number, blob: string, sha256?: string }

interface HubEntry { type: string, path: string, size?: number, oid?: string, xetHash?: string, lfs?: { oid?: string, size?: number } }

const encodePath = (path: string) => path.split('/').map(encodeURIComponent).join('/')

async function ask(address: string, signal?: AbortSignal): Promise<Response> {
  const patience = AbortSignal.timeout(SILENCE_LIMIT_MS)
  const response = await outsideFetch(address, { signal: signal ? AbortSignal.any([signal, patience]) : patience }) as unknown as Response
  if (response.ok)
    return response
  await response.body?.cancel()
  throw new Error(explainHubStatus(response.status))
}

const modelAddress = (repoId: string) => `${addressOf('modelHub')}/api/models/${encodePath(repoId)}`

/** The commit that a branch or tag leads to now; without one, that of the repository. */
export async function resolveCommit(repoId: string, revision: string | undefined, signal?: AbortSignal): Promise<string> {
  const response = await ask(`${modelAddress(repoId)}/revision/${encodeURIComponent(revision ?? 'HEAD')}?expand=sha`, signal)
  const { sha } = await response.json() as { sha?: string }
  if (!sha || !isPlainName(sha))
    throw new Error(`Unable to resolve commit hash for ${repoId}`)
  return sha
}

const isPlainName = (name: string) => /^[\w-]+$/.test(name)

/** Whether a path stays within the folder that it is joined to. */
export const isPathWithin = (path: string) => !/[\\\0]/.test(path) && path.split('/').every(part => part !== '' && part !== '.' && part !== '..')

export async function listRepository(repoId: string, commit: string, signal?: AbortSignal): Promise<RepositoryFile[]> {
  const files: RepositoryFile[] = []
  let page: string | undefined = `${modelAddress(repoId)}/tree/${commit}?recursive=true&expand=false`
  while (page) {
    const response = await ask(page, signal)
    for (const { type, path, size = 0, oid, xetHash, lfs } of await response.json() as HubEntry[]) {
      const blob = lfs?.oid ?? xetHash ?? oid
      if (type === 'file' && isPathWithin(path) && blob && isPlainName(blob))
        files.push({ path, size: lfs?.size ?? size, blob, sha256: lfs?.oid })
    }
    // Long lists come in pages, which are all requested from the address of the first.
    const next = /<([^>]+)>;\s*rel="next"/.exec(response.headers.get('link') ?? '')?.[1]
    page = next && `${modelAddress(repoId)}/tree/${commit}${new URL(next, page).search}`
  }
  return files
}

export function fileAddress(repoId: string, commit: string, path: string) {
  return `${addressOf('modelHub')}/${encodePath(repoId)}/resolve/${commit}/${encodePath(path)}`
}

/** Asks for a file from one of its bytes on. `fetch` would take twice the time for the many bytes. */
export async function requestFile(repoId: string, commit: string, path: string, offset: number, signal: AbortSignal) {
  let address = fileAddress(repoId, commit, path)
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const response = await outsideRequest(address, {
      signal,
      headersTimeout: SILENCE_LIMIT_MS,
      bodyTimeout: SILENCE_LIMIT_MS,
      headers: { 'accept-encoding': 'identity', ...offset > 0 && { range: `bytes=${offset}-` } },
    })
    const location = response.statusCode >= 300 && response.statusCode < 400 && [response.headers.location].flat()[0]
    if (!location)
      return response
    await response.body.dump()
    const next = new URL(location, address).href
    await assertMayLead(address, next)
    address = next
  }
  throw new Error('Too many redirects')
}
