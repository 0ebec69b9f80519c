import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { LlamaCppSettings } from './llamaCppSettings.ts'
import { addressOf } from '#shared/addresses.ts'

interface CommandOptions {
  presetPath: string
  /** An empty folder. Otherwise the server would also offer, and delete, what other programs have downloaded. */
  cacheFolder: string
  log: Pick<DesktopLogger, 'warn'>
}

type Config = ReturnType<LlamaCppSettings['read']>

/** How the server is started. No model is named, so that it serves all of its preset. */
export function llamaCppCommand(config: Config, { presetPath, cacheFolder, log }: CommandOptions): { args: string[], env: NodeJS.ProcessEnv } {
  const { port, enableNetworkAccess, threads, keepAliveTimeoutMinutes, captureServiceLogs, advancedServiceConfigs = {} } = config
  const variables = Object.entries(advancedServiceConfigs).filter(([name, value]) => name.trim() && value !== undefined && value !== null)
  return {
    args: [
      ...['--host', enableNetworkAccess ? '0.0.0.0' : '127.0.0.1'],
      ...['--port', String(port)],
      ...['--models-preset', presetPath],
      ...['-t', String(threads)],
      '--no-webui',
      // The server refuses 0, by which users ask for the memory back at once.
      ...['--sleep-idle-seconds', String(Math.max(1, Math.ceil(keepAliveTimeoutMinutes * 60)))],
      ...['--cors-origins', chooseOrigin(config, log)],
      // Logs errors at least, since they say why the server has ended.
      ...captureServiceLogs ? [] : ['--log-verbosity', '1'],
    ],
    env: { ...process.env, LLAMA_CACHE: cacheFolder, ...Object.fromEntries(variables.map(([name, value]) => [name.trim(), String(value)])) },
  }
}

/** The server admits pages of one origin, or of all. */
function chooseOrigin({ allowedNetworkOrigins = '', allowZideZareziAccess }: Config, log: CommandOptions['log']): string {
  const listed = allowedNetworkOrigins.split(',').map(origin => origin.trim()).filter(Boolean)
  if (listed.includes('*'))
    return '*'
  const [chosen = 'localhost', ...others] = new Set([...allowZideZareziAccess ? [addressOf('webApp')] : [], ...listed])
  if (others.length > 0)
    log.warn(`LLaMA.cpp admits pages of one origin, ${chosen}, and not those of ${others.join(', ')}`)
  return chosen
}
