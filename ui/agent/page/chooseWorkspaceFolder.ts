import { requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { tellError } from '#ui/core/toast.ts'

/** The folder that the user chooses in the system's own dialog; nothing when it is closed. */
export async function chooseWorkspaceFolder(): Promise<string | undefined> {
  const answer = await Result.from(() => requireDesktopApi().openDialog('showOpenDialog', { title: t('agentMode.folder.dialogTitle'), properties: ['openDirectory'] }))
  if (answer.isOk)
    return answer.value.canceled ? undefined : answer.value.filePaths[0]
  logError('The dialog for an agent\'s folder could not be opened', answer.error)
  tellError(t('agentMode.folder.dialogFailed'))
  return undefined
}
