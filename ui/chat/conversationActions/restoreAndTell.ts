import { t } from '#ui/core/i18n/i18n.ts'
import { tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { restoreConversation } from '#ui/data/projects/restoreConversation.ts'

/** Takes a conversation out of the archive, and says how that went. */
export async function restoreAndTell(conversationId: string, doneText: string): Promise<void> {
  const restored = await restoreConversation(conversationId)
  if (restored.isErr)
    tellError(restored.error.message || t('conversation.archive.error'), 4000)
  else
    useAppToast().add({ severity: 'info', summary: t('done'), detail: doneText, life: 2000 })
}
