/*
 * Holds the library in memory as a map of prompts and a list of folders, and derives the tree of
 * nodes from both. A change goes to the data functions first; the row they give back then replaces
 * the one in memory, so a failed write leaves what is shown as it was. Reading happens once
 * through a shared promise and starts over when rows change while it runs. New prompts wait for
 * that reading, because choosing their folder depends on the folders and the default folder being
 * known. Cloning and importing build on the same saving step and add tags or versions afterwards.
 */
import type { TreeNode } from '#ui/core/treeNodes.ts'
import type { AskAboutVariables } from '#ui/data/environments/foreignVariables.ts'
import type { NewPromptFolder } from '#ui/data/prompts/promptFolders.ts'
import type { NewPrompt } from '#ui/data/prompts/prompts.ts'
import type { PromptsLibraryFolderRow, PromptsLibraryPromptRow } from '#ui/data/schema/schema.ts'
import { defineStore } from 'pinia'
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { onDeleted } from '#ui/core/deletions.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { compareTexts } from '#ui/core/texts/compareNames.ts'
import { folderName } from '#ui/core/texts/folderName.ts'
import { admitItems, describeUseByModel } from '#ui/data/environments/foreignVariables.ts'
import { DEFAULT_ORPHANAGE_FOLDER_ID } from '#ui/data/folders.ts'
import { buildPromptFolderTree, deletePromptsLibraryFolder, ensureBuiltInPromptFolder, fetchPromptFolderRows, savePromptsLibraryFolder, updatePromptsLibraryFolder } from '#ui/data/prompts/promptFolders.ts'
import { deletePromptsLibraryPrompts, fetchPromptsLibraryPrompts, PROMPT_SOURCES, saveNewPromptsLibraryPrompt, updatePromptsLibraryPrompt, upsertPromptByTitle } from '#ui/data/prompts/prompts.ts'
import { promptVersions } from '#ui/data/prompts/promptVersions.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { fetchPromptTagsMap, setPromptTags } from '#ui/data/tags/tags.ts'
import { toDatabaseTimestamp } from '#ui/data/timestamps.ts'
import { readPromptsJson, toNewPrompt, writePromptsFile, writePromptsJson } from './promptsJson.ts'

/**
 * One row of the tree, either a folder or a prompt; `type` tells which of the two kinds of row
 * `data` holds.
 */
export interface PromptsLibraryNode extends TreeNode<PromptsLibraryFolderRow | PromptsLibraryPromptRow> {
  key: string
  type: 'folder' | 'prompt'
  label: string
  /**
   * A folder has a list here even when it is empty; a prompt has none.
   */
  children?: PromptsLibraryNode[]
}

const byTitle = (a: PromptsLibraryPromptRow, b: PromptsLibraryPromptRow) => compareTexts(a.title, b.title)

/** The user's prompts and their folders. What is written through the store shows at once, everywhere. */
export const usePromptsLibraryStore = defineStore('promptsLibraryStore', () => {
  const settings = useSettingsStore()
  // Both collections are shallow, so they must be replaced and not changed in place: a push or a
  // set would not refresh the screen, and readRows would not notice it either.
  const folders = shallowRef<readonly PromptsLibraryFolderRow[]>([])
  const prompts = shallowRef<ReadonlyMap<string, PromptsLibraryPromptRow>>(new Map())
  const defaultFolderId = ref<string | null>(null)
  const isLoading = ref(false)
  const hasFailed = ref(false)
  const bulkInstallPendingPromptIds = ref<readonly string[]>([])
  // The reading that is under way or done. It is undefined before the first one, after a failed
  // one and at the start of a reload.
  let loaded: Promise<void> | undefined

  // Prompts can be deleted outside this store, too.
  onScopeDispose(onDeleted('prompt', (ids) => {
    // deletePrompts does not touch the map itself, so this listener is what takes deleted prompts
    // out of it.
    const gone = new Set(ids)
    prompts.value = new Map([...prompts.value].filter(([id]) => !gone.has(id)))
  }))

  async function readRows(): Promise<void> {
    // Keeps the identity of both collections. Since each change puts a new map or array in place,
    // comparing references after the reading is enough to notice one.
    const before = [prompts.value, folders.value]
    // Reading the prompts may make the folder for those without one.
    const rows = (await fetchPromptsLibraryPrompts()).unwrap()
    const folderRows = await fetchPromptFolderRows()
    // The rows may lack a change that was made meanwhile: read again.
    if (prompts.value !== before[0] || folders.value !== before[1])
      return readRows()
    // A Map keeps the order of insertion, so walking through it after a reading gives the prompts
    // by title.
    prompts.value = new Map(rows.sort(byTitle).map(row => [row.id, row]))
    folders.value = folderRows
  }

  async function readLibrary(): Promise<void> {
    isLoading.value = true
    try {
      await readRows()
      // Comes after readRows, because the stored id is checked against the folders that were just
      // read.
      const stored = await settings.findSetting<string | null>(SETTINGS_KEYS.DEFAULTS.PROMPT_FOLDER_ID, null)
      // The id of a folder that is gone counts as no default. Only the value in memory becomes
      // null; the setting stays as stored.
      defaultFolderId.value = folders.value.some(({ id }) => id === stored) ? stored : null
      hasFailed.value = false
    }
    finally {
      isLoading.value = false
    }
  }

  /** Reads the library once. A failed reading is tried again by the next call. */
  function ensureLoaded(): Promise<void> {
    // Callers that come while a reading runs get the same promise. It resolves even after a
    // failure, so whoever awaits it has to look at hasFailed to know how it went.
    return loaded ??= readLibrary().catch((error) => {
      // Without this the failed reading would be kept, and no later call would try again.
      loaded = undefined
      hasFailed.value = true
      logError('Failed to load the prompts library', error)
    })
  }

  /** For rows that were written without this store. */
  function reload(): Promise<void> {
    // Forgetting the promise is what makes ensureLoaded read again; the rows read before stay
    // visible until the new ones are there.
    loaded = undefined
    return ensureLoaded()
  }

  function putPrompts(rows: readonly PromptsLibraryPromptRow[]): void {
    // A later entry wins over an earlier one with the same id but keeps its place, and new ids go
    // to the end. A changed title can therefore break the order by title, which is why the tree
    // sorts again.
    prompts.value = new Map([...prompts.value, ...rows.map(row => [row.id, row] as const)])
  }

  function putFolder(row: PromptsLibraryFolderRow): void {
    const isKnown = folders.value.some(({ id }) => id === row.id)
    // A known folder keeps its place, a new one goes to the front: with folders A and B, putting B
    // gives A, B' and putting C gives C, A, B.
    folders.value = isKnown ? folders.value.map(folder => folder.id === row.id ? row : folder) : [row, ...folders.value]
  }

  // Takes a write that has already begun and shows its row once it succeeded. The result is passed
  // on unchanged, so callers still see the error.
  async function thenPut(written: Promise<Result<PromptsLibraryPromptRow>>): Promise<Result<PromptsLibraryPromptRow>> {
    const result = await written
    if (result.isOk)
      putPrompts([result.value])
    return result
  }

  async function thenPutFolder(written: Promise<Result<PromptsLibraryFolderRow>>): Promise<Result<PromptsLibraryFolderRow>> {
    const result = await written
    if (result.isOk)
      putFolder(result.value)
    return result
  }

  /** Makes "Misc" and the folder of the default prompts when a prompt is to go there. What was begun in a folder that is gone comes into "Misc". */
  async function readyFolder(folderId: string | null | undefined): Promise<string> {
    // An empty string counts as no folder here, just like null.
    const id = folderId || defaultFolderId.value || DEFAULT_ORPHANAGE_FOLDER_ID
    // A function and not a value, because the folders are read anew before it is asked a second
    // time.
    const isThere = () => folders.value.some(folder => folder.id === id)
    if (!isThere()) {
      await ensureBuiltInPromptFolder(id)
      // Read again, so that a folder made just now is known to isThere and appears in the tree.
      folders.value = await fetchPromptFolderRows()
    }
    // Calls itself at most once. A folder "x" that is still missing leads to a second call with
    // the orphanage id, and that id is returned whether or not it is found.
    return isThere() || id === DEFAULT_ORPHANAGE_FOLDER_ID ? id : readyFolder(DEFAULT_ORPHANAGE_FOLDER_ID)
  }

  /** Prompts without a folder go to the default one. */
  function savePrompts(rows: NewPrompt[]): Promise<Result<PromptsLibraryPromptRow[]>> {
    // The unwrap calls inside throw on failure, and Result.from turns that into a failed result
    // for the caller.
    return Result.from(async () => {
      // readyFolder looks at the folders and the default folder, which are unknown before the
      // first reading.
      await ensureLoaded()
      const placed: NewPrompt[] = []
      // One after the other on purpose: the first row may cause its folder to be made, and the
      // next row then finds it. Run side by side, both would find it missing.
      for (const row of rows)
        placed.push({ ...row, folderId: await readyFolder(row.folderId) })
      const saved = (await saveNewPromptsLibraryPrompt(placed)).unwrap()
      putPrompts(saved)
      return saved
    })
  }

  const tree = computed<PromptsLibraryNode[]>(() => {
    // Sorting before grouping leaves each group in order of title. A prompt whose folder is not
    // among the folders lands in a group that nobody asks for and does not appear in the tree.
    const byFolder = Map.groupBy([...prompts.value.values()].sort(byTitle), ({ folderId }) => folderId)
    // Goes down through the subfolders. childrenFolders is taken off, so `data` holds the folder
    // without its nested ones.
    const nodesOf = (nodes: ReturnType<typeof buildPromptFolderTree>): PromptsLibraryNode[] => nodes.map(({ childrenFolders, ...folder }) => ({
      key: folder.id,
      type: 'folder',
      label: folderName(folder),
      data: folder,
      children: [
        ...nodesOf(childrenFolders),
        ...(byFolder.get(folder.id) ?? []).map(prompt => ({ key: prompt.id, type: 'prompt' as const, label: prompt.title, data: prompt })),
      ],
    }))
    return nodesOf(buildPromptFolderTree(folders.value))
  })

  return {
    /** Folders with their subfolders, then their prompts by title. */
    tree,
    folders,
    /** By id. */
    prompts,
    expandedKeys: computed(() => Object.fromEntries(folders.value.map(({ id, isExpanded }) => [id, isExpanded]))),
    isLoading,
    /** The last reading failed; the prompts read before are still there. */
    hasFailed,
    ensureLoaded,
    reload,

    savePrompts,
    updatePrompt: (id: string, changes: Partial<NewPrompt>) => thenPut(updatePromptsLibraryPrompt(id, changes)),
    movePrompt: (id: string, folderId: string) => thenPut(updatePromptsLibraryPrompt(id, { folderId })),
    /** Changes only what is shown, for data functions that write the row themselves. */
    patchPrompt(id: string, changes: Partial<PromptsLibraryPromptRow>): void {
      // An unknown id is ignored; putting the changes alone would add a row that lacks most of its
      // fields.
      const known = prompts.value.get(id)
      if (known)
        putPrompts([{ ...known, ...changes }])
    },
    async upsertPromptByName({ folderId, ...prompt }: Pick<NewPrompt, 'title' | 'text' | 'folderId' | 'isBookmarked'>) {
      // Needed before readyFolder, as in savePrompts.
      await ensureLoaded()
      return thenPut(upsertPromptByTitle({ ...prompt, folderId: await readyFolder(folderId) }))
    },
    // The updatedAt already held is sent along, so that using a prompt does not count as changing
    // it.
    updatePromptUsage: (id: string) =>
      thenPut(updatePromptsLibraryPrompt(id, { lastUsedAt: toDatabaseTimestamp(new Date()), updatedAt: prompts.value.get(id)?.updatedAt })),
    /** The copy begins without versions, as the text that is shown now. */
    clonePrompt(id: string): Promise<Result<PromptsLibraryPromptRow>> {
      return Result.from(async () => {
        const source = prompts.value.get(id)
        if (!source)
          throw new Error('Failed to find prompt library prompt')
        // Only these fields are carried over; the bookmark and the time of last use stay with the
        // source.
        const { title, text, folderId, extras } = source
        // Goes through savePrompts, so a copy whose folder has vanished is placed like any new
        // prompt. One row went in, hence the first of the list.
        const copy = (await savePrompts([{ title: t('promptsLibrary.copyName', { name: title }), text, folderId, extras, source: PROMPT_SOURCES.CUSTOM }]))
          .unwrap()[0]!
        // Tags are not part of the prompt row and have to be fetched and set for the new id.
        const tags = (await fetchPromptTagsMap()).unwrap().get(id) ?? []
        if (tags.length > 0)
          await Result.orThrow(setPromptTags(copy.id, tags))
        return copy
      })
    },
    async deletePrompts(ids: string[]): Promise<Result<PromptsLibraryPromptRow[]>> {
      const deleted = await deletePromptsLibraryPrompts(ids)
      if (deleted.isErr)
        return deleted
      // A deletion that succeeded but removed nothing is reported as a failure.
      if (!deleted.value.length)
        return Result.err(new Error('Failed to delete prompts'))
      return deleted
    },

    saveFolder: (folder: NewPromptFolder) => thenPutFolder(savePromptsLibraryFolder(folder)),
    updateFolder: (id: string, changes: Partial<NewPromptFolder>) => thenPutFolder(updatePromptsLibraryFolder(id, changes)),
    /** Without a parent, the folder goes to the top level. */
    moveFolder: (id: string, parentId: string | null) => thenPutFolder(updatePromptsLibraryFolder(id, { folderParentId: parentId })),
    /** Also deletes its subfolders and all their prompts. */
    async deleteFolder(id: string) {
      const deleted = await deletePromptsLibraryFolder(id)
      if (deleted.isOk) {
        const { folderIds } = deleted.value
        // The result names the folders that are gone, subfolders included, so the whole branch
        // disappears in one step.
        folders.value = folders.value.filter(folder => !folderIds.includes(folder.id))
        // Otherwise new prompts would still be aimed at a folder that no longer exists.
        if (defaultFolderId.value && folderIds.includes(defaultFolderId.value))
          defaultFolderId.value = null
      }
      return deleted
    },
    /** Where new prompts go; "Misc" without one. */
    defaultFolderId,
    async setDefaultFolder(id: string | null) {
      const saved = await settings.setSetting(SETTINGS_KEYS.DEFAULTS.PROMPT_FOLDER_ID, id, false)
      // Changed in memory only once the setting is stored, so both agree after a failure.
      if (saved.isOk)
        defaultFolderId.value = id
      return saved
    },

    /** From the clipboard or a file: the text of `promptsAsJson`, or any list of records with title and text. */
    importPromptsFromClipboard(
      folderId: string,
      text: string,
      ask: AskAboutVariables,
    ): Promise<Result<{ folder?: string, prompts: PromptsLibraryPromptRow[] }>> {
      return Result.from(async () => {
        const read = readPromptsJson(text)
        if (!read) {
          logWarn('The text to import is no list of prompts')
          throw new Error('Invalid JSON')
        }
        const admitted = await admitItems(read, ({ title }, variables) => describeUseByModel({ name: title }, variables), ask)
        // Each item is split into prompt, tags and versions. The prompt already has its id here,
        // which the tags below refer to.
        const incoming = admitted.map(toNewPrompt)
        // The chosen folder and the custom source override whatever the text said. Prompts are
        // saved before the versions and tags that belong to them.
        const saved = (await savePrompts(incoming.map(({ prompt }) => ({ ...prompt, folderId, source: PROMPT_SOURCES.CUSTOM })))).unwrap()
        try {
          for (const { prompt, tags, versions } of incoming) {
            if (versions.length > 0)
              await promptVersions.insertRows(versions)
            if (tags.length > 0)
              await Result.orThrow(setPromptTags(prompt.id, tags))
          }
        }
        catch (error) {
          // Versions or tags failed after the prompts were saved: the prompts are taken back and
          // the error goes on to the caller, so the import does not count as half done.
          await deletePromptsLibraryPrompts(saved.map(({ id }) => id))
          throw error
        }
        // If the chosen folder was missing and the prompts went elsewhere, none is found and the
        // result carries no folder name.
        const folder = folders.value.find(({ id }) => id === folderId)
        return { folder: folder && folderName(folder), prompts: saved }
      })
    },
    // Follows the order of the ids and skips those that are not in the map.
    promptsAsJson: (ids: readonly string[]): string => writePromptsJson(ids.flatMap(id => prompts.value.get(id) ?? [])),
    promptsAsFile: (ids: readonly string[]): Promise<Result<string>> => Result.from(() => writePromptsFile(ids.flatMap(id => prompts.value.get(id) ?? []))),

    /** Prompts of the discover page that wait to be installed. */
    bulkInstallPendingPromptIds,
    isBulkInstallingDiscoverPrompts: computed(() => bulkInstallPendingPromptIds.value.length > 0),
  }
})
