import type { InjectionKey } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatSentences } from '#ui/core/i18n/languageFormats.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'

/** For a kind of chat that has something of its own to say about a deletion. */
export const deletionNote: InjectionKey<(ids: readonly string[]) => string | undefined> = Symbol('deletionNote')

/** What is asked before messages are deleted: always, where Shift may be a part of what was pressed. */
export function useDeletionQuestions({ isAlwaysAsked = false } = {}) {
  const { confirmDelete } = useConfirmDialogs()
  return {
    /** A note tells what else comes of it, so it is always asked. */
    askToDelete: (onConfirm: () => unknown, note?: string, question = t('message.deleteConfirm')) => confirmDelete({
      header: t('message.delete'),
      message: formatSentences([question, note]),
      isAlwaysAsked: isAlwaysAsked || note !== undefined,
      onConfirm,
    }),
    askToDeleteWithDescendants: (onConfirm: () => unknown) => confirmDelete({ header: t('message.deleteWithDescendantsHeader'), message: t('message.deleteWithDescendantsConfirm'), isAlwaysAsked, onConfirm }),
  }
}
