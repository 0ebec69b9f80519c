import type { RequestArgs } from '#shared/channels/channels.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { Result } from '#ui/core/result.ts'
import { tellError } from '#ui/core/toast.ts'

/** The path that the user chooses in the system's own dialog; nothing when it is closed. */
export async function chooseFile(options: RequestArgs<'openDialog'>[1]): Promise<string | undefined> {
  const answer = await Result.from(() => requireDesktopApi().openDialog('showOpenDialog', options))
  if (answer.isErr)
    return void tellError(answer.error.message, 8000)
  return answer.value.canceled ? undefined : answer.value.filePaths[0]
}
