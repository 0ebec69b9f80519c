/*
 * Builds the context menus for stacks, folders and the root of the tree, and carries out what
 * their entries ask for. Each menu is worked out from the store and the processing status at the
 * moment it is requested, while the commands run later, on click. Deleting and moving are also
 * returned for use outside the menus. Composes of a folder run one stack at a time and are tracked
 * by folder id in a map shared by the whole module, so that pausing or aborting can stop the
 * sequence as well as the stack at work.
 */
import type { KnowledgeStackFolderRow, KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import { toRef } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { folderName } from '#ui/core/texts/folderName.ts'
import { findTeamSharing } from '#ui/data/exchange/teamSharing.ts'
import { DEFAULT_ORPHANAGE_FOLDER_ID } from '#ui/data/folders.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { useTreeFolderExpansion } from '#ui/kit/tree/useTreeFolderExpansion.ts'
import { describeFolder, describeStack, exportFolder, exportStack, tellLeftOut } from '../archives/exportStacks.ts'
import { importStacks } from '../archives/importStacks.ts'
import { useMigration } from '../classic/useMigration.ts'
import { composeStateOf } from '../page/composeState.ts'
import { useStackActions } from '../page/useStackActions.ts'
import { getKnowledgeStackIndexState, isProtected, isSearchable } from '../records/indexState.ts'
import { hasClassicStore } from '../records/nextGenMarker.ts'
import { isArchived, isPinned, setStackMark } from '../records/stackMarks.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'
import { useKnowledgeStackV2ProcessingStore } from '../store/processingStore.ts'
import { markByNewRules } from './markByNewRules.ts'

export type ChunksView = 'console' | 'visualizer'

interface StackMenuOptions {
  /** Begins a stack that is stored later. */
  create: (folderId?: string) => unknown
  /** Shows a draft when the open stack was deleted. */
  showDraft: (folderId: string) => unknown
  /** Whether the page shows the stack. */
  isOpen: (id: string) => boolean
  showChunks: (id: string, view: ChunksView) => unknown
  clone: (stack: KnowledgeStackRow) => unknown
  /**
   * With a folder it edits that one, with a parentId it begins a subfolder there, and with neither
   * a folder at the top level.
   */
  editFolder: (edited: { folder?: KnowledgeStackFolderRow, parentId?: string }) => unknown
  editRules: (folder: KnowledgeStackFolderRow) => unknown
}

/** Composes of whole folders. They go on while the user is on another page. */
const folderComposes = new Map<string, AbortController>()

/**
 * Stops the sequence only: the signal is read between two stacks, so the compose that is running
 * must be interrupted through the store. Does nothing for a folder without a sequence.
 */
function endFolderCompose(folderId: string): void {
  folderComposes.get(folderId)?.abort()
  folderComposes.delete(folderId)
}

/** What one does with stacks and their folders. */
export function useStackMenus({ create, showDraft, isOpen, showChunks, clone, editFolder, editRules }: StackMenuOptions) {
  const store = useKnowledgeStackV2Store()
  const processing = useKnowledgeStackV2ProcessingStore()
  const { compose, take, tellFailure } = useStackActions()
  const { confirmDelete } = useConfirmDialogs()
  const { askToMigrate } = useMigration()

  // A stack that has no processing status counts as idle.
  const isBusy = ({ id }: KnowledgeStackRow) => ['processing', 'pending'].includes(processing.getKnowledgeStackStatus(id) ?? '')
  // Says whether the kind and index state of a stack allow a compose. It doesn't look at running
  // work, so callers combine it with isBusy.
  const canCompose = (stack: KnowledgeStackRow) => !hasClassicStore(stack) && ['ready', 'needsIndex'].includes(getKnowledgeStackIndexState(stack))
  // Takes the stacks directly in the folder, not those of its subfolders. Archived ones are left
  // out, which also keeps them out of composing and deleting the contents of a folder.
  const stacksIn = (folderId: string) => [...store.knowledgeStacksById.values()].filter(stack => stack.folderId === folderId && !isArchived(stack))

  // The store has to accept the forced compose first; if take gives nothing back, the normal
  // compose doesn't start.
  async function forceCompose({ id }: KnowledgeStackRow): Promise<void> {
    if (await take(store.forceComposeKnowledgeStackV2({ id })))
      await compose(id)
  }

  /** One stack after the other, until the folder is paused or aborted. */
  async function composeFolder(folderId: string, stacks: KnowledgeStackRow[]): Promise<void> {
    // An earlier sequence of the same folder is ended before the new controller is stored. The
    // other way round, endFolderCompose would abort and remove the new one.
    const controller = new AbortController()
    endFolderCompose(folderId)
    folderComposes.set(folderId, controller)
    for (const { id } of stacks) {
      await compose(id)
      // Leaves without touching the map: whoever aborted has already removed the entry, and by now
      // it may belong to a newer sequence of this folder.
      if (controller.signal.aborted)
        return
    }
    // Reached only without an abort, so the entry is still the one set above.
    folderComposes.delete(folderId)
  }

  // Expects at least one id, as the first one gives the name in the message. The number of ids
  // chooses between the singular and plural texts.
  const deleteStacks = (ids: string[], folderId?: string) => confirmDelete({
    header: t('knowledgeStack.delete.header', {}, ids.length),
    message: t('knowledgeStack.delete.message', { name: store.knowledgeStacksById.get(ids[0]!)?.title }, ids.length),
    names: ids.map(id => store.knowledgeStacksById.get(id)?.title),
    async onConfirm() {
      // The open stack and its folder are looked up before deleting, because afterwards the store
      // may no longer have the row. A given folderId leads to a draft there in any case. Without
      // it, a draft appears only if the open stack is among the deleted ones: in its folder, or in
      // the default one if it has none.
      const open = ids.find(isOpen)
      const next = folderId ?? (open && (store.knowledgeStacksById.get(open)?.folderId ?? DEFAULT_ORPHANAGE_FOLDER_ID))
      const deleted = await store.deleteKnowledgeStacks(ids)
      // After a failure the page stays where it is, without the notice or the draft.
      if (deleted.isErr)
        return tellFailure(deleted.error)
      useAppToast().add({ severity: 'info', summary: t('done'), detail: t('knowledgeStack.delete.done', {}, deleted.value.length), life: 2000 })
      if (next)
        await showDraft(next)
    },
  })

  const deleteFolder = ({ id, name }: KnowledgeStackFolderRow) => confirmDelete({
    header: t('knowledgeStack.folder.deleteHeader'),
    message: t('knowledgeStack.folder.deleteMessage', { name: folderName({ id, name }) }),
    async onConfirm() {
      const deleted = await store.deleteFolder(id)
      if (deleted.isErr)
        return tellFailure(deleted.error)
      // Goes to a draft in the default folder whichever stack was open, since the deleted folder
      // can't hold one.
      await showDraft(DEFAULT_ORPHANAGE_FOLDER_ID)
    },
  })

  // The ignore rules are found by folder, so a move may change them; markByNewRules compares them
  // around it.
  async function moveStacks(knowledgeStackIds: string[], folderId: string): Promise<void> {
    const moved = await markByNewRules(() => store.moveKnowledgeStacks({ knowledgeStackIds, folderId }))
    if (moved.isErr)
      tellFailure(moved.error)
  }

  /** Moves folders one after the other, up to the first failure. */
  async function moveFolders(ids: string[], folderParentId: string | null): Promise<boolean> {
    // Folders moved before a failure stay moved, so false doesn't mean that nothing changed. Each
    // move gets its own comparison of rules, finished before the next begins.
    for (const id of ids) {
      const moved = await markByNewRules(() => store.updateFolder(id, { folderParentId }))
      if (moved.isErr) {
        tellFailure(moved.error)
        return false
      }
    }
    return true
  }

  function stackMenu(stack: KnowledgeStackRow): MenuItem[] {
    const { id, folderId } = stack
    const status = processing.getKnowledgeStackStatus(id)
    const state = getKnowledgeStackIndexState(stack)
    // The phase affects only the label of the compose entry: a paused stack or one to rebuild gets
    // its own wording, the command stays the same.
    const { phase } = composeStateOf(stack, status)
    // Archived stacks can't be composed from here, even when they are idle.
    const isFree = !isBusy(stack) && !isArchived(stack)
    const isCurrent = !hasClassicStore(stack)
    // The stack's present folder is no target. Without any other folder the move entry is
    // disabled.
    const targets = store.folders.filter(folder => folder.id !== folderId)
    return [
      {
        label: t(state === 'classic' ? 'knowledgeStack.migrate.label' : 'knowledgeStack.migrate.required'),
        icon: 'tabler:stack-push',
        visible: state === 'classic' || state === 'classicMigrationBlocked',
        disabled: state !== 'classic' || isBusy(stack),
        // A stack whose migration is blocked shows this entry too, with other words and disabled,
        // so that the user learns why it can't be composed.
        command: () => void askToMigrate(stack),
      },
      {
        label: t(phase === 'paused' || phase === 'rebuild' ? `knowledgeStack.compose.${phase}.start` : 'knowledgeStack.compose.label'),
        icon: 'tabler:player-play',
        visible: canCompose(stack),
        disabled: !isFree,
        command: () => void compose(id),
      },
      {
        label: t('knowledgeStack.compose.pause'),
        icon: 'tabler:player-pause',
        visible: isBusy(stack),
        command: () => void store.pauseKnowledgeStackV2Compose(id),
      },
      {
        label: t('knowledgeStack.compose.abort'),
        icon: 'tabler:player-stop',
        visible: isBusy(stack) || stack.status === 'paused',
        // A paused stack is no longer busy but can still be aborted, so this entry stays when the
        // one for pausing disappears.
        command: () => void store.abortKnowledgeStackV2Compose(id),
      },
      {
        label: t('knowledgeStack.compose.force'),
        icon: 'tabler:refresh',
        visible: isCurrent && state === 'ready',
        disabled: !isFree,
        // Offered only for a ready index; a stack that still needs one has the normal compose.
        command: () => void forceCompose(stack),
      },
      { separator: true },
      ...(['console', 'visualizer'] as const).map(view => ({
        label: t(`knowledgeStack.${view}.open`),
        icon: view === 'console' ? 'tabler:input-search' : 'tabler:layout-list',
        disabled: !isSearchable(stack),
        // The view names both the translation key and the panel to open, so a further view needs a
        // text under the same name.
        command: () => void showChunks(id, view),
      })),
      { separator: true },
      {
        label: t('knowledgeStack.export.stack'),
        icon: 'tabler:package-export',
        disabled: !stack.vectorInfo || isBusy(stack),
        command: () => void exportStack(stack),
      },
      {
        label: t('knowledgeStack.export.share'),
        icon: 'tabler:cloud-share',
        visible: findTeamSharing() !== undefined,
        disabled: !stack.vectorInfo || isBusy(stack),
        // Sharing is looked up again on click, since it may have gone after the menu was built;
        // then nothing happens. The description is made on request, once a slug is known.
        command: () => void findTeamSharing()?.share({ kind: 'knowledgeStack', id, name: stack.title, describe: slug => describeStack(id, slug) }),
      },
      {
        label: t('knowledgeStack.move'),
        icon: 'tabler:folder-share',
        disabled: targets.length === 0,
        items: targets.map(folder => ({ label: folderName(folder), icon: 'tabler:folder', command: () => void moveStacks([id], folder.id) })),
      },
      {
        label: t(isPinned(stack) ? 'knowledgeStack.unpin' : 'knowledgeStack.pin'),
        icon: isPinned(stack) ? 'tabler:pinned-off' : 'tabler:pin',
        // Sets the opposite of what the menu showed, as stack is the row from when it was built.
        command: () => void take(setStackMark(id, 'pinnedAt', !isPinned(stack))),
      },
      {
        label: t('knowledgeStack.clone.label'),
        icon: 'tabler:copy',
        visible: isCurrent || !isProtected(stack),
        disabled: isBusy(stack),
        // A stack in the classic store can be cloned too, unless it is protected.
        command: () => void clone(stack),
      },
      {
        label: t(isArchived(stack) ? 'knowledgeStack.archive.unarchive' : 'knowledgeStack.archive.archive'),
        icon: isArchived(stack) ? 'tabler:archive-off' : 'tabler:archive',
        disabled: isBusy(stack),
        // Archiving waits until no compose is running or pending. The same entry brings an
        // archived stack back.
        command: () => void take(setStackMark(id, 'archivedAt', !isArchived(stack))),
      },
      { separator: true },
      { label: t('knowledgeStack.delete.label'), icon: 'tabler:trash', color: 'error', command: () => void deleteStacks([id]) },
    ]
  }

  async function shareFolder(folder: KnowledgeStackFolderRow): Promise<void> {
    // What was left out is told only after sharing gave a truthy result, not when sharing is
    // unavailable.
    if (await findTeamSharing()?.share({ kind: 'knowledgeStackFolder', id: folder.id, name: folder.name, describe: slug => describeFolder(folder, slug) }))
      await tellLeftOut(folder)
  }

  function folderMenu(folder: KnowledgeStackFolderRow): MenuItem[] {
    const { id } = folder
    const inside = stacksIn(id)
    const isDefault = store.defaultFolderId === id
    const hasBusy = inside.some(isBusy)
    // One stack with vector info is enough to export or share the folder.
    const isExportable = inside.some(({ vectorInfo }) => vectorInfo)
    // This list is fixed when the menu is built: a stack added later is not part of the compose
    // that the entry starts.
    const idle = inside.filter(stack => canCompose(stack) && !isBusy(stack))
    const canAbort = (stack: KnowledgeStackRow) => isBusy(stack) || stack.status === 'paused'
    // Interrupting the stacks alone would not be enough, as the sequence would begin the next one
    // once the current compose settles. That is why the sequence is ended too.
    function interruptFolder(isMeant: typeof canAbort, interrupt: (stackId: string) => unknown): void {
      endFolderCompose(id)
      // Looks up the stacks again: the next one may have begun while the menu was open.
      stacksIn(id).filter(isMeant).forEach(stack => void interrupt(stack.id))
    }
    return [
      { label: t('knowledgeStack.folder.compose'), icon: 'tabler:player-play', disabled: idle.length === 0, command: () => void composeFolder(id, idle) },
      {
        label: t('knowledgeStack.folder.pause'),
        icon: 'tabler:player-pause',
        visible: hasBusy,
        // Pausing is meant for busy stacks; aborting below also takes those already paused.
        command: () => interruptFolder(isBusy, store.pauseKnowledgeStackV2Compose),
      },
      {
        label: t('knowledgeStack.folder.abort'),
        icon: 'tabler:player-stop',
        visible: inside.some(canAbort),
        command: () => interruptFolder(canAbort, store.abortKnowledgeStackV2Compose),
      },
      { separator: true },
      { label: t('knowledgeStack.new'), icon: 'tabler:plus', command: () => void create(id) },
      { label: t('knowledgeStack.folder.new'), icon: 'tabler:folder-plus', command: () => void editFolder({ parentId: id }) },
      {
        label: t(isDefault ? 'knowledgeStack.folder.unsetDefault' : 'knowledgeStack.folder.setDefault'),
        icon: isDefault ? 'tabler:star-off' : 'tabler:star',
        // Null clears the default, so the same entry sets and unsets it.
        command: () => void store.setDefaultFolder(isDefault ? null : id),
      },
      { separator: true },
      { label: t('knowledgeStack.folder.edit'), icon: 'tabler:pencil', command: () => void editFolder({ folder }) },
      {
        label: t('knowledgeStack.folder.toTopLevel'),
        icon: 'tabler:corner-left-up',
        visible: Boolean(folder.folderParentId),
        // A folder with null as its parent is shown among the roots of the tree.
        command: () => void moveFolders([id], null),
      },
      { label: t('knowledgeStack.ignoreRules.edit'), icon: 'tabler:file-off', command: () => void editRules(folder) },
      { label: t('knowledgeStack.export.folder'), icon: 'tabler:package-export', disabled: !isExportable, command: () => void exportFolder(folder) },
      {
        label: t('knowledgeStack.export.share'),
        icon: 'tabler:cloud-share',
        visible: findTeamSharing() !== undefined,
        disabled: !isExportable,
        command: () => void shareFolder(folder),
      },
      { label: t('knowledgeStack.import.label'), icon: 'tabler:package-import', command: () => void importStacks(id) },
      { separator: true },
      {
        label: t('knowledgeStack.folder.deleteItems'),
        icon: 'tabler:trash',
        color: 'error',
        disabled: inside.length === 0,
        // Passes the folder along, so a draft in it follows even when none of its stacks was open.
        command: () => void deleteStacks(inside.map(stack => stack.id), id),
      },
      { label: t('knowledgeStack.folder.delete'), icon: 'tabler:folder-x', color: 'error', command: () => void deleteFolder(folder) },
    ]
  }

  // toRef keeps the link to the store's expandedKeys, so the tree and this entry work on the same
  // state. The folder ids come from a function, which reads the folders anew at each call.
  const { toggleAllItem } = useTreeFolderExpansion({
    expandedKeys: toRef(store, 'expandedKeys'),
    folderIds: () => store.folders.map(({ id }) => id),
    persistExpanded: async (id, isExpanded) => (await store.updateFolder(id, { isExpanded })).unwrap(),
  })
  // A function rather than a fixed list, so toggleAllItem is read when the menu is requested and
  // fits the current state. Creating and importing pass no folder here.
  const rootMenu = (): MenuItem[] => [
    { label: t('knowledgeStack.new'), icon: 'tabler:plus', command: () => void create() },
    { label: t('knowledgeStack.folder.new'), icon: 'tabler:folder-plus', command: () => void editFolder({}) },
    { separator: true },
    { label: t('knowledgeStack.import.label'), icon: 'tabler:package-import', command: () => void importStacks() },
    { separator: true },
    toggleAllItem.value,
  ]

  return { stackMenu, folderMenu, rootMenu, deleteStacks, moveStacks, moveFolders }
}

export type StackMenus = ReturnType<typeof useStackMenus>
