import type { ZivuCLIProxyAuthService, ZivuCLIProxyConfig, ZivuCLIProxyDeviceCode, ZivuCLIProxyServiceInfo, ZivuCLIProxySignInEnd } from '../engines/cliProxy.ts'
import type { IpcStatusResult } from './statusResult.ts'

export const ZIVU_CLI_PROXY_IPC_CHANNELS = {
  GET_INFO: 'zivuCliProxy:getInfo',
  INSTALL_AND_START: 'zivuCliProxy:installAndStart',
  INSTALL_FROM_ARCHIVE: 'zivuCliProxy:installFromArchive',
  START_SERVICE: 'zivuCliProxy:startService',
  STOP_SERVICE: 'zivuCliProxy:stopService',
  REMOVE_SERVICE: 'zivuCliProxy:removeService',
  FORCE_UPDATE: 'zivuCliProxy:forceUpdate',
  UPDATE_CONFIG: 'zivuCliProxy:updateConfig',
  CONNECT_SERVICE: 'zivuCliProxy:connectService',
  DISCONNECT_SERVICE: 'zivuCliProxy:disconnectService',
  GET_AUTH_STATUS: 'zivuCliProxy:getAuthStatus',
  ON_DOWNLOAD_PROGRESS: 'zivuCliProxy:onDownloadProgress',
  ON_INSTALL_COMPLETE: 'zivuCliProxy:onInstallComplete',
  ON_FORCE_UPDATE_COMPLETE: 'zivuCliProxy:onForceUpdateComplete',
  ON_AUTH_CHANGE: 'zivuCliProxy:onAuthChange',
  ON_DEVICE_CODE: 'zivuCliProxy:onDeviceCode',
  ON_SIGN_IN_END: 'zivuCliProxy:onSignInEnd',
} as const

/** What fails here rejects with its reason. */
export interface CLIProxyRequests {
  [ZIVU_CLI_PROXY_IPC_CHANNELS.GET_INFO]: () => {
    info: ZivuCLIProxyServiceInfo
    authenticatedServices: ZivuCLIProxyAuthService[]
    configs: ZivuCLIProxyConfig
    /** The proxy answers only requests with this key, which stays the same until the proxy is removed; null while there is none. */
    apiKey: string | null
  }
  [ZIVU_CLI_PROXY_IPC_CHANNELS.INSTALL_AND_START]: () => ZivuCLIProxyServiceInfo
  [ZIVU_CLI_PROXY_IPC_CHANNELS.INSTALL_FROM_ARCHIVE]: (request: { archivePath: string }) => ZivuCLIProxyServiceInfo
  [ZIVU_CLI_PROXY_IPC_CHANNELS.START_SERVICE]: () => ZivuCLIProxyServiceInfo
  [ZIVU_CLI_PROXY_IPC_CHANNELS.STOP_SERVICE]: () => void
  [ZIVU_CLI_PROXY_IPC_CHANNELS.REMOVE_SERVICE]: () => void
  [ZIVU_CLI_PROXY_IPC_CHANNELS.UPDATE_CONFIG]: (changes: Partial<ZivuCLIProxyConfig>) => ZivuCLIProxyConfig
  /** Answers when the sign-in has begun. After its end come an ON_AUTH_CHANGE and an ON_SIGN_IN_END, however it went. */
  [ZIVU_CLI_PROXY_IPC_CHANNELS.CONNECT_SERVICE]: (name: string) => void
  [ZIVU_CLI_PROXY_IPC_CHANNELS.DISCONNECT_SERVICE]: (name: string) => void
  [ZIVU_CLI_PROXY_IPC_CHANNELS.GET_AUTH_STATUS]: () => ZivuCLIProxyAuthService[]
}

export interface CLIProxyMessages {
  [ZIVU_CLI_PROXY_IPC_CHANNELS.FORCE_UPDATE]: (request?: { localArchivePath?: string }) => void
}

export interface CLIProxyEvents {
  /** From 0 to 100. */
  [ZIVU_CLI_PROXY_IPC_CHANNELS.ON_DOWNLOAD_PROGRESS]: number
  /** Also sent to a page that was reloaded since it asked for the installation. */
  [ZIVU_CLI_PROXY_IPC_CHANNELS.ON_INSTALL_COMPLETE]: IpcStatusResult<ZivuCLIProxyServiceInfo>
  [ZIVU_CLI_PROXY_IPC_CHANNELS.ON_FORCE_UPDATE_COMPLETE]: IpcStatusResult<ZivuCLIProxyServiceInfo>
  [ZIVU_CLI_PROXY_IPC_CHANNELS.ON_AUTH_CHANGE]: ZivuCLIProxyAuthService[]
  [ZIVU_CLI_PROXY_IPC_CHANNELS.ON_DEVICE_CODE]: ZivuCLIProxyDeviceCode
  [ZIVU_CLI_PROXY_IPC_CHANNELS.ON_SIGN_IN_END]: ZivuCLIProxySignInEnd
}
