import type { RequestAnswer } from '#shared/channels/channels.ts'
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { CodingService, ZivuCLIProxyConfig, ZivuCLIProxyDeviceCode, ZivuCLIProxySignInEnd } from '#shared/engines/cliProxy.ts'
import { promiseTimeout } from '@vueuse/core'
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { ZIVU_CLI_PROXY_IPC_CHANNELS as CHANNELS } from '#shared/channels/cliProxy.ts'
import { CODING_SERVICES } from '#shared/engines/cliProxy.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'

const LOOK_AGAIN_MS = 300

type ProxyState = RequestAnswer<typeof CHANNELS.GET_INFO>
type Work = 'start' | 'stop' | 'save' | 'remove'

/** The proxy for coding services on this machine: what it does, how it is set, and who is signed in. */
export const useCLIProxyStore = defineStore('cliProxy', () => {
  /** Nothing until the desktop process has answered. */
  const state = shallowRef<ProxyState>()
  /** What the proxy was told to do and has not done yet. */
  const work = ref<Work>()
  /** The proxy's program is being downloaded; without `percent` nothing has arrived yet. */
  const installation = ref<{ isUpdate: boolean, percent?: number }>()
  /** Why the proxy does not run, in the desktop process's words. */
  const problem = ref('')
  /** The code and address that the user needs to complete a sign-in. */
  const deviceCode = ref<ZivuCLIProxyDeviceCode>()
  /** A workspace gets providers of the proxy only once its user uses the proxy there. */
  const mayAddProviders = ref(false)

  const isInstalled = computed(() => state.value?.info.isInstalled ?? false)
  const isRunning = computed(() => state.value?.info.isRunning ?? false)

  /** Answers may overtake each other; the one that was asked for last holds. */
  let asked = 0
  let shown = 0
  async function refresh(): Promise<Result<ProxyState>> {
    const question = ++asked
    const answer = await Result.from(() => requireDesktopApi().get(CHANNELS.GET_INFO))
    if (answer.isErr) {
      logError('Failed to load Zivu CLI Proxy info', answer.error)
    }
    else if (question > shown) {
      shown = question
      if (answer.value.info.isRunning && !isRunning.value)
        problem.value = ''
      state.value = answer.value
    }
    return answer
  }

  /** The proxy does one thing at a time; buttons and prompts wait for its end. */
  let current: Promise<unknown> = Promise.resolve()
  async function perform(kind: Work, request: () => Promise<unknown>): Promise<Result<unknown>> {
    if (work.value || installation.value)
      return Result.err(new Error('Zivu CLI Proxy is busy'))
    work.value = kind
    problem.value = ''
    const done = Result.from(request)
    current = done
    const result = await done
    await refresh()
    work.value = undefined
    if (result.isErr) {
      logError(`Zivu CLI Proxy could not ${kind}`, result.error)
      problem.value = result.error.message
    }
    return result
  }

  /** An event tells when the installation ends, also to a page that was reloaded meanwhile. */
  function install(archivePath?: string): void {
    if (work.value || installation.value)
      return
    const desktop = requireDesktopApi()
    installation.value = { isUpdate: isInstalled.value }
    problem.value = ''
    if (isInstalled.value)
      desktop.send(CHANNELS.FORCE_UPDATE, { localArchivePath: archivePath })
    else
      void Result.from(() => archivePath ? desktop.sendAndReceive(CHANNELS.INSTALL_FROM_ARCHIVE, { archivePath }) : desktop.get(CHANNELS.INSTALL_AND_START))
  }

  async function onInstalled({ status, message = '' }: IpcStatusResult): Promise<void> {
    const { isUpdate } = installation.value ?? {}
    await refresh()
    installation.value = undefined
    if (status !== 200) {
      problem.value = message
      tellError(message, 10_000)
    }
    else if (isUpdate) {
      tellDone(t('sharedService.update.done', { service: t('settings.zivuCliProxy.title'), version: state.value?.info.serviceVersion }), 5000)
    }
  }

  function onSignInEnd({ service, hasFailed }: ZivuCLIProxySignInEnd): void {
    if (deviceCode.value?.serviceName === service)
      deviceCode.value = undefined
    if (hasFailed)
      tellError(t('settings.zivuCliProxy.authStatus.ended', { service: CODING_SERVICES[service] }), 8000)
    else
      mayAddProviders.value = true
  }

  /** An installation or a sign-in may have ended while the connection was lost. If it goes on, its next event shows it again. */
  function onReconnected(): void {
    installation.value = undefined
    deviceCode.value = undefined
    void refresh()
  }

  function listen(): void {
    const desktop = requireDesktopApi()
    desktop.on(
      CHANNELS.ON_DOWNLOAD_PROGRESS,
      (_, percent) => void (installation.value = { isUpdate: installation.value?.isUpdate ?? isInstalled.value, percent: Math.round(percent) }),
    )
    desktop.on(CHANNELS.ON_INSTALL_COMPLETE, (_, result) => void onInstalled(result))
    desktop.on(CHANNELS.ON_FORCE_UPDATE_COMPLETE, (_, result) => void onInstalled(result))
    desktop.on(CHANNELS.ON_DEVICE_CODE, (_, code) => void (deviceCode.value = code))
    desktop.on(CHANNELS.ON_SIGN_IN_END, (_, end) => onSignInEnd(end))
    desktop.on('desktopConnectionChanged', (_, { isOpen }) => isOpen && onReconnected())
  }

  /** Ends when the proxy has started, restarted or failed to. Returns whether it had to wait for any of this. */
  async function untilSettled(): Promise<boolean> {
    let hasWaited = work.value !== undefined
    await current
    while ((await refresh()).unwrap(({ info }) => info.isStarting, () => false)) {
      hasWaited = true
      await promiseTimeout(LOOK_AGAIN_MS)
    }
    return hasWaited
  }

  return {
    state,
    work,
    installation,
    problem,
    deviceCode,
    mayAddProviders,
    isInstalled,
    isRunning,
    refresh,
    listen,
    untilSettled,
    install,
    start: () => perform('start', () => requireDesktopApi().get(CHANNELS.START_SERVICE)),
    stop: () => perform('stop', () => requireDesktopApi().get(CHANNELS.STOP_SERVICE)),
    remove: () => perform('remove', () => requireDesktopApi().get(CHANNELS.REMOVE_SERVICE)),
    /** A running proxy restarts with the new settings; if it cannot, it keeps the old ones. */
    updateConfigs: (configs: Partial<ZivuCLIProxyConfig>) => perform('save', () => requireDesktopApi().sendAndReceive(CHANNELS.UPDATE_CONFIG, configs)),
    /** Answers when the sign-in has begun. It goes on in the browser. */
    connectService: (service: CodingService) => Result.from(() => requireDesktopApi().sendAndReceive(CHANNELS.CONNECT_SERVICE, service)),
    disconnectService: (name: string) => Result.from(() => requireDesktopApi().sendAndReceive(CHANNELS.DISCONNECT_SERVICE, name)),
  }
})
