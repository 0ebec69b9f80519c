import type { ZivuCLIProxyConfig } from '#shared/engines/cliProxy.ts'
import { randomBytes } from 'node:crypto'
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { renamePatiently } from '#main/shell/system/files.ts'

/** Whoever knows the key may use all subscriptions, from any page. */
export function configText({ port, authDir, retries, enableNetworkAccess }: ZivuCLIProxyConfig, apiKey: string): string {
  return [
    `port: ${port}`,
    `auth-dir: ${JSON.stringify(authDir)}`,
    `request-retry: ${retries}`,
    // Without a host the proxy listens on all addresses.
    ...enableNetworkAccess ? [] : ['host: "127.0.0.1"'],
    `api-keys: [${JSON.stringify(apiKey)}]`,
    // The control panel would be fetched from the network.
    'remote-management: {disable-control-panel: true}',
    '',
  ].join('\n')
}

/** Variables with which the proxy keeps settings and credentials elsewhere, whatever its file says. */
const MOVES_DATA = /^(?:PGSTORE|GITSTORE|OBJECTSTORE)_|^(?:HOME_JWT|DEPLOY)$/i

export const proxyEnvironment = (env = process.env): NodeJS.ProcessEnv => Object.fromEntries(Object.entries(env).filter(([name]) => !MOVES_DATA.test(name)))

/** What the proxy is told, in files that only their owner reads. */
export function createProxyFiles(folder: string) {
  const keyPath = join(folder, 'api-key')
  const configPath = join(folder, 'config.yaml')
  const readText = (path: string) => readFile(path, 'utf8').catch(() => '')

  /** Never half of it: a running proxy reads its file again at once. */
  async function write(path: string, text: string): Promise<void> {
    await writeFile(`${path}.new`, text, { mode: 0o600 })
    await renamePatiently(`${path}.new`, path)
  }

  const readKey = async () => (await readText(keyPath)).trim() || undefined

  async function ensureKey(): Promise<string> {
    const known = await readKey()
    if (known)
      return known
    const key = randomBytes(32).toString('base64url')
    await write(keyPath, key)
    return key
  }

  return {
    configPath,
    readKey,
    async prepare(config: ZivuCLIProxyConfig): Promise<void> {
      for (const path of [folder, config.authDir])
        await mkdir(path, { recursive: true, mode: 0o700 })
      // An installation may have made the folder with wider rights.
      await chmod(folder, 0o700)
      const text = configText(config, await ensureKey())
      if (text !== await readText(configPath))
        await write(configPath, text)
    },
  }
}
