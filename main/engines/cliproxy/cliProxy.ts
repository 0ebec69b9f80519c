import type { ChannelRegistry, NotifyToWindow, RequestHandlers } from '#main/shell/channelRegistry.ts'
import type { ConfigStore } from '#main/shell/configStore.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProcessGuard } from '#main/shell/system/processGuard.ts'
import type { ZivuCLIProxyServiceInfo } from '#shared/engines/cliProxy.ts'
import type { CLIProxyInstallRequest } from './cliProxyService.ts'
import type { Machine } from './installCLIProxy.ts'
import { handleAll } from '#main/shell/channelRegistry.ts'
import { ZIVU_CLI_PROXY_IPC_CHANNELS } from '#shared/channels/cliProxy.ts'
import { createJoinedTasks } from '../process/joinedTasks.ts'
import { createCLIProxyService } from './cliProxyService.ts'

interface CLIProxyOptions {
  userDataPath: string
  store: ConfigStore
  guard: ProcessGuard
  notifyToWindow: NotifyToWindow
  log: DesktopLogger
  machine?: Machine
}

/** The proxy for coding services with all its channels. */
export function createCLIProxy({ notifyToWindow, log, ...options }: CLIProxyOptions) {
  const joined = createJoinedTasks()
  const service = createCLIProxyService({
    ...options,
    log,
    onDownloadProgress: percent => notifyToWindow(ZIVU_CLI_PROXY_IPC_CHANNELS.ON_DOWNLOAD_PROGRESS, percent),
    onAuthChange: services => notifyToWindow(ZIVU_CLI_PROXY_IPC_CHANNELS.ON_AUTH_CHANGE, services),
    onDeviceCode: code => notifyToWindow(ZIVU_CLI_PROXY_IPC_CHANNELS.ON_DEVICE_CODE, code),
    onSignInEnd: end => notifyToWindow(ZIVU_CLI_PROXY_IPC_CHANNELS.ON_SIGN_IN_END, end),
  })

  async function install(
    request?: CLIProxyInstallRequest,
    completion: 'ON_INSTALL_COMPLETE' | 'ON_FORCE_UPDATE_COMPLETE' = 'ON_INSTALL_COMPLETE',
  ): Promise<ZivuCLIProxyServiceInfo> {
    try {
      const data = await service.installAndStart(request)
      notifyToWindow(ZIVU_CLI_PROXY_IPC_CHANNELS[completion], { status: 200, data })
      return data
    }
    catch (error) {
      log.error('Failed to install Zivu CLI Proxy:', error)
      notifyToWindow(ZIVU_CLI_PROXY_IPC_CHANNELS[completion], { status: 500, message: (error as Error).message || 'Installation failed' })
      throw error
    }
  }

  /** Never fails: an event tells how the update has ended. */
  const forceUpdate = (archivePath?: string): Promise<void> => install({ archivePath, forceInstall: true }, 'ON_FORCE_UPDATE_COMPLETE').then(() => {}, () => {})

  const handlers: RequestHandlers = {
    [ZIVU_CLI_PROXY_IPC_CHANNELS.GET_INFO]: async () => {
      const [info, authenticatedServices, apiKey] = await Promise.all([service.getInfo(), service.listSignedIn(), service.readKey()])
      return { info, authenticatedServices, configs: service.readConfig(), apiKey: apiKey ?? null }
    },
    [ZIVU_CLI_PROXY_IPC_CHANNELS.INSTALL_AND_START]: () => install(),
    [ZIVU_CLI_PROXY_IPC_CHANNELS.INSTALL_FROM_ARCHIVE]: ({ archivePath }) => install({ archivePath, forceInstall: true }),
    [ZIVU_CLI_PROXY_IPC_CHANNELS.START_SERVICE]: service.start,
    [ZIVU_CLI_PROXY_IPC_CHANNELS.STOP_SERVICE]: service.stopByUser,
    [ZIVU_CLI_PROXY_IPC_CHANNELS.REMOVE_SERVICE]: service.remove,
    [ZIVU_CLI_PROXY_IPC_CHANNELS.UPDATE_CONFIG]: service.updateConfig,
    [ZIVU_CLI_PROXY_IPC_CHANNELS.CONNECT_SERVICE]: service.signIn,
    [ZIVU_CLI_PROXY_IPC_CHANNELS.DISCONNECT_SERVICE]: service.signOut,
    [ZIVU_CLI_PROXY_IPC_CHANNELS.GET_AUTH_STATUS]: service.listSignedIn,
  }

  return {
    service,
    register(channels: ChannelRegistry) {
      handleAll(channels, handlers)
      channels.listen(
        ZIVU_CLI_PROXY_IPC_CHANNELS.FORCE_UPDATE,
        ({ localArchivePath } = {}) => void joined(() => forceUpdate(localArchivePath), localArchivePath),
      )
    },
  }
}
