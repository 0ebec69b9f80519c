/*
 * Brings ready-made prompts into the library, either as a whole into the default folder or one by
 * one as the user's own. The catalogue is checked against a schema, and its entries get a category
 * and an icon as they are fetched. Both ways turn an entry into a row, store it and only then tag
 * it, since tagging needs the stored row's id. During a bulk install the store's pending list
 * holds the titles still to come.
 */
import type { RegistryPrompt } from '#registries/prompts.ts'
import type { PromptsLibraryPromptRow } from '#ui/data/schema/schema.ts'
import { z } from 'zod'
import { installOneByOne } from '#ui/core/background/installOneByOne.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { DEFAULT_OOTB_FOLDER_ID } from '#ui/data/folders.ts'
import { ensureBuiltInPromptFolder } from '#ui/data/prompts/promptFolders.ts'
import { PROMPT_SOURCES, savePromptsWithFirstVersion } from '#ui/data/prompts/prompts.ts'
import { createRegistry } from '#ui/data/readyMade/registry.ts'
import { setPromptTags } from '#ui/data/tags/tags.ts'
import { invalidateTagFilters } from '#ui/kit/search/tagSource.ts'
import { usePromptStudioNotifications } from '../notifications.ts'
import { normalizeRegistryPrompt } from './promptCategories.ts'
import { usePromptsLibraryStore } from './promptsLibraryStore.ts'

/**
 * The annotation ties the schema to the type: if what it parses no longer fits RegistryPrompt,
 * this fails to compile.
 */
const registryPrompt: z.ZodType<RegistryPrompt> = z.object({
  act: z.string(),
  prompt: z.string(),
  tags: z.string().array().optional(),
  category: z.string().optional(),
  colorIcon: z.object({ name: z.string(), color: z.string().optional() }).optional(),
})

const registry = createRegistry({
  name: 'prompts',
  schema: registryPrompt.array(),
  // The type import at the top is erased, so this module loads the list itself only when this
  // function runs.
  bundled: async () => (await import('#registries/prompts.ts')).builtInPrompts,
})

export const isLoadingPrompts = registry.isLoading
export const fetchPromptsRegistry = async () => (await registry.fetch()).map(normalizeRegistryPrompt)

const rowOf = ({ act, prompt, colorIcon }: RegistryPrompt) => ({ title: act, text: prompt, extras: colorIcon && { colorIcon } })

/** When the tags cannot be stored, the prompts stay. */
async function tagAll(saved: readonly PromptsLibraryPromptRow[], entries: readonly RegistryPrompt[]): Promise<void> {
  // Rows and entries are paired by position, so both lists need the same order and length. A
  // failure is logged and the loop goes on with the next prompt.
  for (const [index, { id }] of saved.entries())
    (await setPromptTags(id, entries[index]!.tags ?? [])).unwrap(tags => tags, error => logError('Failed to tag a prompt', error))
  invalidateTagFilters()
}

/** Puts them all into "Default Prompts", also those that are there already. All or none are stored. */
export function importOOTBPrompts(entries: readonly RegistryPrompt[]): Promise<Result<PromptsLibraryPromptRow[]>> {
  return Result.from(async () => {
    // The folder has to be there before rows are stored that refer to it.
    await ensureBuiltInPromptFolder(DEFAULT_OOTB_FOLDER_ID)
    const rows = entries.map(entry => ({ ...rowOf(entry), folderId: DEFAULT_OOTB_FOLDER_ID, source: PROMPT_SOURCES.OOTB }))
    const saved = await savePromptsWithFirstVersion(rows, 'Initial imported default version')
    if (saved.isErr) {
      logError('Failed to import OOTB prompts', saved.error)
      // Thrown inside Result.from, this reaches the caller as a failed Result. The cause itself
      // goes only to the log.
      throw new Error('Failed to import OOTB prompts')
    }
    await tagAll(saved.value, entries)
    return saved.value
  })
}

/** The command "Import Default Prompts". */
export async function importDefaultPrompts(): Promise<void> {
  const { importSuccess, importError } = usePromptStudioNotifications()
  // unwrap throws when the import failed, and the outer Result.from catches that as well as a
  // failed fetch, so one check covers both.
  const imported = await Result.from(async () => (await importOOTBPrompts(await fetchPromptsRegistry())).unwrap())
  if (imported.isErr)
    return importError()
  // The import writes to the database without going through the store, which has to read again to
  // show the new prompts.
  await usePromptsLibraryStore().reload()
  importSuccess(imported.value.length)
}

/** A prompt of the discover page becomes one of the user's own. */
export function installRegistryPrompt(entry: RegistryPrompt, folderId?: string | null): Promise<Result<PromptsLibraryPromptRow>> {
  return Result.from(async () => {
    const { title, text, extras } = rowOf(entry)
    const saved = (await usePromptsLibraryStore().savePrompts([{ title, text, extras, folderId, source: PROMPT_SOURCES.CUSTOM }])).unwrap()
    await tagAll(saved, [entry])
    return saved[0]!
  })
}

/** Installs the prompts one after the other: when the user stops, those that are installed stay. */
export async function installRegistryPrompts(entries: readonly RegistryPrompt[], folderId?: string | null): Promise<{ installed: number, failed: number }> {
  const store = usePromptsLibraryStore()
  store.bulkInstallPendingPromptIds = entries.map(({ act }) => act)
  try {
    return await installOneByOne({
      title: t('promptsLibrary.installing'),
      items: entries,
      nameOf: ({ act }) => act,
      async install(entry) {
        const installed = await installRegistryPrompt(entry, folderId)
        // Drops the front title whether or not the install succeeded, so the list goes from A, B
        // to B to empty. This relies on the items being handled in order.
        store.bulkInstallPendingPromptIds = store.bulkInstallPendingPromptIds.slice(1)
        return installed
      },
    })
  }
  finally {
    // Stopping early or an error would leave titles behind, and the install would go on looking
    // unfinished.
    store.bulkInstallPendingPromptIds = []
  }
}
