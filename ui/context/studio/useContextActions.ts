/*
 * Carries out what is done to attachments and folders of the library, from adding files to
 * downloading them. Actions call the data layer, whose failures come back as a Result and end in
 * an error toast through fail(). Stored folders are handed to the library with keepFolder, while
 * changes to items are only written to storage here. Whatever touches files first asks
 * currentSlug() for the workspace they lie in. Deletions run inside the confirmation dialog, so
 * nothing is removed before consent.
 */
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import type { FolderLook } from '#ui/kit/studio/FolderDrawer.vue'
import type { ContextLibrary, LibraryFolder } from './contextLibrary.ts'
import { ref } from 'vue'
import { runJob } from '#ui/core/background/jobs.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList, formatSentences } from '#ui/core/i18n/languageFormats.ts'
import { tellDone, useAppToast } from '#ui/core/notices/toast.ts'
import { useUiFlags } from '#ui/core/page/uiFlags.ts'
import { Result } from '#ui/core/result.ts'
import { downloadBlobAsFile } from '#ui/core/system/downloads.ts'
import { folderName } from '#ui/core/texts/folderName.ts'
import { collectSubfolderIds, deleteAttachmentsStudioFolderById, saveAttachmentsStudioFolder, updateAttachmentsStudioFolder } from '#ui/data/attachments/attachmentFolders.ts'
import { moveAttachmentsToFolder, updateAttachmentStarState } from '#ui/data/attachments/attachments.ts'
import { deleteAttachments } from '#ui/data/attachments/deleteAttachments.ts'
import { packFiles } from '#ui/data/files/fileArchives.ts'
import { getWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'
import { fullAttachmentPath } from '#ui/data/workspaces/workspacePaths.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { processAttachmentMetadataBatch } from '../metadata/attachmentMetadata.ts'
import { addFilesToLibrary } from './addToLibrary.ts'
import { downloadNameOf, uniqueName } from './downloadNames.ts'
import { isStarred } from './listedItems.ts'

/**
 * Takes the key without its common prefix; the count goes to t() separately from the named values.
 */
const text = (name: string, values?: Record<string, unknown>, count?: number) => t(`studio3.context.${name}`, values, count)

/** What a user does with the library; every outcome is said. */
export function useContextActions({ itemsByFolder, folders, keepFolder }: Pick<ContextLibrary, 'itemsByFolder' | 'folders' | 'keepFolder'>) {
  const toast = useAppToast()
  const flags = useUiFlags()
  const workspaces = useWorkspacesStore()
  const { confirmAction, confirmDelete } = useConfirmDialogs()
  const isDownloading = ref(false)

  // The summary is the last part of a key under messages; the error's own message becomes the
  // detail.
  const fail = (summary: string, { message }: Error) => toast.add({ severity: 'error', summary: text(`messages.${summary}`), detail: message, life: 4000 })

  /** Read anew for each action: the open workspace may be renamed at any time. */
  async function currentSlug(): Promise<string> {
    // Has to come first: the next line takes for granted that there is an active workspace.
    await workspaces.ensureLoaded()
    return workspaces.activeWorkspace!.slug
  }

  async function addFiles(files: readonly File[], folderId: string): Promise<void> {
    await addFilesToLibrary(files, { slug: await currentSlug(), folderId }, async (count, quality) => {
      // Stays false unless onConfirm runs, so turning the offer down answers no. It is read once
      // confirmAction() has resolved, which therefore must not happen before the user has chosen.
      let isAgreed = false
      await confirmAction({
        header: text('dialogs.reduceImages'),
        message: text('dialogs.reduceImagesMessage', { quality }, count),
        acceptLabel: text('dialogs.reduceImagesAction'),
        rejectLabel: text('dialogs.keepOriginals'),
        isRejectDefault: true,
        isAlwaysAsked: true,
        onConfirm: () => (isAgreed = true),
      })
      return isAgreed
    })
  }

  async function deleteItems(items: readonly AttachmentRow[]): Promise<void> {
    // An empty selection ends here, before a dialog could ask about nothing.
    const [first] = items
    if (!first)
      return
    await confirmDelete({
      header: text(items.length === 1 ? 'dialogs.deleteContext' : 'dialogs.deleteItems'),
      message: items.length === 1 ? text('dialogs.deleteNamedContextMessage', { name: first.name }) : text('dialogs.deleteItemsMessage', {}, items.length),
      names: items.map(({ name }) => name),
      async onConfirm() {
        // The message counts what deleteAttachments() reports as deleted, which need not be the
        // number asked for.
        (await deleteAttachments(items, await currentSlug())).unwrap(
          deleted => tellDone(text('messages.deleted', {}, deleted.length)),
          error => fail('deleteFailed', error),
        )
      },
    })
  }

  /** Deletes a folder with all that is in it, however deep. */
  async function deleteFolder(id: string): Promise<Result<unknown>> {
    // A step that fails throws, which keeps the later steps from running; the caller receives the
    // error as a Result.
    return Result.from(async () => {
      const ids = (await collectSubfolderIds([id])).unwrap()
      // Items go before their folders: if this fails, the folders are still there to hold what is
      // left. The items are taken from the library in memory, so it must be loaded; a folder
      // without items adds nothing.
      await Result.orThrow(deleteAttachments(ids.flatMap(folderId => itemsByFolder.value.get(folderId) ?? []), await currentSlug()))
      await Result.orThrow(deleteAttachmentsStudioFolderById(id))
    })
  }

  async function deleteFolders(ids: readonly string[]): Promise<void> {
    if (ids.length === 0)
      return
    await confirmDelete({
      header: text('dialogs.deleteFolder'),
      message: text('dialogs.deleteFolderMessage', { names: formatList(ids.flatMap(id => folders.value.get(id) ?? []).map(folderName)) }),
      async onConfirm() {
        // One after another, ending at the first failure. With three folders and an error at the
        // second, the first is gone, the third is untouched and one message is shown.
        for (const id of ids) {
          const deleted = await deleteFolder(id)
          if (deleted.isErr)
            return fail('folderDeleteFailed', deleted.error)
        }
      },
    })
  }

  /** Answers the folder as it is stored, or nothing when that failed. */
  async function saveFolder(
    look: FolderLook,
    { folder, parentId = null }: { folder?: LibraryFolder, parentId?: string | null },
  ): Promise<LibraryFolder | undefined> {
    // An existing folder gets only its new look, and parentId is ignored; moving is the work of
    // moveFolders(). A new folder is placed under parentId and starts expanded.
    const saved = folder
      ? await updateAttachmentsStudioFolder(folder.id, look)
      : await saveAttachmentsStudioFolder({ ...look, folderParentId: parentId, isExpanded: true })
    saved.unwrap(keepFolder, error => fail('folderSaveFailed', error))
    return saved.isOk ? saved.value : undefined
  }

  async function moveFolders(ids: readonly string[], folderParentId: string | null): Promise<void> {
    // Each folder is stored on its own, and a failure is told without stopping the rest, unlike in
    // deleteFolders(). A null parent puts a folder at the top level.
    for (const id of ids)
      (await updateAttachmentsStudioFolder(id, { folderParentId })).unwrap(keepFolder, error => fail('folderSaveFailed', error))
  }

  /** True when the items are in the folder now. */
  async function moveItems(items: readonly AttachmentRow[], folderId: string): Promise<boolean> {
    // Items that are already there are left out: of two items in folders f and g, a move to f
    // sends only the second. If all are there, the list sent is empty.
    const moved = await moveAttachmentsToFolder({ attachmentIds: items.filter(item => item.folderId !== folderId).map(({ id }) => id), folderId })
    if (moved.isErr)
      fail('moveFailed', moved.error)
    return moved.isOk
  }

  async function toggleStar(item: AttachmentRow): Promise<void> {
    // The new state is the opposite of the row passed in, so that row must be current. Success
    // shows no toast.
    (await updateAttachmentStarState({ attachmentId: item.id, isStarred: !isStarred(item) })).unwrap(undefined, error => fail('starFailed', error))
  }

  async function describe(items: readonly AttachmentRow[]): Promise<void> {
    try {
      const { started, aborted, processedCount, failedCount, skippedCount } = await processAttachmentMetadataBatch(items, {
        requireAllModels: true,
        // A missing model leads the user to the dialog where one is assigned for that task.
        onMissingModel: (_, task) => flags.openModelSquadAssignmentDialog(task),
      })
      // After a stop, only failures are worth a message.
      if (!started || aborted || (skippedCount > 0 && failedCount === 0))
        return
      // Skipped items alone have already returned above: 2 skipped and 0 failed say nothing, while
      // 2 skipped and 1 failed arrive here and give a warning with both sentences.
      const detail = formatSentences([
        text('messages.processedDetail', {}, processedCount),
        failedCount > 0 && text('messages.failedDetail', { count: failedCount }),
      ])
      toast.add({ severity: failedCount > 0 ? 'warn' : 'success', summary: text('messages.processed'), detail, life: 3500 })
    }
    catch (error) {
      fail('processFailed', error as Error)
    }
  }

  async function packItems(items: readonly AttachmentRow[], slug: string): Promise<{ count: number, archive: Blob } | undefined> {
    // With leaving set to stop, a download does not make the page ask before it closes; the job is
    // simply aborted.
    return runJob({ name: text('messages.downloading', {}, items.length), leaving: 'stop' }, async ({ signal, report }) => {
      const entries: Record<string, Uint8Array<ArrayBuffer>> = {}
      // Filled by uniqueName(), so its size is also the number of files packed. Without unique
      // names, a second file of the same name would replace the first in entries.
      const taken = new Set<string>()
      for (const [index, item] of items.entries()) {
        // A stop takes effect between two files. The undefined tells download() to end without a
        // message.
        if (signal.aborted)
          return undefined
        report({ progress: index / items.length, detail: item.name })
        // A file that cannot be read is skipped rather than spoiling the whole archive; download()
        // reports the difference.
        const file = await getWorkspaceFile(fullAttachmentPath(slug, item.fileId)).catch(() => undefined)
        if (file)
          entries[uniqueName(await downloadNameOf(item, file), taken)] = new Uint8Array(await file.arrayBuffer())
      }
      return { count: taken.size, archive: await packFiles(entries) }
    })
  }

  /** Several attachments are packed into an archive. */
  async function download(items: readonly AttachmentRow[]): Promise<void> {
    const [first] = items
    if (!first || isDownloading.value)
      return
    // Set before the first await, so a second call made meanwhile is turned away.
    isDownloading.value = true
    try {
      const slug = await currentSlug()
      // A single attachment is downloaded as it is, without an archive.
      const file = items.length === 1 ? await getWorkspaceFile(fullAttachmentPath(slug, first.fileId)) : undefined
      if (file)
        return downloadBlobAsFile(file, await downloadNameOf(first, file))
      // A single item gets here only when no file was found. The count of 0 sends it to the same
      // error as an archive into which nothing could be packed.
      const packed = items.length === 1 ? { count: 0, archive: new Blob() } : await packItems(items, slug)
      if (!packed)
        return
      if (packed.count === 0)
        throw new Error(text('messages.nothingToDownload'))
      // The Swedish locale writes the local date as year-month-day, for example
      // context-2026-01-03.zip.
      downloadBlobAsFile(packed.archive, `context-${new Date().toLocaleDateString('sv')}.zip`)
      // With 5 items chosen and 4 packed, 1 is skipped and the toast becomes a warning.
      const skipped = items.length - packed.count
      const detail = formatSentences([text('messages.downloaded', {}, packed.count), skipped > 0 && text('messages.skipped', { count: skipped })])
      toast.add({ severity: skipped > 0 ? 'warn' : 'success', summary: text('messages.downloadReady'), detail, life: 3200 })
    }
    catch (error) {
      fail('downloadFailed', error as Error)
    }
    finally {
      // Runs after the early returns and after errors too; otherwise one stopped download would
      // block all later ones.
      isDownloading.value = false
    }
  }

  return { addFiles, deleteItems, deleteFolders, saveFolder, moveFolders, moveItems, toggleStar, describe, download, isDownloading, fail }
}

export type ContextActions = ReturnType<typeof useContextActions>
