import type { KnowledgeStackComposeSettings, KnowledgeStackConversation, KnowledgeStackProject, KnowledgeStackQuerySettings } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackFolderRow, KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ItemList, KnowledgeStackChanges } from '../records/knowledgeStacks.ts'
import type { StackFolderChanges } from '../records/stackFolders.ts'
import type { KnowledgeStackNode } from './stackTree.ts'
import { defineStore } from 'pinia'
import { ref, shallowRef } from 'vue'
import { isSameModel } from '#ui/chat/split/callSettings.ts'
import { runJob } from '#ui/core/jobs.ts'
import { copyRecord } from '#ui/core/json.ts'
import { logDebug, logError, logWarn } from '#ui/core/log/log.ts'
import { useNotificationLogger } from '#ui/core/log/notificationLogger.ts'
import { Result } from '#ui/core/result.ts'
import { SETTINGS_KEYS } from '#ui/core/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/core/settings/settingsStore.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaKnowledgeStacks } from '#ui/data/schema/schema.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { queuedItemsOf, runKnowledgeStackCompose } from '../composing/runCompose.ts'
import { createRunMeter } from '../composing/runMeter.ts'
import { clampAdvancedComposeSettings, defaultComposeSettings } from '../records/composeSettings.ts'
import { getKnowledgeStackIndexState, needsEmbeddingIndexRebuild } from '../records/indexState.ts'
import { applyComposeProgressRows, changeKnowledgeStack, deleteComposeProgress, fetchComposeProgress, fetchKnowledgeStackById, fetchKnowledgeStackFolders, fetchKnowledgeStacks, ITEM_LISTS, updateKnowledgeStack, withStatus } from '../records/knowledgeStacks.ts'
import { withKnowledgeStackV2Marker } from '../records/nextGenMarker.ts'
import { deleteKnowledgeStackFolder, deleteKnowledgeStacksWithData, foldersBelow, insertKnowledgeStackFolder, resolveStackFolder, updateKnowledgeStackFolder } from '../records/stackFolders.ts'
import { askStore } from '../retrieval/askStore.ts'
import { deleteFolderManifest } from '../sources/folderFiles.ts'
import { markStackItemForReprocessing } from './itemActions.ts'
import { useKnowledgeStackV2ProcessingStore } from './processingStore.ts'
import { buildKnowledgeStackTree } from './stackTree.ts'

/** Nobody reads faster, and each time the page is drawn anew. */
const SHOW_EVERY_MS = 500

const EMPTY_LISTS = { files: [], folders: [], notes: [], youTubeLinks: [], webLinks: [], conversations: [], conversationProjects: [], obsidianVaults: [] }

/** A stack that is being edited; a new one has no id yet. */
export type KnowledgeStackForm = Omit<KnowledgeStackRow, 'id'> & { id?: string }

/** All knowledge stacks of the workspace, the one in the editor, and their composing. */
export const useKnowledgeStackV2Store = defineStore('knowledgeStackV2', () => {
  const processing = useKnowledgeStackV2ProcessingStore()
  const notifications = useNotificationLogger()

  const knowledgeStacksById = shallowRef(new Map<string, KnowledgeStackRow>())
  const folders = shallowRef<KnowledgeStackFolderRow[]>([])
  const treeNodes = shallowRef<KnowledgeStackNode[]>([])
  const expandedKeys = ref<Record<string, boolean>>({})
  const selectedKnowledgeStackId = ref<string | null>(null)
  const selectedFolderId = ref<string | null>(null)
  const defaultFolderId = ref<string | null>(null)
  const currentForm = ref<KnowledgeStackForm | null>(null)
  const isNewDraft = ref(false)
  const isLoading = ref(false)
  const isSaving = ref(false)
  const isComposing = ref(false)
  const errorMessage = ref<string | null>(null)

  /** What is being composed now. */
  const composes = new Map<string, Promise<unknown>>()

  const rebuildTree = () => (treeNodes.value = buildKnowledgeStackTree(folders.value, [...knowledgeStacksById.value.values()]))

  /** Shows a stored stack everywhere. Texts that are being edited stay. */
  function applyUpdatedStack(stack: KnowledgeStackRow, keepsEdits = false): void {
    knowledgeStacksById.value = new Map(knowledgeStacksById.value).set(stack.id, stack)
    rebuildTree()
    if (currentForm.value?.id !== stack.id || isNewDraft.value)
      return
    const { title, text, folderId } = currentForm.value
    currentForm.value = { ...copyRecord(stack), ...keepsEdits && { title, text, folderId } }
  }

  /** Every operation tells its failure in the same way. */
  async function attempt<T>(fallback: string, run: () => Promise<T>, isQuiet = false): Promise<Result<T>> {
    isLoading.value ||= !isQuiet
    errorMessage.value = null
    const outcome = await Result.from(run)
    if (!isQuiet)
      isLoading.value = false
    if (outcome.isErr)
      errorMessage.value = outcome.error.message || fallback
    return outcome
  }

  async function writeStack(id: string, changes: KnowledgeStackChanges, failure: string): Promise<KnowledgeStackRow> {
    const [row] = await updateKnowledgeStack(id, changes)
    if (!row)
      throw new Error(failure)
    return row
  }

  /** A compose that no longer runs was cut off: what it had finished counts. */
  async function recoverInterruptedCompose(stacks: KnowledgeStackRow[]): Promise<KnowledgeStackRow[]> {
    const rows = Map.groupBy(await fetchComposeProgress(), ({ knowledgeStackId }) => knowledgeStackId)
    return Promise.all(stacks.map(async (stack) => {
      if (composes.has(stack.id) || (stack.status !== 'processing' && !rows.has(stack.id)))
        return stack
      const stored = await Result.from(async () => {
        const row = await changeKnowledgeStack(stack.id, (current) => {
          const merged = applyComposeProgressRows(current, rows.get(stack.id) ?? [])
          const lists = Object.fromEntries(ITEM_LISTS.map(list => [list, (merged[list] ?? []).map(item => item.processingStatus === 'processing' ? withStatus(item, 'paused') : item)]))
          return { ...lists, status: current.status === 'processing' ? 'paused' : current.status }
        })
        await deleteComposeProgress(stack.id)
        return row
      })
      if (stored.isErr)
        logWarn('[ks2] recover interrupted compose failed', { knowledgeStackId: stack.id, error: stored.error })
      return stored.unwrap(row => row ?? stack, () => stack)
    }))
  }

  async function load(): Promise<void> {
    const loaded = await attempt('Failed to load knowledge stacks', async () => {
      const [folderRows, stackRows] = await Promise.all([fetchKnowledgeStackFolders(), fetchKnowledgeStacks()])
      const stacks = await recoverInterruptedCompose(stackRows)
      folders.value = folderRows
      knowledgeStacksById.value = new Map(stacks.map(stack => [stack.id, stack]))
      processing.clearMissingKnowledgeStacks(new Set(knowledgeStacksById.value.keys()))
      expandedKeys.value = { ...Object.fromEntries(folderRows.filter(({ isExpanded }) => isExpanded).map(({ id }) => [id, true])), ...expandedKeys.value }
      rebuildTree()
      const defaultId = await useSettingsStore().findSetting<string | null>(SETTINGS_KEYS.DEFAULTS.KNOWLEDGE_STACK_FOLDER_ID, null)
      defaultFolderId.value = folderRows.some(({ id }) => id === defaultId) ? defaultId : null
      if (selectedKnowledgeStackId.value && !knowledgeStacksById.value.has(selectedKnowledgeStackId.value) && !isNewDraft.value)
        close()
    })
    if (loaded.isErr) {
      logError('[ks2] load failed', loaded.error)
      void notifications.exposeException({ error: loaded.error, message: 'Knowledge Stack v2 failed to load', options: { metadata: { action: 'load' } } })
    }
  }

  function close(): void {
    selectedKnowledgeStackId.value = null
    currentForm.value = null
    isNewDraft.value = false
  }

  async function selectKnowledgeStack(id: string): Promise<void> {
    const stack = knowledgeStacksById.value.get(id) ?? await fetchKnowledgeStackById(id)
    if (!stack)
      return
    selectedKnowledgeStackId.value = id
    isNewDraft.value = false
    currentForm.value = copyRecord(stack) ?? null
  }

  async function composeDefaults(): Promise<KnowledgeStackComposeSettings> {
    return { ...defaultComposeSettings, ...await useSettingsStore().findSettingAsJson<KnowledgeStackComposeSettings>(SETTINGS_KEYS.KNOWLEDGE_STACK.COMPOSE_DEFAULTS, {}) }
  }
  async function saveComposeSettingsDefaults(settings: KnowledgeStackComposeSettings): Promise<KnowledgeStackComposeSettings> {
    await useSettingsStore().setSettingAsJson(SETTINGS_KEYS.KNOWLEDGE_STACK.COMPOSE_DEFAULTS, settings)
    return settings
  }

  async function startNewDraft({ title = '', folderId }: { title?: string, folderId?: string | null } = {}): Promise<void> {
    const target = folderId ?? defaultFolderId.value ?? selectedFolderId.value
    const composeSettings = await composeDefaults()
    selectedKnowledgeStackId.value = null
    selectedFolderId.value = target
    currentForm.value = { ...copyRecord(EMPTY_LISTS)!, title, text: '', source: 'custom', sortOrder: null, folderId: target, status: 'draft', composeStats: null, composeSettings, querySettings: {}, vectorInfo: null, extras: null, createdAt: '', updatedAt: null }
    isNewDraft.value = true
  }

  async function insert(form: Partial<KnowledgeStackForm> & { title: string }): Promise<KnowledgeStackRow> {
    const { id, createdAt, updatedAt, composeStats, vectorInfo, ...values } = form
    const [row] = await getWorkspaceDb().insert(schemaKnowledgeStacks).values({ ...EMPTY_LISTS, text: '', status: 'draft', source: 'custom', querySettings: {}, ...values, composeSettings: form.composeSettings ?? await composeDefaults(), folderId: await resolveStackFolder(form.folderId, defaultFolderId.value, selectedFolderId.value), extras: withKnowledgeStackV2Marker(form.extras ?? null) }).returning()
    if (!row)
      throw new Error('Failed to create knowledge stack')
    return row
  }

  function createQuickKnowledgeStack({ title, folderId }: { title: string, folderId?: string | null }): Promise<Result<KnowledgeStackRow>> {
    return attempt('Failed to create knowledge stack', async () => {
      if (!title.trim())
        throw new Error('Knowledge stack title is required')
      const row = await insert({ title: title.trim(), folderId })
      folders.value = await fetchKnowledgeStackFolders()
      // What was just made is in sight.
      expandedKeys.value = { ...expandedKeys.value, [row.folderId!]: true }
      applyUpdatedStack(row)
      return row
    })
  }

  async function saveKnowledgeStack(form: KnowledgeStackForm): Promise<Result<KnowledgeStackRow>> {
    isSaving.value = true
    const saved = await attempt('Failed to save knowledge stack', async () => {
      const title = form.title.trim()
      if (!title)
        throw new Error('Knowledge stack title is required')
      const { id } = form
      if (isNewDraft.value || !id)
        return insert({ ...form, title })
      const { text, composeSettings, querySettings, status, source } = form
      const lists = Object.fromEntries([...ITEM_LISTS, 'obsidianVaults' as const].map(list => [list, form[list] ?? []]))
      return writeStack(id, { title, text, composeSettings, querySettings, status, source, ...lists, folderId: await resolveStackFolder(form.folderId) }, 'Failed to update knowledge stack')
    }).finally(() => isSaving.value = false)
    if (saved.isErr) {
      logError('[ks2] save failed', saved.error)
      void notifications.exposeException({ error: saved.error, message: 'Knowledge Stack v2 failed to save', options: { metadata: { action: 'save', knowledgeStackId: form.id, title: form.title } } })
      return saved
    }
    isNewDraft.value = false
    await load()
    await selectKnowledgeStack(saved.value.id)
    return saved
  }

  function persistQuerySettings({ knowledgeStackId, querySettings }: { knowledgeStackId: string, querySettings: KnowledgeStackQuerySettings }): Promise<Result<KnowledgeStackRow>> {
    return attempt('Failed to update query settings', async () => {
      const row = await writeStack(knowledgeStackId, { querySettings }, 'Failed to update query settings')
      applyUpdatedStack(row, true)
      return row
    }, true)
  }

  function persistComposeSettings({ knowledgeStackId, composeSettings }: { knowledgeStackId: string, composeSettings: KnowledgeStackComposeSettings }): Promise<Result<KnowledgeStackRow>> {
    return attempt('Failed to update compose settings', async () => {
      const stored = await fetchKnowledgeStackById(knowledgeStackId)
      if (!stored)
        throw new Error('Knowledge stack not found')
      const clamped = { ...composeSettings, advanced: { ...composeSettings.advanced, ...clampAdvancedComposeSettings(composeSettings.advanced) } }
      const { embeddingMappingStatus, embeddingMappingDetails, ...extras } = stored.extras ?? {}
      const row = await writeStack(knowledgeStackId, { composeSettings: clamped, ...!isSameModel(stored.composeSettings?.embeddingModel, clamped.embeddingModel) && { extras } }, 'Failed to update compose settings')
      applyUpdatedStack(row, true)
      await saveComposeSettingsDefaults(clamped).catch((error: Error) => notifications.exposeWarn({ message: 'Knowledge Stack compose defaults could not be updated after saving stack settings', metadata: { action: 'persistComposeSettings', knowledgeStackId, error: error.message } }))
      return row
    }, true)
  }

  /** New ones come first; what is in the stack already is passed over. */
  function addItems<T extends { id: string }>(knowledgeStackId: string, list: 'conversations' | 'conversationProjects', given: T[], keyOf: (item: T) => string) {
    return attempt('Failed to update knowledge stack', async () => {
      const unique = [...new Map(given.filter(keyOf).map(item => [keyOf(item), item])).values()]
      let addedCount = 0
      const stack = await changeKnowledgeStack(knowledgeStackId, (stored) => {
        const existing = (stored[list] ?? []) as unknown as T[]
        const known = new Set(existing.map(keyOf))
        const added = unique.filter(item => !known.has(keyOf(item)))
        addedCount = added.length
        return { [list]: [...added, ...existing] }
      })
      if (!stack)
        throw new Error('Knowledge stack not found')
      applyUpdatedStack(stack)
      return { stack, addedCount, skippedCount: unique.length - addedCount }
    })
  }

  function moveKnowledgeStacks({ knowledgeStackIds, folderId }: { knowledgeStackIds: string[], folderId: string }): Promise<Result<KnowledgeStackRow[]>> {
    return attempt('Failed to move knowledge stacks', async () => {
      const rows = await Promise.all(knowledgeStackIds.map(id => writeStack(id, { folderId }, 'Failed to move knowledge stack')))
      rows.forEach(row => applyUpdatedStack(row))
      return rows
    })
  }

  async function deleteKnowledgeStacks(ids: string[]): Promise<Result<string[]>> {
    await endComposes(ids)
    const deleted = await attempt('Failed to delete knowledge stacks', async () => (await deleteKnowledgeStacksWithData(ids)).unwrap())
    if (deleted.isOk) {
      if (selectedKnowledgeStackId.value && ids.includes(selectedKnowledgeStackId.value))
        close()
      await load()
    }
    return deleted
  }

  /** Where new stacks go. */
  async function setDefaultFolder(id: string | null): Promise<void> {
    defaultFolderId.value = id
    await useSettingsStore().setSetting(SETTINGS_KEYS.DEFAULTS.KNOWLEDGE_STACK_FOLDER_ID, id, false)
    rebuildTree()
  }

  const saveFolder = ({ name, folderParentId = null, ...look }: { name: string, folderParentId?: string | null } & StackFolderChanges) => attempt('Failed to save folder', async () => {
    const row = await insertKnowledgeStackFolder({ ...look, name, folderParentId })
    folders.value = [row, ...folders.value]
    rebuildTree()
    return row
  })

  const updateFolder = (id: string, changes: StackFolderChanges) => attempt('Failed to update folder', async () => {
    const row = (await updateKnowledgeStackFolder(id, changes)).unwrap()
    if (changes.isExpanded !== undefined)
      expandedKeys.value = { ...expandedKeys.value, [id]: changes.isExpanded }
    folders.value = folders.value.map(folder => folder.id === id ? row : folder)
    rebuildTree()
    return row
  }, changes.isExpanded !== undefined)

  async function deleteFolder(id: string): Promise<Result<KnowledgeStackFolderRow | null>> {
    const below = foldersBelow(id, folders.value)
    await endComposes([...knowledgeStacksById.value.values()].filter(({ folderId }) => folderId && below.has(folderId)).map(stack => stack.id))
    const deleted = await attempt('Failed to delete folder', async () => (await deleteKnowledgeStackFolder(id)).unwrap())
    if (defaultFolderId.value === id)
      defaultFolderId.value = null
    if (selectedFolderId.value === id)
      selectedFolderId.value = null
    await load()
    return deleted
  }

  // Composing

  /** Everything is read again at the next compose; with another model the index is made anew. */
  function forceComposeKnowledgeStackV2(given: Pick<KnowledgeStackRow, 'id'>): Promise<Result<KnowledgeStackRow>> {
    return attempt('Failed to force compose knowledge stack', async () => {
      const stack = await fetchKnowledgeStackById(given.id)
      const workspaceSlug = useWorkspacesStore().activeWorkspace?.slug
      if (!stack)
        throw new Error('Knowledge Stack not found')
      const isRebuild = needsEmbeddingIndexRebuild(stack)
      if (isRebuild && getKnowledgeStackIndexState(stack) === 'sourceUnavailable')
        throw new Error('The embedding model cannot be changed because this stack contains protected content whose source is unavailable. Keep its original embedding model.')
      if (isRebuild) {
        // Written first, so that a rebuild that is cut off is found again.
        await writeStack(stack.id, { status: 'needsReprocessing', extras: { ...stack.extras, embeddingIndexNeedsRebuild: true } }, 'Knowledge Stack not found')
        await askStore('deleteDatabase', { knowledgeStackId: stack.id })
      }
      for (const { id } of workspaceSlug ? [...stack.folders ?? [], ...stack.conversationProjects ?? []] : [])
        await deleteFolderManifest({ workspaceSlug: workspaceSlug!, knowledgeStackId: stack.id, folderId: id })
      const row = await changeKnowledgeStack(stack.id, (current) => {
        const lists = Object.fromEntries(ITEM_LISTS.map(list => [list, (current[list] ?? []).map(item => item.processingStatus.startsWith('locked') && !isRebuild ? item : { ...withStatus(item, 'needsReprocessing'), checkpointPage: undefined })]))
        const { embeddingIndexNeedsRebuild, processingError, ks2ComposeResume, ks2ComposePauseReason, ...extras } = current.extras ?? {}
        return { ...lists, status: 'needsReprocessing', extras: { ...extras, composeStatsInvalid: true, composeStatsInvalidatedAt: new Date().toISOString(), composeStatsInvalidatedReason: 'Force compose' }, ...isRebuild && { vectorInfo: null, composeStats: null } }
      })
      if (!row)
        throw new Error('Knowledge Stack not found')
      applyUpdatedStack(row)
      return row
    })
  }

  /** Resolves when nothing composes the stack any more; nothing when nothing does. */
  const whenComposed = (id: string): Promise<unknown> | undefined => composes.get(id)

  /** Ends it before the stack goes: its next write would make the store anew. */
  async function endComposes(ids: string[]): Promise<void> {
    const running = ids.filter(id => composes.has(id))
    running.forEach(knowledgeStackId => processing.abortProcessing({ knowledgeStackId }))
    await Promise.all(running.map(whenComposed))
  }

  /** One run for each stack at a time. */
  function composeKnowledgeStackV2({ id }: Pick<KnowledgeStackRow, 'id'>): Promise<Result<KnowledgeStackRow>> {
    if (composes.has(id))
      return Promise.resolve(Result.err(new Error('This Knowledge Stack is being composed already')))
    processing.clearInterruptStatus(id)
    const { signal } = processing.createAbortController({ knowledgeStackId: id })
    const compose = composeQueuedItems(id, signal).finally(() => {
      processing.cleanupAbortController(id)
      processing.clearInterruptStatus(id)
      composes.delete(id)
      isComposing.value = composes.size > 0
    })
    composes.set(id, compose)
    isComposing.value = true
    return compose
  }

  /** Runs as a job: it goes on while the user is elsewhere in the program. */
  async function composeQueuedItems(id: string, abortSignal: AbortSignal): Promise<Result<KnowledgeStackRow>> {
    const stored = id ? await fetchKnowledgeStackById(id) : null
    if (!stored)
      return Result.err(new Error('Knowledge Stack must be saved before composing'))
    let stack = stored
    if (needsEmbeddingIndexRebuild(stored)) {
      const prepared = await forceComposeKnowledgeStackV2(stored)
      if (prepared.isErr)
        return prepared
      stack = prepared.value
    }
    const knowledgeStackId = stack.id
    const queue = ITEM_LISTS.flatMap(list => queuedItemsOf(stack, list).map(({ id }) => id))
    if (queue.length === 0) {
      const state = getKnowledgeStackIndexState(stack)
      if (state === 'sourceUnavailable')
        return Result.err(new Error('This stack cannot be rebuilt because its protected source content is unavailable. Install or import a Next Gen version instead.'))
      if (state === 'needsIndex')
        return Result.err(new Error('This stack still needs an index, but no items are queued for processing. Rebuild the index and try again.'))
      logDebug('[ks2] compose skipped (no items need processing)', { id: knowledgeStackId })
      return Result.ok(stack)
    }
    processing.clearCompletedItems(knowledgeStackId)
    processing.resetItemsForProcessing({ itemIds: queue, knowledgeStackId })
    processing.updateKnowledgeStackStatusInMemory({ knowledgeStackId, status: 'processing' })
    const readProgress = createRunMeter(queue.length)
    let nextShow = 0
    const composed = await Result.from(() => runJob({ name: stack.title }, async ({ signal, report }) => {
      // The job list and a new page stop it gently: it can go on from here.
      signal.addEventListener('abort', () => processing.getInterruptStatus(knowledgeStackId) || processing.pauseProcessing({ knowledgeStackId }))
      return (await runKnowledgeStackCompose({
        knowledgeStackId,
        abortSignal,
        getInterruptStatus: () => processing.getInterruptStatus(knowledgeStackId),
        onProgress(update) {
          const run = readProgress(update)
          const isDue = Date.now() >= nextShow
          if (isDue || processing.getItemStatus(update.itemId)?.status !== update.status)
            processing.updateItemStatus(update)
          if (!isDue)
            return
          nextShow = Date.now() + SHOW_EVERY_MS
          processing.runs.set(knowledgeStackId, run)
          report({ progress: run.progress, detail: run.detail })
        },
      })).unwrap()
    }))
    processing.runs.delete(knowledgeStackId)
    processing.updateKnowledgeStackStatusInMemory({ knowledgeStackId, status: composed.isOk ? composed.value.status : 'error' })
    if (composed.isOk) {
      applyUpdatedStack(composed.value, true)
    }
    else {
      // Nothing goes on with its sources: they are as they are stored.
      processing.clearItemsByKnowledgeStackId(knowledgeStackId)
      logError('[ks2] compose failed', composed.error)
      errorMessage.value = composed.error.message
      void notifications.exposeException({ error: composed.error, message: 'Knowledge Stack v2 compose failed', options: { metadata: { action: 'compose', knowledgeStackId, title: stack.title } } })
    }
    return composed
  }

  async function abortKnowledgeStackV2Compose(knowledgeStackId: string, reason?: string): Promise<void> {
    processing.abortProcessing({ knowledgeStackId, reason })
    if (processing.getAbortController(knowledgeStackId))
      return
    const stack = await fetchKnowledgeStackById(knowledgeStackId)
    if (stack?.status === 'paused' || stack?.status === 'processing')
      applyUpdatedStack(await writeStack(knowledgeStackId, { status: 'aborted' }, 'Knowledge Stack not found'))
  }

  async function markItemForReprocessing({ knowledgeStackId, itemId, itemType }: { knowledgeStackId: string, itemId: string, itemType: ItemList }): Promise<Result<KnowledgeStackRow>> {
    const marked = await markStackItemForReprocessing(knowledgeStackId, itemId, itemType)
    if (marked.isErr) {
      errorMessage.value = marked.error.message
      return marked
    }
    applyUpdatedStack(marked.value)
    processing.updateItemStatus({ itemId, knowledgeStackId, status: 'needsReprocessing', progress: 0 })
    if (!composes.has(knowledgeStackId))
      processing.updateKnowledgeStackStatusInMemory({ knowledgeStackId, status: 'needsReprocessing' })
    return marked
  }

  return {
    knowledgeStacksById,
    folders,
    treeNodes,
    expandedKeys,
    selectedKnowledgeStackId,
    selectedFolderId,
    defaultFolderId,
    currentForm,
    isNewDraft,
    isLoading,
    isSaving,
    isComposing,
    errorMessage,
    load,
    close,
    selectKnowledgeStack,
    startNewDraft,
    createQuickKnowledgeStack,
    saveKnowledgeStack,
    persistQuerySettings,
    persistComposeSettings,
    saveComposeSettingsDefaults,
    addConversationsToStack: ({ knowledgeStackId, conversations }: { knowledgeStackId: string, conversations: KnowledgeStackConversation[] }) => addItems(knowledgeStackId, 'conversations', conversations, ({ conversationId }) => conversationId),
    addConversationProjectToStack: ({ knowledgeStackId, project }: { knowledgeStackId: string, project: KnowledgeStackProject }) => addItems(knowledgeStackId, 'conversationProjects', [project], ({ projectId }) => projectId),
    updateKnowledgeStackExtras: ({ knowledgeStackId, extras }: { knowledgeStackId: string, extras: Record<string, unknown> }) => attempt('Failed to update knowledge stack', async () => {
      const row = await writeStack(knowledgeStackId, { extras }, 'Failed to update knowledge stack')
      applyUpdatedStack(row)
      return row
    }),
    moveKnowledgeStacks,
    deleteKnowledgeStacks,
    setDefaultFolder,
    saveFolder,
    updateFolder,
    deleteFolder,
    applyUpdatedStack,
    whenComposed,
    composeKnowledgeStackV2,
    composeKnowledgeStackV2ById: (id: string) => composeKnowledgeStackV2({ id }),
    forceComposeKnowledgeStackV2,
    abortKnowledgeStackV2Compose,
    pauseKnowledgeStackV2Compose: (knowledgeStackId: string) => void processing.pauseProcessing({ knowledgeStackId }),
    markItemForReprocessing,
  }
})
