/*
 * Carries out what the user orders for one output of a media session, and builds the menu for the
 * rarer orders. A name is kept twice, on the stored attachment and on the history item, so a
 * rename writes the attachment first and touches the item only once that has worked. Stars and
 * files are looked up through the attachment's row at the time of the order. The choice of outputs
 * to compare, the compare mode and the shown answer are plain changes to the shared session.
 */
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { MediaSession } from '../session/mediaSession.ts'
import type { MediaStudioHistoryItem } from '../session/mediaState.ts'
import { extensionOf } from '#ui/context/reading/fileKind.ts'
import { useSplitAttachmentsStore } from '#ui/context/store/splitAttachmentsStore.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { downloadBlobAsFile } from '#ui/core/system/downloads.ts'
import { fetchAttachmentsByIds, updateAttachmentName, updateAttachmentStarState } from '#ui/data/attachments/attachments.ts'
import { getWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'
import { fullAttachmentPath } from '#ui/data/workspaces/workspacePaths.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { keepInContext } from '../context/contextOutputs.ts'
import { modelNameOf } from '../generate/mediaModels.ts'
import { forgetOutputs, persistMediaStudioState } from '../session/mediaSession.ts'
import { refreshSessionTitle } from '../session/nameSession.ts'
import { nextVersion } from './outputKeeper.ts'

type Output = MediaStudioHistoryItem

/**
 * Same form as the name the output keeper stores: "Red fox" with version 3 gives "Red fox v3".
 */
export const outputName = ({ displayName, version }: Pick<Output, 'displayName' | 'version'>): string => `${displayName} v${version}`

/** What one can do with an output. */
export function useOutputActions(session: MediaSession) {
  const { state } = session
  const { confirmDelete } = useConfirmDialogs()

  async function toggleStar({ attachmentId }: Output): Promise<void> {
    // A row that is missing or cannot be read counts as not starred, so the order then tries to
    // set the star.
    const isStarred = (await fetchAttachmentsByIds([attachmentId])).unwrap(([row]) => row?.extras?.isStarred === true, () => false)
    const marked = await updateAttachmentStarState({ attachmentId, isStarred: !isStarred })
    if (marked.isErr)
      tellError(marked.error.message || t('mediaStudio.errors.notStarred'), 3000)
  }

  /** Outputs of the same name differ by their versions. */
  async function rename(output: Output, wanted: string): Promise<boolean> {
    // Inner runs of spaces shrink to one: "  Red   fox " becomes "Red fox".
    const displayName = wanted.trim().replace(/\s+/g, ' ')
    const former = output.displayName
    if (!displayName)
      useAppToast().add({ severity: 'warn', summary: t('warning'), detail: t('mediaStudio.errors.emptyName'), life: 2500 })
    // An empty name gives false. An unchanged one gives true and stops here, or else it would use
    // up a new version.
    if (!displayName || displayName === former)
      return Boolean(displayName)
    // With v1 and v2 of that name in the history this gives at least 3. The number stays taken
    // even if the renaming below fails.
    const version = nextVersion(session, displayName)
    const named = await updateAttachmentName({ attachmentId: output.attachmentId, name: outputName({ displayName, version }) })
    if (named.isErr) {
      tellError(named.error.message)
      return false
    }
    Object.assign(output, { displayName, version })
    // Needs the name read at the start, since the output already bears the new one.
    if (output.id === state.history[0]?.id)
      await refreshSessionTitle(session, former)
    return true
  }

  async function download({ attachmentId, displayName, version }: Output): Promise<void> {
    const [row] = (await fetchAttachmentsByIds([attachmentId])).unwrap(rows => rows, () => [])
    const slug = useWorkspacesStore().activeWorkspace?.slug
    const file = row && slug ? await getWorkspaceFile(fullAttachmentPath(slug, row.fileId)) : undefined
    if (!row || !file)
      return tellError(t('mediaStudio.errors.missingFile'), 3000)
    // The stored type decides. Without one, the end of the file id does: "x.PNG" gives "png", and
    // an id that ends in a dot gives "bin".
    const extension = row.metadata?.type ? extensionOf(row.metadata.type) : row.fileId.split('.').at(-1)!.trim().toLowerCase() || 'bin'
    // Characters that file systems may refuse become dashes: "Day/Night" at version 2 is saved as
    // "Day-Night v2".
    downloadBlobAsFile(file, `${outputName({ displayName, version }).replace(/[/\\:*?"<>|]/g, '-')}.${extension}`)
  }

  /** The file stays in the library. */
  async function forget(output: Output): Promise<void> {
    // Asked before the output is forgotten, as another may head the history afterwards.
    const isFirst = output.id === state.history[0]?.id
    forgetOutputs(session, [output.attachmentId])
    await useSplitAttachmentsStore(session.splitId).attachmentsStore.detachAttachments([output.attachmentId])
    await persistMediaStudioState(session)
    if (isFirst)
      await refreshSessionTitle(session, output.displayName)
  }

  const remove = (output: Output) =>
    confirmDelete({
      header: t('mediaStudio.delete.header'),
      message: t('mediaStudio.delete.message', { name: outputName(output) }),
      onConfirm: () => forget(output),
    })

  function toggleCompared({ attachmentId }: Output): void {
    const { comparisonImageIds } = state
    state.comparisonImageIds = comparisonImageIds.includes(attachmentId)
      ? comparisonImageIds.filter(id => id !== attachmentId)
      : [...comparisonImageIds, attachmentId]
  }

  return {
    toggleStar,
    rename,
    download,
    remove,
    toggleCompared,
    /** Actions that are used too rarely for a button. */
    menuOf: (output: Output, startRenaming: () => void): MenuItem[] => [
      {
        label: t('mediaStudio.actions.useAsContext'),
        icon: 'tabler:paperclip',
        visible: output.outputType === 'image',
        command: () => void keepInContext(session, output.attachmentId),
      },
      {
        label: t('mediaStudio.actions.compare'),
        icon: 'tabler:columns-2',
        // Only ever adds: an output that is already being compared must not be toggled out.
        command: () => {
          session.isComparing = true
          if (!state.comparisonImageIds.includes(output.attachmentId))
            toggleCompared(output)
        },
      },
      {
        label: t('mediaStudio.actions.showAnswer'),
        icon: 'tabler:message',
        visible: Boolean(output.responseText),
        command: () => (session.answer = { text: output.responseText!, modelName: modelNameOf(output) ?? output.modelId, attachmentId: output.attachmentId }),
      },
      { label: t('mediaStudio.actions.rename'), icon: 'tabler:pencil', kbds: ['F2'], command: startRenaming },
      { separator: true },
      { label: t('deleteIt'), icon: 'tabler:trash', color: 'error', command: () => void remove(output) },
    ],
  }
}
