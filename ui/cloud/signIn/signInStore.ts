import type { SignInDetails } from './signInDetails.ts'
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { useRouter } from 'vue-router'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useAccountSessionStore } from '../account/accountSessionStore.ts'
import { useProfileStore } from '../account/profileStore.ts'
import { SIGN_IN_PATH } from '../account/signInPath.ts'
import { keepSignInDetails, readSignInDetails } from './signInDetails.ts'
import { usePostLoginFlow } from './usePostLoginFlow.ts'

type SignInStep
  = | { name: 'form', failure?: string }
    /** The sign-in page is open in the browser. `isAnswerOld`: an answer has come from the tab of an earlier attempt. */
    | { name: 'browser', email: string, address: string, isAnswerOld?: boolean }
    | { name: 'loading', hasFailed?: boolean }
    /** The system cannot pass on the browser's answer, so no sign-in page is opened. */
    | { name: 'impossible' }

const isFromOtherAttempt = (message: string) => message.startsWith('Invalid state')
/** What the account service says is for the user; the details of the protocol are not. */
const tellFailure = (message: string) => /\b(?:state|verifier|code|callback)\b/i.test(message) ? t('cloud.signIn.notFinished') : message

/** One sign-in, from the form to the first page. It goes on when the user leaves its page meanwhile. */
export const useSignInStore = defineStore('signIn', () => {
  const desktop = requireDesktopApi()
  const router = useRouter()
  const toast = useAppToast()
  const sessions = useAccountSessionStore()
  const profiles = useProfileStore()
  const { status, executePostLoginFlow, quickPostLoginCheck } = usePostLoginFlow()
  const step = shallowRef<SignInStep>({ name: 'form' })
  const isStarting = ref(false)
  const details = shallowRef<SignInDetails>()
  /** Grows with each attempt, and when one is given up: older attempts change nothing any more. */
  let attempt = 0

  const isPageShown = () => router.currentRoute.value.path === SIGN_IN_PATH
  const redirect = () => router.currentRoute.value.query.redirect?.toString()

  async function loadAccount(): Promise<void> {
    step.value = { name: 'loading' }
    const profile = await profiles.fetchProfile(true)
    if (profile.isOk)
      await executePostLoginFlow({ redirect: redirect(), isAwaited: isPageShown })
    // An account that the service refuses is signed out by now.
    const isOver = !sessions.session || (profile.isOk && status.value === 'complete')
    step.value = isOver ? { name: 'form' } : { name: 'loading', hasFailed: true }
  }

  async function finish(): Promise<void> {
    await sessions.refresh()
    if (isPageShown())
      return loadAccount()
    step.value = { name: 'form' }
    const profile = await profiles.fetchProfile(true)
    await useLanguageModelsRegistryStore().loadLanguageModels(true)
    if (profile.isOk)
      toast.add({ severity: 'success', summary: t('cloud.signIn.done', { name: profile.value.name }), life: 3000 })
  }

  function fail(message: string): void {
    logError('The sign-in was not finished:', message)
    if (isFromOtherAttempt(message)) {
      if (step.value.name === 'browser')
        step.value = { ...step.value, isAnswerOld: true }
      return
    }
    // Any web page can cause such a failure.
    if (sessions.session)
      return
    step.value = { name: 'form', failure: tellFailure(message) }
    if (!isPageShown()) {
      toast.add({
        severity: 'error',
        summary: tellFailure(message),
        life: 8000,
        action: { label: t('cloud.signIn.title'), run: () => void router.push(SIGN_IN_PATH) },
      })
    }
  }

  desktop.on('sso:backendSuccess', () => void finish())
  desktop.on('sso:backendError', (_, { message }) => fail(message))
  // The browser's answer may have started the program, which holds it back until a page asks this.
  void desktop.get('sso/canSignIn')

  async function begin(entered: SignInDetails): Promise<void> {
    const ownAttempt = ++attempt
    isStarting.value = true
    const address = await Result.from(() => desktop.doSsoLogin({ issuerUrl: entered.issuerUrl, clientId: entered.clientId, loginEmail: entered.email }))
    if (ownAttempt !== attempt)
      return
    isStarting.value = false
    if (address.isErr) {
      logError('The sign-in could not begin:', address.error)
      step.value = { name: 'form', failure: t('cloud.signIn.addressSilent', { host: URL.parse(entered.issuerUrl)?.host }) }
      return
    }
    step.value = { name: 'browser', email: entered.email, address: address.value }
    details.value = entered
    await keepSignInDetails(entered)
  }

  async function cancel(): Promise<void> {
    attempt++
    isStarting.value = false
    step.value = { name: 'form' }
    await desktop.get('sso/cancelLogin')
  }

  return {
    step,
    status,
    isStarting,
    details,
    userName: computed(() => profiles.profile?.name ?? details.value?.email ?? ''),
    begin,
    cancel,
    loadAccount,
    /** Called whenever the sign-in page opens. */
    async open(): Promise<void> {
      const [canSignIn, stored, session] = await Promise.all([desktop.get('sso/canSignIn'), readSignInDetails(), sessions.ensureLoaded()])
      details.value = stored
      if (session && step.value.name !== 'loading')
        await quickPostLoginCheck(redirect())
      else if (!canSignIn)
        step.value = { name: 'impossible' }
      else if (!session && step.value.name === 'loading')
        step.value = { name: 'form' }
    },
    async leave(): Promise<void> {
      if (step.value.name !== 'impossible')
        await cancel()
      await quickPostLoginCheck(redirect())
    },
  }
})
