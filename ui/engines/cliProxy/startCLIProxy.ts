import { useEventBus } from '@vueuse/core'
import { watch } from 'vue'
import { ZIVU_CLI_PROXY_IPC_CHANNELS } from '#shared/channels/cliProxy.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { bringProxyModels } from './bringProxyModels.ts'
import { useCLIProxyStore } from './cliProxyStore.ts'

/** Called once per page: listens to the desktop process, and keeps the open workspace and the proxy in step. */
export async function startCLIProxy(): Promise<void> {
  const proxy = useCLIProxyStore()
  proxy.listen()
  const bringIfRunning = () => proxy.isRunning && void bringProxyModels()
  /** Changes with all that may bring other models, such as an update of the proxy. */
  function servedNow(): string | false {
    const { info, apiKey } = proxy.state ?? {}
    return proxy.isRunning && `${info?.endpoint} ${apiKey} ${info?.serviceVersion}`
  }
  // Immediate, since the settings may have loaded the proxy's state already.
  watch([servedNow, () => proxy.mayAddProviders], bringIfRunning, { immediate: true })
  useEventBus(BUS_MESSAGES.SYNC_ENCRYPTION_STATUS).on(bringIfRunning)
  requireDesktopApi().on(ZIVU_CLI_PROXY_IPC_CHANNELS.ON_AUTH_CHANGE, async () => {
    await proxy.refresh()
    bringIfRunning()
  })
  await proxy.untilSettled()
}
