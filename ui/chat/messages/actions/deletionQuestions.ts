import type { InjectionKey } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatSentences } from '#ui/core/i18n/languageFormats.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'

/** Provided by a kind of chat that adds a note to the question before a deletion. */
export const deletionNote: InjectionKey<(ids: readonly string[]) => string | undefined> = Symbol('deletionNote')

/** The questions before messages are deleted. Shift skips them, so `isAlwaysAsked` is for keys that may need Shift. */
export function useDeletionQuestions({ isAlwaysAsked = false } = {}) {
  const { confirmDelete } = useConfirmDialogs()
  return {
    /** With a note, which names further consequences, the question is always asked. */
    askToDelete: (onConfirm: () => unknown, note?: string, question = t('message.deleteConfirm')) => confirmDelete({
      header: t('message.delete'),
      message: formatSentences([question, note]),
      isAlwaysAsked: isAlwaysAsked || note !== undefined,
      onConfirm,
    }),
    askToDeleteWithDescendants: (onConfirm: () => unknown) =>
      confirmDelete({ header: t('message.deleteWithDescendantsHeader'), message: t('message.deleteWithDescendantsConfirm'), isAlwaysAsked, onConfirm }),
  }
}
