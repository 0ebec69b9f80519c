/*
 * Holds the state of importing skills from one GitHub repository. preview() turns the typed text
 * into a list and picks the skills that are not installed yet; install() hands the picks to the
 * repositories store and drops those that worked from the selection. isLoading and total act as
 * locks: while either is set preview() does nothing, and while total is set toggle() does nothing.
 * keep() needs a finished preview, as it uses the repoId found there.
 */
import type { RepoSkillEntry } from './gitHubSkills.ts'
import { computed, ref, shallowRef, watch } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { DEFAULT_SKILL_ORPHANAGE_FOLDER_ID } from '#ui/data/folders.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { usePromptStudioNotifications } from '../../notifications.ts'
import { discoverRepoSkills, parseGitHubRepoInput } from './gitHubSkills.ts'
import { showInstallCounts } from './installToast.ts'
import { toSkillRepo, useSkillReposStore } from './skillReposStore.ts'

/** A repository with skills: what it holds, what the user picks, and why some could not be installed. All of it stays when the panel is closed. */
export function useRepoImport() {
  const repos = useSkillReposStore()
  const { showError, showSuccess } = usePromptStudioNotifications()
  const { confirmAction } = useConfirmDialogs()

  const input = ref('')
  const folderId = ref(DEFAULT_SKILL_ORPHANAGE_FOLDER_ID)
  const isLoading = ref(false)
  const error = ref<string>()
  const repoId = ref<string>()
  const entries = shallowRef<RepoSkillEntry[]>([])
  const selected = ref(new Set<string>())
  const failures = ref<Record<string, string>>({})
  /** How many skills are being installed; nothing while no import runs. */
  const total = ref<number>()

  const allSelected = computed({
    // With three entries, three picks give true, two give 'indeterminate' and none gives false.
    get: () => selected.value.size === entries.value.length || (selected.value.size ? 'indeterminate' : false),
    set: isOn => selected.value = new Set(isOn === true ? entries.value.map(({ repoSkillId }) => repoSkillId) : []),
  })
  function toggle(id: string): void {
    // delete() answers false when the id was not picked, and then it is added.
    if (total.value === undefined && !selected.value.delete(id))
      selected.value.add(id)
  }

  let lastPreview = 0
  // GitHub may take long to answer, and the list would stand below another repository's name.
  watch(input, () => {
    // A new number makes the answer of a running preview stale. This has to happen synchronously:
    // a preview() called right after the text changes would otherwise still see isLoading and
    // return.
    lastPreview++
    isLoading.value = false
  }, { flush: 'sync' })

  async function preview(): Promise<void> {
    if (!input.value.trim() || isLoading.value || total.value !== undefined)
      return
    entries.value = []
    failures.value = {}
    repoId.value = undefined
    const parsed = parseGitHubRepoInput(input.value)
    error.value = parsed ? undefined : t('skills.repos.invalid')
    if (!parsed)
      return
    isLoading.value = true
    const request = ++lastPreview
    const found = await discoverRepoSkills(toSkillRepo(parsed))
    if (request !== lastPreview)
      return
    isLoading.value = false
    // An error can stand beside skills, when just some of them could be read.
    error.value = found.error ?? (found.skills.length ? undefined : t('skills.repos.empty'))
    repoId.value = found.repoId
    entries.value = found.skills
    // Installing a skill again would replace the user's changes.
    selected.value = new Set(found.skills.map(({ repoSkillId }) => repoSkillId).filter(id => !repos.installedRepoSkillIds.has(id)))
  }

  // Entries come together with a repoId, so keep() may rely on it while this is true.
  const canKeep = computed(() => entries.value.length > 0 && !repos.skillRepos.some(({ id }) => id === repoId.value))
  async function keep(): Promise<void> {
    (await repos.addSkillRepo(repoId.value!)).unwrap(repo => showSuccess(t('skills.import.kept', { repo })), ({ message }) => showError(message))
  }

  /** The whole folder of an installed skill is replaced, with the user's own instructions and files in it. */
  async function mayReplace(chosen: RepoSkillEntry[]): Promise<boolean> {
    // When an installed skill is among the chosen, this stays false unless onConfirm runs.
    let isAllowed = !chosen.some(({ repoSkillId }) => repos.installedRepoSkillIds.has(repoSkillId))
    if (!isAllowed) {
      await confirmAction({
        header: t('skills.changedElsewhere'),
        message: t('skills.import.replaces'),
        acceptLabel: t('skills.import.install'),
        isAlwaysAsked: true,
        onConfirm: () => (isAllowed = true),
      })
    }
    return isAllowed
  }

  /** Answers whether nothing is left to install. */
  async function install(): Promise<boolean> {
    const chosen = entries.value.filter(({ repoSkillId }) => selected.value.has(repoSkillId))
    if (!chosen.length || repos.isBulkInstallingRepoSkills || !await mayReplace(chosen))
      return false
    failures.value = {}
    total.value = chosen.length
    // The lock is lifted even when the install throws. No counts come back if another bulk install
    // has begun during the question.
    const counts = await repos.installRepoSkills(chosen, folderId.value).finally(() => total.value = undefined)
    if (!counts)
      return false
    const { imported, reimported, skipped } = counts
    failures.value = counts.failures
    // Skipped skills are the last ones of the list, not reached after a stop. Of 5 chosen with 2
    // skipped and 1 failure among the first 3, 2 are done; the other 3 stay picked for another
    // try.
    const done = chosen.slice(0, chosen.length - skipped).filter(({ repoSkillId }) => !counts.failures[repoSkillId])
    done.forEach(({ repoSkillId }) => selected.value.delete(repoSkillId))
    showInstallCounts(counts, [
      (imported > 0 || !reimported) && t('skills.import.imported', {}, imported),
      reimported > 0 && t('skills.import.reimported', {}, reimported),
    ], t('skills.import.stopped'))
    if (done.length < chosen.length)
      return false
    // This also runs the watcher above, and without entries canKeep turns false.
    input.value = ''
    entries.value = []
    return true
  }

  return { input, folderId, isLoading, error, entries, selected, allSelected, failures, total, canKeep, toggle, preview, keep, install }
}

export type RepoImport = ReturnType<typeof useRepoImport>
