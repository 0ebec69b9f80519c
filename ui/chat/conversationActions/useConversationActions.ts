/*
 * Gathers the actions on the open conversation: export, rename, bookmark and keeping a vapor one.
 * Each action waits for a result, tells the user of a failure and stops there, or goes on to
 * report success. Renaming and bookmarking also bring the project list and the session up to date
 * after saving. Since the user may open another conversation during the wait, these two hold on to
 * the id they began with.
 */
import { computed, reactive } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatByteSize } from '#ui/core/i18n/languageFormats.ts'
import { tellExported } from '#ui/core/notices/tellExported.ts'
import { tellDone, tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { useBookmarkedEntitiesStore } from '#ui/data/bookmarks/bookmarkedEntitiesStore.ts'
import { updateConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { exportConversationAsJson, exportConversationAsZip } from '#ui/data/exchange/conversationExport.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'

/** What the user does to the conversation on screen as a whole. */
export function useConversationActions() {
  const toast = useAppToast()
  const session = useActiveTextConversationSession()
  const projects = useConversationTextProjectsStore()
  const bookmarks = useBookmarkedEntitiesStore()
  // State of the title dialog. It has its own id and title, so typing changes nothing in the
  // session until the title is saved.
  const titleEdit = reactive({ visible: false, id: '', title: '', isSaving: false })
  const isBookmarked = computed(() => session.activeConversation.extras?.isBookmarked === true)

  function failToExport({ name }: Error, format: 'json' | 'zip'): void {
    // "AbortError": the user has stopped the export.
    if (name !== 'AbortError')
      tellError(t(`conversationActions.exportConversation.${format}.errorMessage`))
  }

  async function exportAsJson(): Promise<void> {
    const exported = await exportConversationAsJson(session.activeConversation.id)
    if (exported.isErr)
      return failToExport(exported.error, 'json')
    const { shouldRecommendZip, embeddedAttachmentBytes, missing } = exported.value
    if (shouldRecommendZip) {
      toast.add({
        severity: 'warn',
        summary: t('warning'),
        detail: t('conversationActions.exportConversation.json.warningMessage', { size: formatByteSize(embeddedAttachmentBytes) }),
        life: 5000,
      })
    }
    // The warning takes the place of the success message, unless something is missing, which must
    // be told in any case. With a recommended zip and no missing items only the warning shows;
    // with two missing items both messages do.
    if (!shouldRecommendZip || missing.length > 0)
      tellExported(t('conversationActions.exportConversation.json.successMessage'), missing)
  }

  async function exportAsZip(): Promise<void> {
    const exported = await exportConversationAsZip(session.activeConversation.id)
    if (exported.isErr)
      return failToExport(exported.error, 'zip')
    tellExported(t('conversationActions.exportConversation.zip.successMessage'), exported.value.missing)
  }

  async function saveTitle(): Promise<void> {
    // The id is that of the conversation for which the dialog was opened, not of the one on screen
    // now.
    const { id } = titleEdit
    const title = titleEdit.title.trim()
    const item = t('conversation.conversationTitle')
    titleEdit.isSaving = true
    const saved = await updateConversationText(id, { title })
    titleEdit.isSaving = false
    // On failure the dialog stays open with the typed title, so the user can try again.
    if (saved.isErr)
      return tellError(t('updateItem.errorMessage.detail', { item }))
    projects.updateConversationTextNodeTitle(id, title)
    // The list entry is renamed whatever is on screen, but the session only if it still shows this
    // conversation. Otherwise another conversation would get the title.
    if (session.activeConversation.id === id)
      session.activeConversation.title = title
    titleEdit.visible = false
    tellDone(t('updateItem.successMessage.detail', { item }), 2000)
  }

  async function toggleBookmark(): Promise<void> {
    const { id, title } = session.activeConversation
    const item = t('conversation.title')
    // Decided before the first wait, because isBookmarked follows whichever conversation is on
    // screen.
    const willBe = !isBookmarked.value
    await updateConversationText(id, { extras: { isBookmarked: willBe } })
    // The bookmark is an entry of its own besides the flag in the extras. A conversation without a
    // title is listed under the general word for one.
    const saved = willBe
      ? await bookmarks.saveBookmarkedEntities('conversation', [{ entity: 'conversation', entityId: id, content: title || item }])
      : await bookmarks.deleteBookmarkedEntityByEntityIds('conversation', [id])
    if (saved.isErr)
      return tellError(t(willBe ? 'bookmarkItem.errorMessage.detail' : 'removeBookmarkedItem.errorMessage.detail', { item }))
    // Replacing the extras with a copy keeps their other entries, and isBookmarked follows from
    // the new flag.
    if (session.activeConversation.id === id)
      session.activeConversation.extras = { ...session.activeConversation.extras, isBookmarked: willBe }
    projects.updateConversationNodeBookmarkedStatus(id, willBe)
    tellDone(t(willBe ? 'bookmarkItem.successMessage.detail' : 'removeBookmarkedItem.successMessage.detail', { item }))
  }

  /** A vapor conversation turns into one that stays. */
  async function keepVapor(): Promise<void> {
    const kept = await session.unVapourizeSession(session.activeConversation.id)
    if (kept.isErr)
      return tellError(t('conversation.convertToChat.errorMessage.detail'))
    tellDone(t('conversation.convertToChat.successMessage.detail'))
  }

  return {
    titleEdit,
    isBookmarked,
    exportAsJson,
    exportAsZip,
    // Fills the dialog's state afresh at each opening, so a title left from a cancelled edit does
    // not come back.
    startTitleEdit: () => Object.assign(titleEdit, { visible: true, id: session.activeConversation.id, title: session.activeConversation.title }),
    saveTitle,
    toggleBookmark,
    keepVapor,
  }
}
