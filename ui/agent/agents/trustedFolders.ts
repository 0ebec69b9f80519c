import { withoutOwnWorktree } from '#shared/git/ownWorktree.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { rememberFolder, trustedFolders } from './lastChoices.ts'

/**
 * Whether the user lets agents work in a folder. Its files may name commands that agents and git run as soon
 * as they look there, so neither learns of another folder: one may have come with a conversation, a project or an archive.
 */
export const isTrustedFolder = (path: string): boolean => trustedFolders.value.includes(withoutOwnWorktree(path))

/** Asks once for each folder. Closing the question is a no. */
export async function askToTrustFolder(path: string): Promise<boolean> {
  if (!isTrustedFolder(path)) {
    await useConfirmDialogs().confirmAction({
      header: t('agentMode.folder.trustTitle'),
      message: t('agentMode.folder.trustMessage', { path }),
      acceptLabel: t('agentMode.folder.trust'),
      isAlwaysAsked: true,
      onConfirm: () => rememberFolder(path),
    })
  }
  return isTrustedFolder(path)
}
