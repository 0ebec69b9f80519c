/*
 * Archives and restores conversations and reports the outcome in a toast. The archiving itself is
 * started by the caller, whose promise `archive` awaits; its success toast offers an undo that
 * passes the same ids to `unarchive`. Both directions end in a failure toast and nothing further
 * if the result is an error.
 */
import { useRouter } from 'vue-router'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { openConversationId } from '#ui/core/conversations/openConversation.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone, useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { restoreConversation } from '#ui/data/projects/restoreConversation.ts'
import { tellFailure } from './treeFeedback.ts'

/** Tells what was archived or brought back. */
export function useArchive() {
  const router = useRouter()

  async function unarchive(ids: string[]): Promise<void> {
    const restored: Result<unknown>[] = []
    // Goes on if one was deleted meanwhile.
    for (const id of ids)
      restored.push(await restoreConversation(id))
    // One failure among several decides the message: with three ids and the second failing, the
    // first and third are restored, yet only the failure is told.
    const all = Result.all(restored)
    if (all.isErr)
      return tellFailure('unarchiveFailed', all.error)
    tellDone(t('conversation.archive.unarchivedToast', {}, ids.length))
  }

  /** `archiving` answers the ids of the conversations that are in the archive now. */
  async function archive(archiving: Promise<Result<string[]>>): Promise<void> {
    const archived = await archiving
    if (archived.isErr)
      return tellFailure('archiveFailed', archived.error)
    useAppToast().add({
      severity: 'success',
      summary: t('done'),
      detail: t('project.archiveAllConversations.successMessage.detail', {}, archived.value.length),
      life: 8000,
      action: archived.value.length > 0 ? { label: t('studio3.conversation.actions.unarchive'), run: () => void unarchive(archived.value) } : undefined,
    })
    // Only an open conversation that was itself archived is left for a new one.
    if (openConversationId.value && archived.value.includes(openConversationId.value))
      await router.push(conversationRoute({}))
  }

  return { archive, unarchive }
}
