import type { ConfigStore } from '#main/shell/configStore.ts'
import type { ZivuCLIProxyConfig } from '#shared/engines/cliProxy.ts'
import { isAbsolute, join } from 'node:path'
import { DEFAULT_ZIVU_CLI_PROXY_CONFIG } from '#shared/engines/cliProxy.ts'
import { isPort } from '../process/freePorts.ts'

const KEY = 'zivuCliProxy'

type Stored = Partial<ZivuCLIProxyConfig> & { autoRun?: boolean }

/** Refuses what the proxy could not start with. */
export function changeConfig(config: ZivuCLIProxyConfig, changes: Partial<ZivuCLIProxyConfig>): ZivuCLIProxyConfig {
  const { port, authDir, retries, enableNetworkAccess, captureServiceLogs, enableRemoteManagement } = {
    ...config,
    ...changes,
    retries: changes.retries ?? config.retries,
  }
  if (!isPort(port) || typeof authDir !== 'string' || !isAbsolute(authDir.trim()) || !Number.isInteger(retries) || retries < 0)
    throw new Error('Invalid Zivu CLI Proxy configuration')
  return {
    port,
    authDir: authDir.trim(),
    retries,
    enableNetworkAccess: enableNetworkAccess === true,
    captureServiceLogs: captureServiceLogs === true,
    enableRemoteManagement: enableRemoteManagement === true,
  }
}

/** The proxy's stored settings, with defaults for what is missing. */
export function createCLIProxySettings({ store, folder }: { store: ConfigStore, folder: string }) {
  const stored = (): Stored => store.get(KEY, {})
  const defaults = { ...DEFAULT_ZIVU_CLI_PROXY_CONFIG, authDir: join(folder, 'auth') }

  return {
    /** Where credentials lie unless the user has chosen a folder. */
    ownAuthDir: defaults.authDir,
    startsWithProgram: () => stored().autoRun === true,
    read(): ZivuCLIProxyConfig {
      try {
        return changeConfig(defaults, stored())
      }
      catch {
        return defaults
      }
    },
    update(changes: Stored): void {
      const { authDir, ...others } = { ...stored(), ...changes }
      // The default folder is not stored, since it moves with the program's data.
      store.set(KEY, authDir && authDir !== defaults.authDir ? { ...others, authDir } : others)
    },
    remove: () => store.delete(KEY),
  }
}
