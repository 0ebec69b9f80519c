import type { DiscoveredRepo, RepoSkillEntry, SkillRepo } from './gitHubSkills.ts'
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { builtInSkillRepositories } from '#registries/skillRepositories.ts'
import { runJob } from '#ui/core/background/jobs.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { fetchSettingList } from '#ui/data/settings/settingRows.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useSkillsStore } from '../store/skillsStore.ts'
import { discoverRepoSkills, parseGitHubRepoInput } from './gitHubSkills.ts'

interface RepoCache {
  skills: Record<string, RepoSkillEntry[]>
  errors: Record<string, string>
  /** When each repository was last read. */
  checkedAt?: Record<string, number>
}

export interface InstallCounts {
  imported: number
  /** Skills that were installed already, from the same repository. */
  reimported: number
  skipped: number
  /** Messages by `repoSkillId`. */
  failures: Record<string, string>
}

/** Without an account, GitHub answers only so many requests an hour. "Refresh" asks at once. */
const FRESH_MS = 24 * 60 * 60_000

export function toSkillRepo({ owner, repo }: { owner: string, repo: string }, isDefault = false): SkillRepo {
  const id = `${owner}/${repo}`
  return { id, owner, repo, label: id, isDefault }
}

const builtInRepos = builtInSkillRepositories.map(id => toSkillRepo(parseGitHubRepoInput(id)!, true))
const keyOf = (repos: readonly SkillRepo[]): string => repos.map(({ id }) => id).join()

/** Repositories whose skills can be installed. What they hold is remembered and looked up again behind the scenes. */
export const useSkillReposStore = defineStore('skillReposStore', () => {
  const settings = useSettingsStore()
  const installed = useSkillsStore()
  const skillRepos = shallowRef<readonly SkillRepo[]>(builtInRepos)
  const repoSkills = shallowRef<Readonly<Record<string, RepoSkillEntry[]>>>({})
  const repoErrors = shallowRef<Readonly<Record<string, string>>>({})
  const isLoadingRepos = ref(false)
  const installingId = ref<string>()
  const bulkInstallPendingSkillIds = shallowRef<readonly string[]>([])
  const isBulkInstallStopRequested = ref(false)

  const checkedAt = new Map<string, number>()

  const customRepos = () => skillRepos.value.filter(({ isDefault }) => !isDefault)
  const saveCache = () =>
    settings.setSettingAsJson(
      SETTINGS_KEYS.SKILLS.REPO_DISCOVERY_CACHE,
      { skills: repoSkills.value, errors: repoErrors.value, checkedAt: Object.fromEntries(checkedAt) } satisfies RepoCache,
    )

  async function changeRepos(change: (repos: readonly SkillRepo[]) => SkillRepo[]): Promise<void> {
    skillRepos.value = change(skillRepos.value)
    await Result.orThrow(settings.setSettingAsJson(SETTINGS_KEYS.SKILLS.CUSTOM_REPOS, customRepos()))
  }

  async function readStored(): Promise<boolean> {
    // A failed reading must not pass for an empty list: adding a repository stores the whole list.
    const own = (await fetchSettingList<SkillRepo>(SETTINGS_KEYS.SKILLS.CUSTOM_REPOS)).unwrap()
    skillRepos.value = [...builtInRepos, ...own.filter(({ id }) => !builtInRepos.some(repo => repo.id === id))]
    const cache = await settings.findSettingAsJson<Partial<RepoCache>>(SETTINGS_KEYS.SKILLS.REPO_DISCOVERY_CACHE, {})
    const known = new Set(skillRepos.value.map(({ id }) => id))
    const skills = Object.entries(cache.skills ?? {}).filter(([id, list]) => known.has(id) && Array.isArray(list))
    if (!skills.length)
      return false
    repoSkills.value = Object.fromEntries(skills)
    repoErrors.value = Object.fromEntries(Object.entries(cache.errors ?? {}).filter(([id, error]) => known.has(id) && typeof error === 'string'))
    for (const [id] of skills)
      checkedAt.set(id, Math.min(cache.checkedAt?.[id] ?? 0, Date.now()))
    return true
  }

  let stored: Promise<boolean> | undefined
  /** Reads the user's repositories and the skills last found in all, once. Answers whether any skills were known. */
  function loadRepoDiscoveryCache(): Promise<boolean> {
    return stored ??= readStored().catch((error) => {
      stored = undefined
      throw error
    })
  }

  /** A repository that could not be read, or of which some files are missing, keeps the skills last found in it if these are more. */
  async function take(results: DiscoveredRepo[]): Promise<void> {
    // Asking anew at each look for all files of a large collection would make GitHub refuse everything.
    results.filter(({ error, skills }) => !error || skills.length > 0).forEach(({ repoId }) => checkedAt.set(repoId, Date.now()))
    const good = results.filter(({ repoId, error, skills }) => !error || skills.length >= (repoSkills.value[repoId]?.length ?? 0))
    const skills = { ...repoSkills.value, ...Object.fromEntries(good.map(({ repoId, skills }) => [repoId, skills])) }
    const errors = { ...repoErrors.value, ...Object.fromEntries(results.map(({ repoId, error }) => [repoId, error])) }
    const known = skillRepos.value.map(({ id }) => id)
    repoSkills.value = Object.fromEntries(known.map(id => [id, skills[id] ?? []]))
    repoErrors.value = Object.fromEntries(known.flatMap(id => errors[id] ? [[id, errors[id]]] : []))
    await saveCache()
  }

  let running: Promise<void> | undefined
  let runningKey = ''
  let isAskedAgain = false
  let isForced = false

  async function refreshAll(): Promise<void> {
    isLoadingRepos.value = true
    try {
      do {
        isAskedAgain = false
        if (isForced)
          checkedAt.clear()
        isForced = false
        const repos = skillRepos.value
        runningKey = keyOf(repos)
        const isCurrent = () => keyOf(skillRepos.value) === runningKey
        // A slow repository does not delay the others.
        await Promise.all(repos.filter(({ id }) => Date.now() - (checkedAt.get(id) ?? 0) > FRESH_MS).map(async (repo) => {
          const found = await discoverRepoSkills(repo)
          if (isCurrent())
            await take([found])
        }))
        isAskedAgain ||= !isCurrent()
      } while (isAskedAgain)
    }
    finally {
      isLoadingRepos.value = false
      running = undefined
    }
  }

  /** Looks up what is not fresh; with `force` everything. Calls at the same time share one refresh. */
  function refreshRepoSkills({ force = false } = {}): Promise<void> {
    isForced ||= force
    if (running && (force || keyOf(skillRepos.value) !== runningKey))
      isAskedAgain = true
    return running ??= refreshAll()
  }

  async function refreshRepoSkill(repoId: string): Promise<void> {
    const repo = skillRepos.value.find(({ id }) => id === repoId)
    if (repo)
      await take([await discoverRepoSkills(repo)])
  }

  /** Keeps the repository among those that are offered. */
  function addSkillRepo(input: string): Promise<Result<string>> {
    return Result.from(async () => {
      const parsed = parseGitHubRepoInput(input)
      if (!parsed)
        throw new Error(t('skills.repos.invalid'))
      const repo = toSkillRepo(parsed)
      await loadRepoDiscoveryCache()
      const assertNew = () => {
        if (skillRepos.value.some(({ id }) => id === repo.id))
          throw new Error(t('skills.repos.known'))
      }
      assertNew()
      const found = await discoverRepoSkills(repo)
      if (!found.skills.length)
        throw new Error(found.error ?? t('skills.repos.empty'))
      assertNew()
      await changeRepos(repos => [...repos, repo])
      await take([found])
      return repo.id
    })
  }

  async function removeSkillRepo(repoId: string): Promise<void> {
    await changeRepos(repos => repos.filter(({ id, isDefault }) => isDefault || id !== repoId))
    await take([])
  }

  async function installRepoSkill(entry: RepoSkillEntry, folderId?: string) {
    installingId.value = entry.repoSkillId
    try {
      return await installed.installSkill(entry, folderId)
    }
    finally {
      installingId.value = undefined
    }
  }

  /** Installs the skills one after the other; the user can stop in between. Does nothing while another such job runs. */
  async function installRepoSkills(entries: readonly RepoSkillEntry[], folderId?: string): Promise<InstallCounts | undefined> {
    if (bulkInstallPendingSkillIds.value.length || !entries.length)
      return undefined
    const counts: InstallCounts = { imported: 0, reimported: 0, skipped: 0, failures: {} }
    bulkInstallPendingSkillIds.value = entries.map(({ repoSkillId }) => repoSkillId)
    try {
      await runJob({ name: t('skills.hub.installing') }, async ({ signal, report }) => {
        for (const [index, entry] of entries.entries()) {
          if (signal.aborted || isBulkInstallStopRequested.value) {
            counts.skipped = entries.length - index
            return
          }
          report({ progress: index / entries.length, detail: entry.name })
          const before = new Set(installed.skills.map(({ skillId }) => skillId))
          const outcome = await installRepoSkill(entry, folderId)
          if (outcome.isErr)
            counts.failures[entry.repoSkillId] = outcome.error.message || t('skills.import.failed')
          else
            counts[before.has(outcome.value.skillId) ? 'reimported' : 'imported']++
          bulkInstallPendingSkillIds.value = bulkInstallPendingSkillIds.value.slice(1)
        }
      })
      return counts
    }
    finally {
      bulkInstallPendingSkillIds.value = []
      isBulkInstallStopRequested.value = false
    }
  }

  return {
    skillRepos,
    repoSkills,
    repoErrors,
    isLoadingRepos,
    /** By `repoSkillId`: the folder of an installed skill. */
    installedRepoSkillIds: computed(() => new Map(installed.skills.flatMap(({ skillId, source }) => source ? [[source.repoSkillId, skillId]] : []))),
    loadRepoDiscoveryCache,
    refreshRepoSkills,
    refreshRepoSkill,
    addSkillRepo,
    removeSkillRepo,
    installRepoSkill,
    installingId,
    installRepoSkills,
    /** The skills still to be installed, with the one that is being installed. */
    bulkInstallPendingSkillIds,
    isBulkInstallingRepoSkills: computed(() => bulkInstallPendingSkillIds.value.length > 0),
    isBulkInstallStopRequested,
    requestStopBulkRepoSkillInstall: () => void (isBulkInstallStopRequested.value = true),
  }
})
