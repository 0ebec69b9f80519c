/*
 * Builds the menu for one or several sources of a kind and carries out what is chosen in it.
 * menuOf sorts the sources by lock and watch mode, and each command acts only on those it suits.
 * Choosing a mode takes two steps: the menu puts the sources in modeOf, and changeMode later
 * applies the mode to them. Most commands need a stack with an id and go through change, which
 * stores the result and clears the live statuses.
 */
import type { KnowledgeStackFile } from '#ui/data/schema/knowledgeRecords.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { ItemList } from '../records/knowledgeStacks.ts'
import type { KnowledgeStackForm } from '../store/stacksState.ts'
import type { UpdateMode } from './sourceKinds.ts'
import type { SourceItem, useStackSources } from './useStackSources.ts'
import { ref } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { isLocked } from '../records/indexState.ts'
import { nameOfItem } from '../records/processingErrors.ts'
import { changeLoadMode } from '../sources/fileLoadMode.ts'
import { markStackItemsForReprocessing, setItemIgnored, setItemLock, setItemWatchMode, unlockItem } from '../store/itemActions.ts'
import { useKnowledgeStackV2ProcessingStore } from '../store/processingStore.ts'
import { isWatchable } from './sourceKinds.ts'
import { useStackActions } from './useStackActions.ts'

interface SourceMenuOptions {
  kind: ItemList
  /**
   * A getter, so that each action sees the form as it is then, with an id that it may have been
   * given since.
   */
  stack: () => KnowledgeStackForm
  sources: ReturnType<typeof useStackSources>
  editNote: (note: SourceItem) => unknown
  view: (item: SourceItem) => unknown
  showChunks: (item: SourceItem) => unknown
}

/** What can be done with one source of a stack, or with several of a kind at once. */
export function useSourceMenu({ kind, stack, sources, editNote, view, showChunks }: SourceMenuOptions) {
  const processing = useKnowledgeStackV2ProcessingStore()
  const { take } = useStackActions()
  const { confirmAction } = useConfirmDialogs()
  /** The sources whose mode is being chosen. */
  const modeOf = ref<SourceItem[]>()
  /** Percent of the copies that are being made, by item. */
  const copying = ref<Record<string, number>>({})

  /** Changes sources. What a run has said of them no longer holds then. */
  async function change(items: SourceItem[], run: (stackId: string, itemIds: string[]) => Parameters<typeof take>[0]): Promise<void> {
    const ids = items.map(({ id }) => id)
    // After a failure the live statuses stay, as the sources are unchanged; take has shown the
    // error by then.
    if (await take(run(stack().id!, ids)))
      ids.forEach(processing.clearItemStatus)
  }

  const lockForGood = (items: SourceItem[]) => confirmAction({
    header: t('knowledgeStack.lockForGood.header', {}, items.length),
    message: t('knowledgeStack.lockForGood.message'),
    acceptLabel: t('knowledgeStack.lockForGood.label'),
    acceptSeverity: 'danger',
    onConfirm: () => change(items, (id, itemIds) => setItemLock(id, itemIds, kind, 'lockedPermanent')),
  })

  const remove = (items: SourceItem[]) => confirmAction({
    header: t('knowledgeStack.item.removeHeader'),
    message: items.length === 1
      ? t('knowledgeStack.item.removeOne', { name: nameOfItem(items[0]!) })
      : t('knowledgeStack.item.removeMany', { count: items.length }),
    acceptLabel: t('knowledgeStack.item.remove'),
    acceptSeverity: 'danger',
    // Goes through sources.remove and not change, because a stack without an id can lose sources,
    // too.
    onConfirm: () => sources.remove(items.map(({ id }) => id)),
  })

  // Applies the mode to the sources in modeOf, which the menu's mode command must have filled
  // before. It does not empty modeOf itself.
  async function changeMode(mode: UpdateMode): Promise<void> {
    const changed = modeOf.value!
    // Without an id there is no row for the store actions to work on, so the field is edited
    // through sources: loadMode for files, watchMode for the other kinds.
    if (!stack().id) {
      for (const { id } of changed)
        await sources.edit(id, { [kind === 'files' ? 'loadMode' : 'watchMode']: mode })
      return
    }
    // Watched kinds change together in one call. Files go on below, one after the other, as each
    // reports its own progress.
    if (kind !== 'files')
      return change(changed, (id, itemIds) => setItemWatchMode(id, itemIds, kind, mode as never))
    // A file without a loadMode counts as 'dynamic', so choosing 'dynamic' passes it over. When
    // take reports a failure for one file, the loop still goes on to the next.
    for (const item of changed.filter(({ loadMode = 'dynamic' }) => loadMode !== mode)) {
      await change(
        [item],
        id => changeLoadMode(id, item as KnowledgeStackFile, mode as never, percent => copying.value = { ...copying.value, [item.id]: percent }),
      )
    }
    // Emptied only after the last file, so the percentages of finished files stay until then.
    copying.value = {}
  }

  // The lists below are worked out when the menu is built, and the commands keep them. Build the
  // menu anew after a change, or they act on the old state.
  function menuOf(items: SourceItem[]): MenuItem[] {
    const [first] = items
    // Set for a single source only. The commands that use it with an exclamation mark rely on
    // their entry being hidden otherwise.
    const only = items.length === 1 ? first : undefined
    const free = items.filter(item => !isLocked(item))
    // With three sources, one locked and one with watchMode 'ignore', only the third is marked to
    // be composed again. With none left the entry is disabled.
    const composable = free.filter(({ watchMode }) => watchMode !== 'ignore')
    // Unlocking takes the place of locking only when no source is free and at least one is locked
    // for a time. With one of each, the menu offers the lock, and it applies to the free one
    // alone.
    const temporary = items.filter(({ processingStatus }) => processingStatus === 'lockedTemporary')
    // A permanent lock rules out both a new mode and locking for good, while a temporary one
    // allows them.
    const changeable = items.filter(({ processingStatus }) => processingStatus !== 'lockedPermanent')
    const isSaved = stack().id !== undefined
    const isReadable = !!only && kind !== 'folders' && kind !== 'conversationProjects'
    // In a mixed selection this is false, so the menu offers to ignore and the command sets the
    // flag on all of them. The flag is a field of its own, apart from watchMode 'ignore'.
    const isIgnored = items.every(({ ignored }) => ignored)
    return [
      {
        label: t('knowledgeStack.item.edit'),
        icon: 'tabler:pencil',
        visible: kind === 'notes' && !!only && !isLocked(only),
        command: () => void editNote(only!),
      },
      { label: t('knowledgeStack.item.view'), icon: 'tabler:file-text', visible: isReadable, command: () => void view(only!) },
      {
        label: t('knowledgeStack.item.chunks'),
        icon: 'tabler:layout-list',
        visible: isSaved && isReadable && (only!.processingStatus === 'completed' || isLocked(only!)),
        command: () => void showChunks(only!),
      },
      {
        label: t('knowledgeStack.item.composeAgain'),
        icon: 'tabler:refresh-dot',
        visible: isSaved,
        disabled: composable.length === 0,
        command: () => void change(composable, (id, itemIds) => markStackItemsForReprocessing(id, itemIds, kind)),
      },
      {
        label: t('knowledgeStack.item.mode'),
        icon: 'tabler:refresh',
        visible: kind === 'files' || isWatchable(kind),
        disabled: changeable.length === 0,
        // Changes nothing yet; it only hands over the sources for changeMode.
        command: () => {
          modeOf.value = changeable
        },
      },
      { separator: true, visible: isSaved },
      {
        label: t(isIgnored ? 'knowledgeStack.item.include' : 'knowledgeStack.item.ignore'),
        icon: isIgnored ? 'tabler:eye' : 'tabler:eye-off',
        visible: isSaved,
        command: () => void change(items, (id, itemIds) => setItemIgnored(id, itemIds, kind, !isIgnored)),
      },
      free.length || !temporary.length
        ? {
            label: t('knowledgeStack.item.lock'),
            icon: 'tabler:lock',
            visible: isSaved,
            disabled: free.length === 0,
            command: () => void change(free, (id, itemIds) => setItemLock(id, itemIds, kind, 'lockedTemporary')),
          }
        : {
            label: t('knowledgeStack.item.unlock'),
            icon: 'tabler:lock-open',
            visible: isSaved,
            command: () => void change(temporary, (id, itemIds) => unlockItem(id, itemIds, kind)),
          },
      {
        label: t('knowledgeStack.item.lockForGood'),
        icon: 'tabler:lock-off',
        visible: isSaved,
        disabled: changeable.length === 0,
        command: () => void lockForGood(changeable),
      },
      { separator: true },
      { label: t('knowledgeStack.item.remove'), icon: 'tabler:trash', color: 'error', command: () => void remove(items) },
    ]
  }

  return { menuOf, modeOf, changeMode, copying }
}
