/*
 * Sends a typed request over one of the git channels and wraps the outcome in a Result, so that
 * callers check isErr or unwrap it.
 */
import type { WorkspaceGitRequests } from '#shared/channels/workspaceGit.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord } from '#ui/core/json.ts'
import { Result } from '#ui/core/result.ts'

type Request<C extends keyof WorkspaceGitRequests> = Parameters<WorkspaceGitRequests[C]>[0]
type Answer<C extends keyof WorkspaceGitRequests> = NonNullable<ReturnType<WorkspaceGitRequests[C]>['data']>

/** Asks the desktop process for something that concerns the repository of a folder. */
export function requestWorkspaceGit<C extends keyof WorkspaceGitRequests>(channel: C, request: Request<C>): Promise<Result<Answer<C>>> {
  return Result.from(async () => {
    const send = requireDesktopApi().sendAndReceive as (channel: C, request: Request<C>) => Promise<ReturnType<WorkspaceGitRequests[C]>>
    const { status, message, data } = await send(channel, copyRecord(request))
    // A 200 without data fails too, so a successful Result always holds an answer. The process's
    // own message goes before the general one.
    if (status !== 200 || !data)
      throw new Error(message || t('agentMode.git.requestFailed'))
    return data as Answer<C>
  })
}
