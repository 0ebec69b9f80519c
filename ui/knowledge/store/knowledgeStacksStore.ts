/*
 * Puts together the store for the workspace's knowledge stacks from one shared state and several
 * groups of actions that work on it. load fills that state from the records, mends composes that
 * were cut off, and is handed to the editing and folder actions so that they can refresh
 * everything. The actions written here add conversations, move stacks and delete them: they write
 * to the records first and show what came back. Their errors are caught by attempt and returned as
 * a Result.
 */
import type { Result } from '#ui/core/result.ts'
import type { KnowledgeStackConversation, KnowledgeStackProject } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { defineStore } from 'pinia'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellError } from '#ui/core/notices/toast.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { changeKnowledgeStack, fetchComposeProgress, readFoldersAndStacks, stillThere } from '../records/knowledgeStacks.ts'
import { deleteKnowledgeStacksWithData } from '../records/stackFolders.ts'
import { createFolderActions } from './folderActions.ts'
import { useKnowledgeStackV2ProcessingStore } from './processingStore.ts'
import { recoverInterruptedCompose } from './recoverInterruptedCompose.ts'
import { createStackComposes } from './stackComposes.ts'
import { createStackEditing } from './stackEditing.ts'
import { createStackSettings } from './stackSettings.ts'
import { createStacksState } from './stacksState.ts'
import { writeStack } from './writeStack.ts'

/** All knowledge stacks of the workspace, the one in the editor, and their composing. */
export const useKnowledgeStackV2Store = defineStore('knowledgeStackV2', () => {
  const state = createStacksState()
  // shown is spread into the store below, so what is taken out here stays inside: callers are not
  // meant to rebuild the tree themselves.
  const { rebuildTree, attempt, ...shown } = state
  const { knowledgeStacksById, folders, expandedKeys, selectedKnowledgeStackId, defaultFolderId, isNewDraft, applyUpdatedStack } = shown
  // endComposes is held back in the same way and only passed to the actions that delete.
  const { endComposes, ...composes } = createStackComposes(state)
  // load can be passed before it is written, as a function declaration is hoisted. It uses editing
  // only when called, and by then this line is done.
  const editing = createStackEditing(state, load)

  async function load(): Promise<void> {
    const loaded = await attempt(async () => {
      const { folderRows, stackRows } = await readFoldersAndStacks()
      const progress = Map.groupBy(await fetchComposeProgress(), ({ knowledgeStackId }) => knowledgeStackId)
      // A stack with a compose under way is taken as it was read. Recovering it would treat a
      // living run as one that was cut off.
      const stacks = await Promise.all(
        stackRows.map(stack => composes.whenComposed(stack.id) ? stack : recoverInterruptedCompose(stack, progress.get(stack.id) ?? [])),
      )
      // From here to the rebuilt tree nothing is awaited, so the page does not get new folders
      // together with old stacks.
      folders.value = folderRows
      knowledgeStacksById.value = new Map(stacks.map(stack => [stack.id, stack]))
      useKnowledgeStackV2ProcessingStore().clearMissingKnowledgeStacks(new Set(knowledgeStacksById.value.keys()))
      // What is open in the page wins over what is stored: a folder stored as expanded but noted
      // here as false stays closed.
      expandedKeys.value = { ...Object.fromEntries(folderRows.filter(({ isExpanded }) => isExpanded).map(({ id }) => [id, true])), ...expandedKeys.value }
      rebuildTree()
      const defaultId = await useSettingsStore().findSetting<string | null>(SETTINGS_KEYS.DEFAULTS.KNOWLEDGE_STACK_FOLDER_ID, null)
      // A default folder that is gone counts as none. Only the shown value changes, the setting
      // itself is not written.
      defaultFolderId.value = folderRows.some(({ id }) => id === defaultId) ? defaultId : null
      // A new draft may be missing from the loaded stacks without having been deleted, so it stays
      // open.
      if (selectedKnowledgeStackId.value && !knowledgeStacksById.value.has(selectedKnowledgeStackId.value) && !isNewDraft.value)
        editing.close()
    })
    // If the reading itself failed, the earlier folders and stacks are still shown, because the
    // refs are set only after it.
    if (loaded.isErr) {
      logError('[ks2] load failed', loaded.error)
      void useNotificationLogger().exposeException({
        error: loaded.error,
        message: t('knowledgeStack.messages.notLoaded'),
        options: { metadata: { action: 'load' } },
      })
      tellError(t('knowledgeStack.messages.notLoaded'))
    }
  }

  /** Puts new items first, and leaves out those that the stack already has. */
  function addItems<T extends { id: string }>(
    knowledgeStackId: string,
    list: 'conversations' | 'conversationProjects',
    given: T[],
    keyOf: (item: T) => string,
  ) {
    return attempt(async () => {
      // Items without a key are dropped. Of two with the same key the later one stays, in the
      // place of the first: x1, y, x2 becomes x2, y.
      const unique = [...new Map(given.filter(keyOf).map(item => [keyOf(item), item])).values()]
      let addedCount = 0
      const stack = stillThere(await changeKnowledgeStack(knowledgeStackId, (stored) => {
        const existing = (stored[list] ?? []) as unknown as T[]
        // Compared with the stored row inside the change, since the shown one may be behind it.
        const known = new Set(existing.map(keyOf))
        const added = unique.filter(item => !known.has(keyOf(item)))
        addedCount = added.length
        return { [list]: [...added, ...existing] }
      }))
      applyUpdatedStack(stack)
      // Doubles among the given items do not count as skipped. Of three, with two alike and the
      // other already in the stack, one is added and one skipped.
      return { stack, addedCount, skippedCount: unique.length - addedCount }
    })
  }

  function moveKnowledgeStacks({ knowledgeStackIds, folderId }: { knowledgeStackIds: string[], folderId: string }): Promise<Result<KnowledgeStackRow[]>> {
    return attempt(async () => {
      const rows = await Promise.all(knowledgeStackIds.map(id => writeStack(id, { folderId })))
      // Rows are shown only once all the writes have succeeded.
      rows.forEach(row => applyUpdatedStack(row))
      return rows
    })
  }

  async function deleteKnowledgeStacks(ids: string[]): Promise<Result<string[]>> {
    // Runs have to end first, or they would go on writing data for stacks that are being deleted.
    await endComposes(ids)
    const deleted = await attempt(async () => (await deleteKnowledgeStacksWithData(ids)).unwrap())
    if (deleted.isOk) {
      // The editor is closed before the reload, so that it does not hold on to a stack that is
      // gone.
      if (selectedKnowledgeStackId.value && ids.includes(selectedKnowledgeStackId.value))
        editing.close()
      await load()
    }
    return deleted
  }

  return {
    ...shown,
    ...editing,
    ...createStackSettings(state),
    ...createFolderActions(state, { load, endComposes }),
    ...composes,
    load,
    // Told apart by the conversation they stand for, not by the id of the item.
    addConversationsToStack: ({ knowledgeStackId, conversations }: { knowledgeStackId: string, conversations: KnowledgeStackConversation[] }) =>
      addItems(knowledgeStackId, 'conversations', conversations, ({ conversationId }) => conversationId),
    addConversationProjectToStack: ({ knowledgeStackId, project }: { knowledgeStackId: string, project: KnowledgeStackProject }) =>
      addItems(knowledgeStackId, 'conversationProjects', [project], ({ projectId }) => projectId),
    moveKnowledgeStacks,
    deleteKnowledgeStacks,
  }
})
