/*
 * Keeps the connection to the companion and offers it to the interface together with the tool
 * calls and logins of the neighbouring modules. The state lives in the shared `companion` object,
 * which the tool calls read too, and in `pelloreWhoAmI`, the last answer to who is there. `start`
 * loads the command paths first; the web build then connects with the saved host and token, while
 * the app asks its desktop process. In the web build a connection counts only after `tryConnect`
 * has checked the name of whoever answers, and a change of address ends it.
 */
import type { WhoAmIInfo } from '#shared/channels/shell.ts'
import type { ToolFeatures } from '#shared/channels/tools.ts'
import type { ToolCommandPath } from '#shared/tools/toolCommandPath.ts'
import type { AskAboutVariables } from '#ui/data/environments/foreignVariables.ts'
import { useEventBus } from '@vueuse/core'
import { defineStore } from 'pinia'
import { shallowRef, toRefs } from 'vue'
import { z } from 'zod'
import { once } from '#shared/once.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { isRunningAsApp, requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { logError, logWarn } from '#ui/core/log/log.ts'
import { DEFAULT_TIMEOUT_MS } from '#ui/core/network/timeouts.ts'
import { Result } from '#ui/core/result.ts'
import { downloadTextAsFile, readFileAsText } from '#ui/core/system/downloads.ts'
import { admitItems } from '#ui/data/environments/foreignVariables.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { askCompanion, companion, requestCompanion } from '#ui/data/tools/companion.ts'
import { currentCommandPaths, endMcpSession, listMcpTools, useMcpTool } from './mcpCalls.ts'
import { authorizeMcpTool, oauthCheck, oauthFinish, oauthReopen, oauthReset, oauthStates, oauthStatus } from './toolLogins.ts'

const { HOST, TOKEN, COMMAND_PATHS, AUTO_CONNECT } = SETTINGS_KEYS.PELLORE

/** How programs call themselves that can lend their tools. */
const COMPANION_NAMES = new Set(['VornPellore', 'Vorn Pellore', 'ZideZarezi', 'VornApp', 'Vorn', 'Vorn Studio', 'Vorn App'])

/**
 * An answer without `url` is refused by `tryConnect`, while missing `features` are merely fetched
 * afterwards.
 */
type WhoAmI = WhoAmIInfo & { url?: string, features?: ToolFeatures }
interface ConnectionInfo { host: string, token: string }

/**
 * Checks the paths in imported files and also those read back from the settings.
 */
const commandPath = z.object({ command: z.string(), path: z.string() })
/**
 * Each part may be missing, since an exported file can hold the connection, the paths or both.
 */
const connectionFile = z.object({ host: z.string().nullish(), token: z.string().nullish(), toolCommandPaths: z.array(commandPath).nullish() })

const withoutSlash = (host: string) => host.trim().replace(/\/+$/, '')

/** The way to tool servers: the desktop process, or what the web build has in its place. */
export const usePelloreStore = defineStore('pelloreStore', () => {
  const settings = useSettingsStore()
  // Being shallow, it announces only a new object: changing a field such as `features` in place
  // would update nothing on screen.
  const pelloreWhoAmI = shallowRef<WhoAmI | null>(null)

  /** Finds out which runtimes the machine has. If that fails, the last answer stays. */
  async function fetchFeaturesLazily(): Promise<void> {
    if (!pelloreWhoAmI.value)
      return
    try {
      const commandPaths = currentCommandPaths()
      const features = isRunningAsApp
        ? await requireDesktopApi().sendAndReceive('getToolFeatures', commandPaths)
        : await askCompanion<ToolFeatures>('features', { body: { commandPaths } })
      // Looked at again because `disconnect` may have cleared it during the request, and a late
      // answer must not bring it back.
      if (pelloreWhoAmI.value)
        pelloreWhoAmI.value = { ...pelloreWhoAmI.value, features }
    }
    catch (error) {
      logWarn('Failed to fetch tool features lazily', error)
    }
  }

  // The new paths apply in memory at once. The features are asked for again because they depend on
  // the paths; nobody waits for that answer.
  async function saveCommandPaths(paths: ToolCommandPath[]): Promise<void> {
    companion.commandPaths = paths
    await settings.setSettingAsJson(COMMAND_PATHS, paths)
    void fetchFeaturesLazily()
  }

  async function refreshConnectionInfoFromSettings(): Promise<void> {
    const [host, token] = await Promise.all([settings.findSetting(HOST, null), settings.findSetting(TOKEN, null)])
    // The connection in use need not be a saved one.
    if (companion.isConnected)
      return
    // A missing host stays null instead of being trimmed.
    companion.host = host && withoutSlash(host)
    companion.token = token
  }

  /** The connection in use is kept if something other than a companion answers. */
  function tryConnect(info: Partial<ConnectionInfo> & { commandPaths?: ToolCommandPath[] } = {}): Promise<Result<{ whoAmI: WhoAmI, endpoint: string }>> {
    return Result.from(async () => {
      // Whatever the caller leaves out comes from `companion`, so a call without arguments tests
      // the present host and token.
      const host = withoutSlash(info.host ?? companion.host ?? '')
      const token = info.token ?? companion.token
      if (!host || !token)
        throw new Error('Invalid endpoint info')
      const commandPaths = info.commandPaths ?? companion.commandPaths
      let whoAmI: WhoAmI
      try {
        whoAmI = await requestCompanion<WhoAmI>({ host, token }, 'whoAmI', { body: { commandPaths }, signal: AbortSignal.timeout(DEFAULT_TIMEOUT_MS) })
      }
      catch (error) {
        logError('The companion does not answer', error)
        // This also writes '0' to AUTO_CONNECT, so the next start does not connect by itself.
        disconnect()
        throw new Error('Pellore is not connected')
      }
      // Thrown outside the `catch` above, so an answer from a stranger does not run `disconnect`.
      if (!whoAmI?.url || !COMPANION_NAMES.has(whoAmI.name))
        throw new Error('Pellore is not connected')
      // Host and token are taken over only now that the name is known. Before this, they were used
      // for the one request alone.
      Object.assign(companion, { host, token, isConnected: true })
      pelloreWhoAmI.value = whoAmI
      await settings.setSetting(AUTO_CONNECT, '1')
      companion.commandPaths = commandPaths
      await settings.setSettingAsJson(COMMAND_PATHS, commandPaths)
      // Needs `pelloreWhoAmI` to be set, as it is above, or the fetch would return at once. The
      // caller does not wait for it.
      if (!whoAmI.features)
        void fetchFeaturesLazily()
      return { whoAmI, endpoint: host }
    })
  }

  // Host and token stay in `companion`, so `tryConnect` without arguments can connect again. The
  // setting is saved in the background.
  function disconnect(): Result<null> {
    companion.isConnected = false
    pelloreWhoAmI.value = null
    void settings.setSetting(AUTO_CONNECT, '0')
    return Result.ok(null)
  }

  /** Ends a connection to another address: tools and their keys go nowhere before it is known who answers. */
  function pointTo(info: ConnectionInfo): void {
    const host = withoutSlash(info.host)
    // The comparison needs the old values, so it has to come before the assignment. A new token
    // for the same host also counts as another connection.
    if (companion.isConnected && (companion.host !== host || companion.token !== info.token))
      disconnect()
    Object.assign(companion, { host, token: info.token })
  }

  async function saveConnectionInfo({ host, token }: ConnectionInfo): Promise<Result<string>> {
    if (!host || !token)
      return Result.err(new Error('Invalid endpoint info'))
    pointTo({ host, token })
    // The host is saved as it was given and cleaned when it is read back; the caller gets the
    // clean form.
    const saved = Result.all([await settings.setSetting(HOST, host), await settings.setSetting(TOKEN, token)])
    return saved.map(() => withoutSlash(host))
  }

  // With both gone, `connectByItself` has nothing to connect to and `tryConnect` without arguments
  // fails with "Invalid endpoint info".
  async function forgetConnectionInfo(): Promise<Result<unknown>> {
    Object.assign(companion, { host: null, token: null })
    return Result.all(await Promise.all([settings.setSetting(HOST, null), settings.setSetting(TOKEN, null)]))
  }

  /** Offers a file that `importAndApplyPelloreInfo` reads. */
  function exportPelloreInfo(
    { connectionInfo, toolCommandPaths }: { connectionInfo?: ConnectionInfo, toolCommandPaths?: ToolCommandPath[] },
    fileName: string,
  ): void {
    // A part that is undefined does not appear in the JSON, which the import accepts.
    downloadTextAsFile('json', JSON.stringify({ ...connectionInfo, toolCommandPaths }, null, 2), 'application/json', fileName)
  }

  /** Throws when it is no such file. What it says is neither stored nor connected yet, but for the paths. */
  async function importAndApplyPelloreInfo(file: File, ask: AskAboutVariables): Promise<void> {
    const info = connectionFile.parse(JSON.parse(await readFileAsText(file)))
    // Words the question to the user. If the file names no host, the present one is shown as the
    // target, or else a general title.
    const describeUse = (_: unknown, names: string[]) =>
      t('environment.foreign.useByServer', {
        name: file.name,
        variables: formatList(names),
        target: info.host || companion.host || t('remoteToolsConnector.title'),
      })
    // From here on only the admitted copy counts: in it, a refused `{VORN_KEY}` has become `{
    // VORN_KEY}`.
    const [admitted] = await admitItems([info], describeUse, ask)
    const { host, token, toolCommandPaths } = admitted!
    // Half a connection is ignored, so a new host is never paired with the old token.
    if (host && token)
      pointTo({ host, token })
    if (toolCommandPaths)
      await saveCommandPaths(toolCommandPaths)
  }

  // Can run repeatedly, at the start and at each change of the encryption status. An existing
  // connection makes it do nothing more.
  async function connectByItself(): Promise<void> {
    await refreshConnectionInfoFromSettings()
    if (!companion.isConnected && await settings.findSetting(AUTO_CONNECT, '0') === '1' && companion.host && companion.token)
      await tryConnect()
  }

  async function start(): Promise<void> {
    // A damaged setting gives an empty list instead of stopping the start. The paths must be there
    // before connecting, because `tryConnect` sends them and saves them again.
    const paths = z.array(commandPath).safeParse(await settings.findSettingAsJson(COMMAND_PATHS, []))
    companion.commandPaths = paths.data ?? []
    if (!isRunningAsApp) {
      // In a locked workspace, the token reads as nothing until it is unlocked.
      useEventBus(BUS_MESSAGES.SYNC_ENCRYPTION_STATUS).on(() => void connectByItself())
      return connectByItself()
    }
    const desktop = requireDesktopApi()
    // Registered before the first question, so that changes during the wait are noticed too.
    desktop.on('desktopConnectionChanged', (_, { isOpen }) => (companion.isConnected = isOpen))
    try {
      pelloreWhoAmI.value = await desktop.get('getWhoAmI')
      companion.isConnected = true
      void fetchFeaturesLazily()
    }
    catch (error) {
      logError('The desktop process does not say who it is', error)
    }
  }

  // These refs stay tied to `companion`, so a change made there by another module shows in the
  // store.
  const { isConnected: isPelloreConnected, commandPaths: pelloreCommandPaths } = toRefs(companion)

  return {
    isPelloreConnected,
    pelloreCommandPaths,
    pelloreWhoAmI,
    oauthStates,
    start: once(start),

    tryConnect,
    // The wrapper passes no arguments on, so it is the present connection that is tested. If
    // nobody answers, it is ended.
    checkConnectionHealth: () => tryConnect(),
    disconnect,
    saveConnectionInfo,
    forgetConnectionInfo,
    refreshConnectionInfoFromSettings,
    exportPelloreInfo,
    importAndApplyPelloreInfo,
    saveCommandPaths,
    fetchFeaturesLazily,

    listMcpTools,
    useMcpTool,
    endMcpSession,
    authorizeMcpTool,
    oauthStatus,
    oauthReopen,
    oauthFinish,
    oauthReset,
    oauthCheck,
  }
})
