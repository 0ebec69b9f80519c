import { hasAddress } from '../addresses.ts'

export const MLX_DEFAULT_PORT = 11445

/** It computes with the processors of Apple alone. Where it is not offered nothing of it shows, and nothing of it runs. */
export const isMLXOffered = ({ platform, arch }: { platform: string, arch: string }): boolean => platform === 'darwin' && arch === 'arm64' && hasAddress('mlxEngine')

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
  /** Whoever needs the server waits a moment. */
  isStarting?: true
  /** The machine's address, when other devices may use the server. */
  deviceNetworkHost?: string
}
