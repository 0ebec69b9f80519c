import { hasAddress } from '../addresses.ts'

export const MLX_DEFAULT_PORT = 11445

/** MLX needs a processor by Apple. Where it is not offered, nothing of it shows or runs. */
export function isMLXOffered({ platform, arch }: { platform: string, arch: string }): boolean {
  return platform === 'darwin' && arch === 'arm64' && hasAddress('mlxEngine')
}

/** Stored under "mlxService"; everything may be missing. */
export interface MLXServiceConfig {
  port?: number
  /** Other devices may use the server. */
  enableNetworkAccess?: boolean
  captureServiceLogs?: boolean
  /** A folder that is called "hub" is the cache itself. */
  modelsPath?: string
  host?: string
  /** Separated by commas. */
  allowedNetworkOrigins?: string
  allowZideZareziAccess?: boolean
  autoRun?: boolean
}

export interface MLXServiceInfo extends MLXServiceConfig {
  modelsPath: string
  port: number
  isInstalled: boolean
  serviceVersion?: string
  serviceStatus: 'running' | 'stopped'
  /** Prompts wait for the server meanwhile. */
  isStarting?: true
  /** The machine's address, when other devices may use the server. */
  deviceNetworkHost?: string
}
