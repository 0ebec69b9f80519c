/*
 * Joins the functions for files, dialogs, editors, system information and the log into one desktop
 * area. Requests go through a table of handlers that register hands to handleAll, while two
 * channels are merely listened to and return no result. The host and the log are passed in and
 * shared by the handlers.
 */
import type { Host } from '#main/host/host.ts'
import type { DesktopArea, NotifyToWindow, RequestHandlers } from '../channelRegistry.ts'
import type { DesktopLogger } from '../log/desktopLogger.ts'
import { stat } from 'node:fs/promises'
import { freemem } from 'node:os'
import { isAbsolute } from 'node:path'
import { doesAnswer } from '#main/storage/silentDisks.ts'
import { SYSTEM_INFO_IPC_CHANNELS } from '#shared/channels/systemInfo.ts'
import { handleAll } from '../channelRegistry.ts'
import { clearAppLog, readAppLog } from '../log/appLog.ts'
import { getAppLogPath } from '../log/desktopLogger.ts'
import { detectAvailableEditors, openInEditor } from './editors.ts'
import { showInNativeFileManager } from './fileManager.ts'
import { getSystemInfo } from './systemInfo.ts'

/**
 * The order matters: a relative path is refused first, and doesAnswer is asked before stat touches
 * the disk. A failing stat counts as no folder.
 */
async function isFolder(path: string): Promise<boolean> {
  return isAbsolute(path) && await doesAnswer(path) && stat(path).then(found => found.isDirectory(), () => false)
}

/** The machine, its files and dialogs, and the program's log. */
export function createSystemArea({ host, log, notifyToWindow }: { host: Host, log: DesktopLogger, notifyToWindow: NotifyToWindow }): DesktopArea {
  // The sender gets no reply on this channel, so a failure goes back as the separate message
  // "pathNotShown".
  async function showPath(path: string): Promise<void> {
    const { success } = await showInNativeFileManager(path, { host, log })
    if (!success)
      notifyToWindow('pathNotShown', { path })
  }

  const handlers: RequestHandlers = {
    'openDialog': async (method, { folder, ...options } = {}) => {
      if (method !== 'showOpenDialog')
        throw new Error('Invalid dialog method')
      // macOS shows no dialog that is to begin in a missing folder.
      return host.showOpenDialog(folder && await isFolder(folder) ? { ...options, folder } : options)
    },
    [SYSTEM_INFO_IPC_CHANNELS.GET_SYSTEM_INFO]: getSystemInfo,
    [SYSTEM_INFO_IPC_CHANNELS.GET_AVAILABLE_MEMORY]: () => ({ status: 200, data: { availableMemory: freemem() } }),
    'window:forgetPages': host.forgetPages,
    'readLogFile': () => readAppLog({ path: getAppLogPath(), log }),
    'clearLogFile': () => clearAppLog({ path: getAppLogPath(), log }),
    'editors:detect': () => detectAvailableEditors(log),
    'editors:open': request => openInEditor(request, log),
  }
  return {
    register(channels) {
      handleAll(channels, handlers)
      channels.listen('showInNativeFileManager', path => void showPath(path))
      channels.listen('setHostPageTexts', host.setPageTexts)
    },
    // clearAppLog hands back its failure as a value; throwing it lets the caller of clearData
    // notice that the log was not cleared.
    async clearData() {
      const { error } = await clearAppLog({ path: getAppLogPath(), log })
      if (error)
        throw new Error(error)
    },
  }
}
