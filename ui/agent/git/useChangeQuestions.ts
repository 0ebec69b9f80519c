/*
 * Puts a confirmation dialog between the user and the actions that discard changes in a folder.
 * Each method captures what is on the screen when the question opens, and passes that on to
 * `changes` once the user confirms.
 */
import type { WorkspaceGitFileEntry } from '#shared/git/workspaceGit.ts'
import type { ChangedPart, DiffSection, FolderChanges, PartAction } from './useFolderChanges.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'

/** Asks before changes are thrown away: nothing brings them back. */
export function useChangeQuestions(changes: FolderChanges) {
  const { confirmAction } = useConfirmDialogs()
  const ask = (header: string, message: string, onConfirm: () => unknown, isAlwaysAsked = false) =>
    void confirmAction({
      header: t(`agentMode.git.${header}`),
      message,
      acceptLabel: t(header === 'revertAllTitle' ? 'agentMode.git.revertAllAccept' : 'agentMode.git.revert'),
      acceptSeverity: 'danger',
      isAlwaysAsked,
      onConfirm,
    })

  return {
    // An agent may change files while a question stands.
    revertFile(file: WorkspaceGitFileEntry): void {
      // Read now and not in the callback, which would pick up versions that the user never saw.
      const seen = changes.seen.value
      ask(
        'revertFileTitle',
        t(['untracked', 'added'].includes(file.kind) ? 'agentMode.git.deleteMessage' : 'agentMode.git.revertMessage', { path: file.path }),
        () => changes.revertFile(file, seen),
      )
    },
    revertAll(): void {
      const seen = changes.seen.value
      // The last argument sets isAlwaysAsked, which the other questions leave false.
      ask('revertAllTitle', t('agentMode.git.revertAllMessage'), () => changes.revertAll(seen), true)
    },
    changePart(section: DiffSection, action: PartAction, part: ChangedPart): void {
      // Needs an open diff. The callback keeps this one, even if another is loaded before the user
      // confirms.
      const shown = changes.diff.value!
      const change = () => changes.changePart(shown, section, action, part)
      if (action === 'revert')
        ask('revertPartTitle', t('agentMode.git.revertPartMessage', { path: shown.path }), change)
      else
        void change()
    },
  }
}
