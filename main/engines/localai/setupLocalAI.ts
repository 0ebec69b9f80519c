/*
 * Installs and starts the local engine in the background and reports to the window by events. The
 * two setup methods go through the same inner function, which turns a rejected installation into a
 * plain result, so that the completion event is still sent. Starting the engine for a model
 * download takes another way: the caller waits for it, gets the address back, and sees a failure
 * as a thrown error.
 */
import type { NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { LocalAIInstallRequest } from '#shared/channels/localAI.ts'
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { LocalAIService, LocalAIStart, LocalAIStarted } from './localAIService.ts'
import { LOCAL_AI_IPC_CHANNELS } from '#shared/channels/localAI.ts'
import { createJoinedTasks } from '../process/joinedTasks.ts'

interface SetupOptions {
  service: Pick<LocalAIService, 'installAndStart' | 'ensureRunning'>
  notifyToWindow: NotifyToWindow
}

/** Installations that the page begins without waiting for an answer. Each ends with one event, whatever happens. */
export function createLocalAISetup({ service, notifyToWindow }: SetupOptions) {
  const joined = createJoinedTasks()

  // The progress callback comes after the spread, so it replaces one that the request may hold. A
  // rejection becomes a result with status 500 and no data; the callers rely on this and have no
  // error handling of their own.
  const installAndStart = (request: LocalAIStart): Promise<IpcStatusResult<LocalAIStarted>> => service.installAndStart({
    ...request,
    onProgress: percent => notifyToWindow(LOCAL_AI_IPC_CHANNELS.ON_INSTALLATION_PROGRESS, percent),
  }).catch((error: Error) => ({ status: 500, message: error.message || 'Failed to install Ollama' }))

  return {
    setUp: (request: LocalAIInstallRequest = {}) => joined(async () => {
      const { status, message } = await installAndStart(request)
      notifyToWindow(LOCAL_AI_IPC_CHANNELS.ON_SETUP_COMPLETE, { status, message })
    }, 'setup', request),

    forceUpdate: (request: LocalAIInstallRequest = {}) => joined(async () => {
      // Set after the spread, so the request cannot turn the forced installation off.
      const { message, data } = await installAndStart({ ...request, forceInstall: true })
      // Success is judged by the data, not by the status: only a started engine has a host to pass
      // on.
      notifyToWindow(LOCAL_AI_IPC_CHANNELS.ON_FORCE_UPDATE_COMPLETE, data
        ? { status: 200, message: 'Ollama force update complete', data: { host: data.host } }
        : { status: 500, message: message ?? 'Failed to start Ollama during force update' })
    }, 'update', request),

    /** Starts the engine for a model that is being downloaded, and returns its address. */
    async ensureRunning(onProgress: (percent: number) => void): Promise<string> {
      const { status, message, data } = await service.ensureRunning({
        onProgress(percent) {
          notifyToWindow(LOCAL_AI_IPC_CHANNELS.ON_INSTALLATION_PROGRESS, percent)
          onProgress(percent)
        },
      })
      // Sent before the check below, so the window also hears of a start that failed.
      notifyToWindow(LOCAL_AI_IPC_CHANNELS.ON_INSTALL_COMPLETE, { status, message, data })
      if (!data)
        throw new Error(message)
      return `http://127.0.0.1:${data.port}`
    },
  }
}
