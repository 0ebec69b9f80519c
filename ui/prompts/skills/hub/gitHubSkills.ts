import type { RepoSkillRequest } from '#shared/channels/skills.ts'
import pLimit from 'p-limit'
import { z } from 'zod'
import { addressOf } from '#shared/addresses.ts'
import { buildRawGitHubUrl, buildRepoSkillId } from '#shared/skills/repoSkills.ts'
import { parseSkillFrontmatter } from '#shared/skills/skillMd.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatDate, formatNotes, formatSentences } from '#ui/core/i18n/languageFormats.ts'
import { getDesktopFetch } from '#ui/core/network/desktopFetch.ts'
import { DEFAULT_TIMEOUT_MS } from '#ui/core/network/timeouts.ts'

export interface SkillRepo {
  /** "owner/name". */
  id: string
  owner: string
  repo: string
  label: string
  /** Offered by the program; the others were added by the user. */
  isDefault: boolean
}

export interface RepoSkillEntry extends RepoSkillRequest {
  repoSkillId: string
  repoId: string
  name: string
  description: string
}

/** With an error, skills may be missing or all of them. */
export interface DiscoveredRepo { repoId: string, skills: RepoSkillEntry[], error?: string }

const SKILL_FILE = 'SKILL.md'
const FILES_AT_ONCE = 8

/** "owner/name", or an address of the repository or anything in it. */
export function parseGitHubRepoInput(input: string): { owner: string, repo: string } | undefined {
  const text = input.trim().replace(/\/+$/, '')
  if (/^[\w.-]+\/[\w.-]+$/.test(text)) {
    const [owner, repo] = text.split('/')
    return { owner: owner!, repo: repo! }
  }
  const url = URL.parse(text.startsWith('http') ? text : `https://${text}`)
  const [owner, repo] = url?.pathname.split('/').filter(Boolean) ?? []
  // The address that one copies for `git clone` has an ending.
  return url?.hostname === 'github.com' && owner && repo ? { owner, repo: repo.replace(/\.git$/, '') } : undefined
}

export function describeGitHubApiError({ status, headers }: Pick<Response, 'status' | 'headers'>): string {
  const hasReachedLimit = headers.get('x-ratelimit-remaining') === '0'
  if (status !== 429 && !(status === 403 && hasReachedLimit))
    return t('skills.gitHub.error', { status })
  const secondsOf = (name: string) => Number(headers.get(name) ?? Number.NaN)
  const retryAt = Math.max(
    secondsOf('retry-after') > 0 ? Date.now() + secondsOf('retry-after') * 1000 : 0,
    hasReachedLimit ? secondsOf('x-ratelimit-reset') * 1000 || 0 : 0,
  )
  const time = formatDate(retryAt, { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit', timeZoneName: 'short' })
  return formatSentences([
    t(hasReachedLimit ? 'skills.gitHub.limitReached' : 'skills.gitHub.limiting'),
    t('skills.gitHub.sharedLimit'),
    retryAt > Date.now() ? t('skills.gitHub.retryAt', { time }) : t(hasReachedLimit ? 'skills.gitHub.retryAfterReset' : 'skills.gitHub.retrySoon'),
  ])
}

/** The browser's or parser's own message would not help the user. */
function failAsNetworkError(): never {
  throw new Error(t('skills.gitHub.networkError'))
}

function request(address: string, headers?: HeadersInit): Promise<Response> {
  return (getDesktopFetch() ?? fetch)(address, { headers, signal: AbortSignal.timeout(DEFAULT_TIMEOUT_MS) }).catch(failAsNetworkError)
}

async function askApi<T>(path: string, schema: z.ZodType<T>): Promise<T> {
  const response = await request(`${addressOf('gitHubApi')}/repos/${path}`, { Accept: 'application/vnd.github.v3+json' })
  if (!response.ok)
    throw new Error(describeGitHubApiError(response))
  return response.json().then(answer => schema.parse(answer)).catch(failAsNetworkError)
}

const repository = z.object({ default_branch: z.string().optional() })
const tree = z.object({ tree: z.object({ path: z.string(), type: z.string(), sha: z.string().optional() }).array() })

/** The text of its "SKILL.md" as it is in the repository. */
export async function fetchRepoSkillMd(
  { repoOwner, repoName, defaultBranch, repoPath }: Pick<RepoSkillRequest, 'repoOwner' | 'repoName' | 'defaultBranch' | 'repoPath'>,
): Promise<string> {
  const response = await request(buildRawGitHubUrl({ repoOwner, repoName, defaultBranch, path: `${repoPath}/${SKILL_FILE}` }))
  if (!response.ok)
    throw new Error(t('skills.gitHub.error', { status: response.status }))
  return response.text().catch(failAsNetworkError)
}

/** The folders of skills. Some collections hold each skill once more for every bundle: the `sha` of a folder stands for all that is in it. */
function findSkillFolders(entries: z.infer<typeof tree>['tree']): string[] {
  const shaOf = new Map(entries.map(({ path, sha }) => [`${path}/`, sha]))
  const all = entries
    .filter(({ path, type }) => type === 'blob' && (path === SKILL_FILE || path.endsWith(`/${SKILL_FILE}`)))
    .map(({ path }) => path.slice(0, -SKILL_FILE.length))
  return Array.from(Map.groupBy(all, folder => `${folder.split('/').at(-2)}/${shaOf.get(folder) ?? folder}`).values(), ([first]) => first!)
}

/** Every valid skill of a public repository. Never throws: a repository that fails says why. */
export async function discoverRepoSkills({ id: repoId, owner: repoOwner, repo: repoName }: Pick<SkillRepo, 'id' | 'owner' | 'repo'>): Promise<DiscoveredRepo> {
  try {
    const address = `${encodeURIComponent(repoOwner)}/${encodeURIComponent(repoName)}`
    const defaultBranch = (await askApi(address, repository)).default_branch || 'main'
    const entries = (await askApi(`${address}/git/trees/${encodeURIComponent(defaultBranch)}?recursive=1`, tree)).tree
    const paths = entries.filter(({ type }) => type === 'blob').map(({ path }) => path)
    const limit = pLimit(FILES_AT_ONCE)
    const failures: Error[] = []
    let lastAnswer = Date.now()
    /** Some networks let GitHub's lists through, but none of its files. Waiting for each of them in vain could take hours. */
    const readSkillMd = async (source: Parameters<typeof fetchRepoSkillMd>[0]) => {
      if (failures[0] && Date.now() - lastAnswer >= DEFAULT_TIMEOUT_MS)
        throw failures[0]
      const content = await fetchRepoSkillMd(source)
      lastAnswer = Date.now()
      return content
    }
    const skills = await Promise.all(findSkillFolders(entries).map(folder => limit(async () => {
      const repoPath = folder.slice(0, -1)
      const source = { repoOwner, repoName, defaultBranch, repoPath }
      const meta = parseSkillFrontmatter(await readSkillMd(source).catch((error) => {
        failures.push(error)
        return ''
      }))
      return meta && {
        ...source,
        repoSkillId: buildRepoSkillId(repoId, repoPath),
        repoId,
        skillId: repoPath.split('/').at(-1) || repoName,
        name: meta.name,
        description: meta.description,
        files: paths.filter(path => path.startsWith(folder)).map(path => path.slice(folder.length)),
      }
    })))
    return {
      repoId,
      skills: skills.filter(skill => skill !== null),
      error: failures[0] && formatNotes([t('skills.hub.failed', { count: failures.length }), failures[0].message]),
    }
  }
  catch (error) {
    return { repoId, skills: [], error: (error as Error).message }
  }
}
