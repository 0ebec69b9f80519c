/*
 * Runs the login of one tool's server and reports its steps as toasts. authorize and reopen
 * remember their toast as a pending login; when the watched state becomes authorized, that toast
 * is replaced by a confirmation. finish confirms a login by itself, so it drops the pending one
 * first. The requests go through ask, which keeps the busy flag and skips tools that are not
 * reached over HTTP.
 */
import type { ToastMessage } from '#ui/core/notices/toast.ts'
import type { Result } from '#ui/core/result.ts'
import type { AuthorizableTool } from './toolOAuthState.ts'
import { computed, ref, watch } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { usePelloreStore } from '../../servers/pelloreStore.ts'
import { buildHttpServerConfig, isHttpTool } from '../../servers/serverConfig.ts'
import { useToolOAuthState } from './toolOAuthState.ts'

/** The login of one tool's server: begun here, done in the browser, confirmed when the user comes back. */
export function useToolAuthorization(tool: () => AuthorizableTool) {
  const store = usePelloreStore()
  const toast = useAppToast()
  const { authStateForTool } = useToolOAuthState()
  const state = computed(() => authStateForTool(tool()))
  const isBusy = ref(false)
  // The toast of a login that is still awaited. It is not cleared when the toast expires, so a
  // late login is confirmed too.
  let pending: ToastMessage | undefined

  function say(severity: ToastMessage['severity'], detail: string, life: number): ToastMessage {
    const message: ToastMessage = { severity, summary: t('toolbox.auth.title'), detail, life }
    toast.add(message)
    return message
  }

  function stopWaiting(): void {
    if (pending)
      toast.remove(pending)
    pending = undefined
  }

  function confirmIfDone(): void {
    // Without a pending login, a change to authorized passes silently.
    if (state.value !== 'authorized' || !pending)
      return
    stopWaiting()
    say('success', t('toolbox.auth.confirmed'), 3000)
  }
  watch(state, confirmIfDone)

  async function ask<T>(request: (config: ReturnType<typeof buildHttpServerConfig>) => Promise<Result<T>>): Promise<Result<T> | undefined> {
    // Undefined, not an error: callers then show nothing.
    if (!isHttpTool(tool().config))
      return undefined
    isBusy.value = true
    try {
      return await request(buildHttpServerConfig(tool()))
    }
    finally {
      isBusy.value = false
    }
  }

  return {
    state,
    isBusy,
    async authorize() {
      const begun = await ask(store.authorizeMcpTool)
      begun?.unwrap(() => {
        pending = say('info', t('toolbox.auth.started'), 5000)
        // The state may be authorized already, in which case the watcher would not fire.
        confirmIfDone()
      }, (error) => {
        stopWaiting()
        logError('Authorization failed', error)
        say('error', error.message || t('toolbox.auth.startFailed'), 5000)
      })
    },
    async reopen() {
      const reopened = await ask(store.oauthReopen)
      reopened?.unwrap(
        () => void (pending = say('info', t('toolbox.auth.reopened'), 3000)),
        error => void say('warn', error.message || t('toolbox.auth.nothingToReopen'), 4000),
      )
    },
    /** True when the server took the code. */
    async finish(code: string): Promise<boolean> {
      const finished = await ask(config => store.oauthFinish(config, code.trim()))
      return finished?.unwrap(({ state: reached, message, status }) => {
        // Before the message, so that the watcher finds nothing pending and does not confirm a
        // second time.
        if (reached === 'authorized')
          stopWaiting()
        // A 403 that did not authorize is a warning; other unfinished states are just information.
        say(reached === 'authorized' ? 'success' : status === 403 ? 'warn' : 'info', reached === 'authorized' ? t('toolbox.auth.confirmed') : message, 5000)
        return reached === 'authorized'
      }, (error) => {
        say('error', error.message || t('toolbox.auth.finishFailed'), 5000)
        return false
      }) ?? false
    },
    async reset() {
      // Ends the wait even if the request fails afterwards.
      stopWaiting()
      const cleared = await ask(store.oauthReset)
      cleared?.unwrap(
        () => void say('info', t('toolbox.auth.cleared'), 3000),
        error => void say('warn', error.message || t('toolbox.auth.resetFailed'), 4000),
      )
    },
  }
}
