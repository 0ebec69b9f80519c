/*
 * Gives the actions on saved split presets: export to an archive, import from one, clone, delete
 * and copy to other workspaces. Each hands the work to the presets store or to a data function
 * that answers a Result, and turns that Result into a message. Export and import first wait for
 * the workspaces and end early when none is active. Deleting runs inside the callback of a
 * confirmation dialog, so nothing is removed before the user agrees.
 */
import type { SplitPresetRow, WorkspaceRow } from '#ui/data/schema/schema.ts'
import { reasonOr } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError, logWarn } from '#ui/core/log/log.ts'
import { tellExported } from '#ui/core/notices/tellExported.ts'
import { tellDone, tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { downloadBlobAsFile } from '#ui/core/system/downloads.ts'
import { NewerArchiveError } from '#ui/data/attachments/itemArchives.ts'
import { copyPresetToWorkspaces } from '#ui/data/splitPresets/copyPreset.ts'
import { exportSplitPresets, SPLIT_PRESETS_ARCHIVE } from '#ui/data/splitPresets/presetArchives.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { useVariableQuestion } from '#ui/kit/overlays/useVariableQuestion.ts'
import { findKnownProviders } from '#ui/models/registry/knownProviders.ts'
import { useSplitPresetsStore } from './splitPresetsStore.ts'

/** What the user can do with saved presets. Each action tells its outcome. */
export function usePresetActions() {
  const store = useSplitPresetsStore()
  const workspaces = useWorkspacesStore()
  const { confirmDelete } = useConfirmDialogs()
  const askAboutVariables = useVariableQuestion()
  // The count 1 asks for the singular, which the copy messages below take in as their item.
  const item = t('splitPreset.title', {}, 1)

  const done = (detail: string) => tellDone(detail, 5000)

  async function activeWorkspace(): Promise<WorkspaceRow | undefined> {
    // Read before loading has ended, activeWorkspace could still be unset although the user has
    // one.
    await workspaces.ensureLoaded()
    return workspaces.activeWorkspace ?? undefined
  }

  return {
    async exportPresets(presets: readonly SplitPresetRow[]): Promise<void> {
      const workspace = await activeWorkspace()
      // An empty selection ends here without a message, just as a missing workspace does.
      if (!workspace || presets.length === 0)
        return
      const exported = await exportSplitPresets(presets, workspace)
      if (exported.isErr) {
        logError('Failed to export split presets', exported.error)
        return tellError(t('splitPreset.export.errorMessage.detail', {}, presets.length))
      }
      downloadBlobAsFile(exported.value.archive, SPLIT_PRESETS_ARCHIVE)
      tellExported(t('splitPreset.export.successMessage.detail', { fileName: SPLIT_PRESETS_ARCHIVE }, presets.length), exported.value.missing)
    },

    /** Answers the imported presets; nothing when the file could not be used. */
    async importPresets([file]: readonly File[]): Promise<SplitPresetRow[] | undefined> {
      // Only the first file is taken from the list. An empty list leaves file undefined, which the
      // next check catches.
      const workspace = await activeWorkspace()
      if (!file || !workspace) {
        logWarn('No file or active workspace')
        return undefined
      }
      // Fetched before the import because both steps use it: the import gets it as an argument,
      // and noteForeign later passes the success text through it.
      const providers = await findKnownProviders()
      const imported = await store.importZippedPresetsFile(file, workspace, askAboutVariables, providers)
      if (imported.isErr) {
        tellError(
          reasonOr(
            imported.error,
            t(imported.error instanceof NewerArchiveError ? 'splitPreset.import.newerVersion' : 'splitPreset.import.errorMessage.detail'),
          ),
        )
        return undefined
      }
      done(providers.noteForeign(t('splitPreset.import.successMessage.detail', {}, imported.value.length)))
      return imported.value
    },

    async clonePreset(preset: SplitPresetRow): Promise<SplitPresetRow | undefined> {
      const clone = await store.cloneSplitPreset(preset)
      if (clone.isErr) {
        tellError(t('splitPreset.clone.errorMessage'))
        return undefined
      }
      done(t('splitPreset.clone.successMessage'))
      return clone.value
    },

    // The dialog gets the count for its plural forms, the first name for its message and the full
    // list of names. With no presets the first name is undefined instead of causing an error.
    deletePresets: (presets: readonly SplitPresetRow[]): Promise<void> => confirmDelete({
      header: t('splitPreset.delete.deleteConfirmation.header', {}, presets.length),
      message: t('splitPreset.delete.deleteConfirmation.description', { presetName: presets[0]?.name }, presets.length),
      names: presets.map(({ name }) => name),
      async onConfirm() {
        const deleted = await store.deleteSplitPresets(presets.map(({ id }) => id))
        // Returning here keeps the success message from following the error.
        if (deleted.isErr)
          return tellError(t('splitPreset.delete.errorMessage.detail', {}, presets.length))
        done(t('splitPreset.delete.successMessage.detail', {}, presets.length))
      },
    }),

    /** A workspace that has a preset of that name keeps its own. Answers whether all have one now. */
    async copyToWorkspaces(preset: SplitPresetRow, targets: readonly WorkspaceRow[]): Promise<boolean> {
      const saved = await copyPresetToWorkspaces(preset, targets)
      if (saved.isErr) {
        tellError(t('copyOrMoveItemToWorkspace.errorMessage.copyDetail', { item }, targets.length))
      }
      else if (saved.value < targets.length) {
        // Fewer copies than targets is no error. Of 3 targets, 2 saved gives the partial text,
        // while 0 saved says that the preset was there already.
        useAppToast().add({
          severity: 'info',
          summary: t(saved.value > 0 ? 'copyOrMoveItemToWorkspace.partialCopyWarningMessage.summary' : 'copyOrMoveItemToWorkspace.alreadyCopied'),
          life: 5000,
        })
      }
      else {
        done(t('copyOrMoveItemToWorkspace.successMessage.copyDetail', { item }, targets.length))
      }
      // Skipped targets still count as success: with 0 of 3 saved this is true, and only a failed
      // copy answers false.
      return saved.isOk
    },
  }
}
