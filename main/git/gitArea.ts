import type { DesktopArea } from '../shell/channelRegistry.ts'
import type { ThreadLog } from '../threads/threadService.ts'
import type { GitFunctions } from './gitService.ts'
import { PackedValue } from '#shared/bridgeFrames.ts'
import { WORKSPACE_FILES_IPC_CHANNELS } from '#shared/channels/workspaceFiles.ts'
import { WORKSPACE_GIT_IPC_CHANNELS } from '#shared/channels/workspaceGit.ts'
import { createThread } from '../threads/thread.ts'

/** The repositories in which coding agents work. */
export function createGitArea({ log }: { log: ThreadLog }): DesktopArea {
  const thread = createThread<GitFunctions>({ module: new URL('./gitService.ts', import.meta.url), settings: undefined, log })
  return {
    register(channels) {
      for (const channel of [...Object.values(WORKSPACE_GIT_IPC_CHANNELS), ...Object.values(WORKSPACE_FILES_IPC_CHANNELS)])
        channels.handle(channel, async request => new PackedValue(await thread.ask('answer', channel, request)))
    },
    stop: thread.stop,
  }
}
