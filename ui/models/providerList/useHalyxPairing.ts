/*
 * Pairs the active workspace through the desktop bridge and holds the state of that pairing.
 * `connect` leads from idle or error through starting, waiting and saving back to idle, while
 * callbacks from the registry supply the session id and the code. A failure ends in the error step
 * with a toast, and a failed revocation also offers a removal on this side only. When the owning
 * scope ends, a pending request is cancelled.
 */
import type { HalyxFailure } from '#shared/channels/pairing.ts'
import { onScopeDispose, ref } from 'vue'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { HalyxRevokeError } from '#ui/data/workspaces/revokeHalyxAccessToken.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useLanguageModelsRegistryStore } from '../registry/languageModelsRegistryStore.ts'
import { useProviderActions } from './useProviderActions.ts'

/**
 * The code exists only while waiting or saving and the message only after an error, so `step` has
 * to be checked before either is read.
 */
type HalyxPairingState
  = | { step: 'idle' | 'starting' }
    | { step: 'waiting' | 'saving', code: string }
    | { step: 'error', message: string }

const TEXTS = 'modelHub.languageModelsProviders.vornHalyx'

/** The text for what went wrong, by the kind that the failure names. */
const failures: [pattern: RegExp, text: string][] = [
  [/denied|rejected_by_user/i, 'denied'],
  [/expired|timeout/i, 'expired'],
  [/too_?many|429/i, 'tooManyRequests'],
  [/not_?running|unreachable|refused|network|halyx_unavailable|halyx_not_found/i, 'notRunning'],
  [/unauthori[sz]ed|authentication|401/i, 'authentication'],
  [/secure_?storage|storage/i, 'secureStorage'],
  [/desktop_?fetch/i, 'desktopFetchUnavailable'],
]

/**
 * Code and status are tested as one text and the first matching row wins, so the order of
 * `failures` matters. A code `DENIED` with status 401 gives "DENIED 401" and is told as `denied`,
 * not as `authentication`. Without a match the text is `generic`.
 */
function describeHalyxFailure(error: unknown): string {
  const { code = '', status = '' } = error as Partial<HalyxFailure>
  const kind = failures.find(([pattern]) => pattern.test(`${code} ${status}`))?.[1] ?? 'generic'
  return t(`${TEXTS}.errors.${kind}`)
}

/** Connects the open workspace with the server product on this machine. */
export function useHalyxPairing() {
  const registry = useLanguageModelsRegistryStore()
  const workspaces = useWorkspacesStore()
  const toast = useAppToast()
  const { confirmLocalHalyxRemoval } = useProviderActions()

  const state = ref<HalyxPairingState>({ step: 'idle' })
  /** Undefined until known, and where the program cannot pair. */
  const isRunning = ref<boolean>()
  // Set when a request starts and cleared on approval, failure or cancellation; without it
  // `cancel` does nothing.
  let sessionId: string | undefined
  let isGone = false

  async function detect(): Promise<void> {
    if (!isRunningAsApp || !globalThis.desktopApi?.halyx)
      return
    isRunning.value = await globalThis.desktopApi.halyx.detect().then(() => true, () => false)
  }

  function fail(message: string): void {
    sessionId = undefined
    state.value = { step: 'error', message }
    toast.add({ severity: 'error', summary: t(`${TEXTS}.notConnected`), detail: message, life: 5000 })
  }

  async function removeLocally(workspaceId: string): Promise<void> {
    await globalThis.desktopApi!.halyx.clearAccessToken({ workspaceId })
    await registry.loadLanguageModels(true)
    toast.add({ severity: 'warn', summary: t('warning'), detail: t(`${TEXTS}.removedLocally`), life: 8000 })
  }

  async function connect(): Promise<void> {
    // A second call during a running pairing must not start another one; after an error a new
    // attempt is allowed.
    if (state.value.step !== 'idle' && state.value.step !== 'error')
      return
    const workspace = workspaces.activeWorkspace
    if (!workspace)
      return fail(t(`${TEXTS}.noWorkspace`))
    // Captured before the first await, so that the registry can ask later whether the workspace
    // has been switched meanwhile.
    const context = workspaces.captureWorkspaceDbContext(workspace.id)
    if (!context)
      return fail(t(`${TEXTS}.switching`))
    state.value = { step: 'starting' }
    try {
      const { modelDiscovery, status } = await registry.pairWithHalyx({
        workspaceId: workspace.id,
        workspaceName: workspace.name,
        isWorkspaceCurrent: () => workspaces.isWorkspaceDbContextCurrent(context),
        callbacks: {
          onPairingStarted(request) {
            sessionId = request.sessionId
            state.value = { step: 'waiting', code: request.code }
            // The scope may have ended during `starting`, when there was no session id to cancel
            // yet, so the cancellation is made up for here.
            if (isGone)
              cancel()
          },
          onPairingApproved() {
            sessionId = undefined
            // The code is carried over from the waiting step.
            state.value = { step: 'saving', code: state.value.step === 'waiting' ? state.value.code : '' }
          },
        },
      })
      await registry.loadLanguageModels(true)
      // The reload above happens even when the scope has ended, since the pairing succeeded; only
      // the state and the toast are left out.
      if (isGone)
        return
      state.value = { step: 'idle' }
      if (modelDiscovery === 'unavailable') {
        toast.add({
          severity: 'warn',
          summary: t(`${TEXTS}.connectedWithoutModels`),
          detail: t(`${TEXTS}.errors.${status === 403 ? 'forbidden' : 'modelsUnavailable'}`),
          life: 4000,
        })
      }
      else {
        toast.add({ severity: 'success', summary: t(`${TEXTS}.connected`), detail: t(`${TEXTS}.connectedText`), life: 4000 })
      }
    }
    catch (error) {
      // A cancellation is intended, so it returns to idle without a log entry or a toast.
      if ((error as Partial<HalyxFailure>).code === 'HALYX_PAIRING_CANCELLED') {
        sessionId = undefined
        state.value = { step: 'idle' }
        return
      }
      logError('Failed to connect Vorn Halyx', error)
      if (isGone)
        return
      fail(describeHalyxFailure(error))
      if (error instanceof HalyxRevokeError)
        await confirmLocalHalyxRemoval(() => removeLocally(workspace.id))
    }
  }

  function cancel(): void {
    // The step stays as it is here: `connect` resets it once the pairing rejects as cancelled.
    if (sessionId)
      void globalThis.desktopApi?.halyx.cancelPairing(sessionId).catch(error => logError('The pairing request could not be cancelled', error))
  }

  // Once the card with the code is gone, nobody could compare the code any more.
  onScopeDispose(() => {
    isGone = true
    cancel()
  })

  return { state, isRunning, detect, connect, cancel }
}
