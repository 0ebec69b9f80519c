/*
 * Starts a thread for the git service and passes it the requests of the git and workspace file
 * channels. Each handler sends the channel's name along with the request, and the service chooses
 * the work by that name. The answer is wrapped as already packed; stopping the area stops the
 * thread.
 */
import type { DesktopArea } from '#main/shell/channelRegistry.ts'
import type { ThreadLog } from '#main/threads/threadService.ts'
import type { GitFunctions } from './gitService.ts'
import { createThread } from '#main/threads/thread.ts'
import { PackedValue } from '#shared/bridgeFrames.ts'
import { WORKSPACE_FILES_IPC_CHANNELS } from '#shared/channels/workspaceFiles.ts'
import { WORKSPACE_GIT_IPC_CHANNELS } from '#shared/channels/workspaceGit.ts'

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
