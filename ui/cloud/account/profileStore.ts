/*
 * Keeps the signed-in user's profile in step with the session, the account service and the answers
 * kept on the device. A new access token empties the store and brings back the last kept profile,
 * until fetchProfile has asked the service. Requests and local changes share one revision counter,
 * so an answer that was overtaken is never stored. A refusal for a suspended account or an ended
 * session signs the user out from here, which in turn changes the token and empties the store
 * again.
 */
import type { AccountProfile } from './accountProfile.ts'
import { defineStore } from 'pinia'
import { ref, shallowRef, watch } from 'vue'
import { useRouter } from 'vue-router'
import { z } from 'zod'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { AccountApiError, accountApiFetch } from './accountApiFetch.ts'
import { accountProfile, profileAnswer } from './accountProfile.ts'
import { useAccountSessionStore } from './accountSessionStore.ts'
import { useLastAnswersStore } from './lastAnswersStore.ts'
import { SIGN_IN_PATH } from './signInPath.ts'
import { signOut } from './signOut.ts'

const CACHE_MS = 60_000
const SUSPENDED = 'Account suspended'

const nameAnswer = z.object({ data: z.object({ name: z.string() }) })
const teamAnswer = z.object({ data: z.object({ activeTeamId: z.string() }) })

/** Guest pages show the logo, also while the account service is out of reach. */
async function keepLogo({ organization }: AccountProfile): Promise<void> {
  const { id, branding } = organization ?? {}
  // An answer without branding leaves the kept logo as it is. Branding with a blank logo goes on
  // and overwrites it with null.
  if (!id?.trim() || !branding)
    return
  const { logoDataUrl, updatedAt = null } = branding
  const cache = logoDataUrl?.trim() ? JSON.stringify({ organizationId: id, logoDataUrl, updatedAt, cachedAt: new Date().toISOString() }) : null
  const saved = await saveSettingValueByKey(SETTINGS_KEYS.ORGANIZATION_BRANDING, cache)
  if (saved.isErr)
    logError('The organization\'s logo could not be kept', saved.error)
}

/** The signed-in user, with organization and teams. Belongs to one account: the next one begins with nothing. */
export const useProfileStore = defineStore('profileStore', () => {
  const router = useRouter()
  const sessions = useAccountSessionStore()
  const lastAnswers = useLastAnswersStore()
  const profile = shallowRef<AccountProfile>()
  const loading = ref(false)
  const error = ref<string>()
  let loadedAt = 0
  let running: Promise<Result<AccountProfile>> | undefined
  /** Grows with each request and change: older answers are then out of date. */
  let revision = 0

  // Runs in sync, so no reader sees the former account's profile beside the new token. It also
  // runs at once, for a session that was loaded before this store.
  watch(() => sessions.session?.accessToken, async (token) => {
    outdate()
    // With zero here a kept profile counts as stale: it can be shown, but the next fetchProfile
    // still asks the service.
    loadedAt = 0
    profile.value = undefined
    error.value = undefined
    const last = token && accountProfile.safeParse(await lastAnswers.find('profile')).data
    // Reading the kept answer takes time. By then the token may have changed again, or a fresh
    // profile may have arrived, which must not be overwritten.
    if (last && token === sessions.session?.accessToken)
      profile.value ??= last
  }, { flush: 'sync', immediate: true })
  watch(profile, known => known && sessions.session && void lastAnswers.keep('profile', known, sessions.session.accessToken))

  // Disowns the request under way. It cannot be stopped, but load sees the higher revision and
  // drops its answer.
  function outdate(): void {
    revision++
    running = undefined
    loading.value = false
  }

  async function load(): Promise<Result<AccountProfile>> {
    const started = ++revision
    loading.value = true
    const answer = await Result.from(async () => profileAnswer.parse(await accountApiFetch('/user/profile')).data)
    // Say this request started as revision 5 and a new name made it 6: its answer may still hold
    // the old name. fetchProfile then joins a newer request, answers with a profile less than a
    // minute old, or asks again.
    if (started !== revision)
      return fetchProfile()
    running = undefined
    loading.value = false
    if (answer.isOk) {
      profile.value = answer.value
      error.value = undefined
      loadedAt = Date.now()
      // Awaited before the answer is returned, so callers also wait until the logo is saved.
      await keepLogo(answer.value)
      return answer
    }
    logError('Failed to load profile', answer.error)
    const isSuspended = answer.error.message === SUSPENDED
    const isSignInOver = answer.error instanceof AccountApiError && answer.error.status === 401
    // Errors of the sign-out are swallowed, so that the user still gets to the page or the notice
    // below.
    if (isSuspended || isSignInOver)
      await signOut().catch(() => {})
    if (isSuspended) {
      await router.push('/unauthorized?reason=suspended').catch(() => {})
    }
    else if (isSignInOver) {
      useAppToast().add({
        severity: 'info',
        summary: t('cloud.account.signInOver'),
        life: 8000,
        action: {
          label: t('cloud.account.signIn'),
          run: () => void router.push({ path: SIGN_IN_PATH, query: { redirect: router.currentRoute.value.fullPath } }),
        },
      })
    }
    // Set only after the sign-out, because the change of token clears the error.
    error.value = isSuspended ? SUSPENDED : 'Failed to load profile'
    return Result.err(new Error(error.value))
  }

  // Without force, callers share a running request, then a profile younger than 60 seconds. With
  // force a new request starts and outdates the running one.
  async function fetchProfile(force = false): Promise<Result<AccountProfile>> {
    if (!await sessions.ensureLoaded())
      return Result.err(new Error('Nobody is signed in'))
    if (!force && running)
      return running
    if (!force && profile.value && Date.now() - loadedAt < CACHE_MS)
      return Result.ok(profile.value)
    return running = load()
  }

  // Merges what the service confirmed, without another request. A profile request under way may
  // have been answered before the change, so it is outdated first.
  function apply(change: Partial<AccountProfile>): void {
    outdate()
    if (profile.value)
      profile.value = { ...profile.value, ...change }
  }

  return {
    profile,
    loading,
    error,
    fetchProfile,
    async updateName(name: string): Promise<Result<string>> {
      const answer = await Result.from(async () => nameAnswer.parse(await accountApiFetch('/user/profile', { method: 'PATCH', body: { name } })).data)
      if (answer.isErr)
        return Result.err(new Error(t('cloud.account.nameNotChanged')))
      apply(answer.value)
      return Result.ok(answer.value.name)
    },
    async switchTeam(teamId: string): Promise<Result<string>> {
      const answer = await Result.from(async () => teamAnswer.parse(await accountApiFetch('/user/active-team', { method: 'POST', body: { teamId } })).data)
      // The service's own words win when it refused the change. Failures without such a text, like
      // a timeout or an unexpected answer, get the general message.
      if (answer.isErr)
        return Result.err(new Error((answer.error instanceof AccountApiError && answer.error.data.statusMessage) || t('cloud.account.teamNotChanged')))
      apply(answer.value)
      // Each team has its own models.
      await useLanguageModelsRegistryStore().loadLanguageModels(true).catch(() => {})
      return Result.ok(answer.value.activeTeamId)
    },
  }
})
