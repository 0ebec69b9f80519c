/*
 * Makes new live contexts out of existing ones: a copy of one of the user's rows, or rows for the
 * ready-made entries of the registry. Both ways read the names in use before they insert, the copy
 * to find a free name and the import to skip names that are taken.
 */
import type { RegistryLiveContext } from '#registries/liveContexts.ts'
import type { LiveContextRow } from '#ui/data/schema/schema.ts'
import type { NewLiveContext } from '#ui/data/tools/liveContexts.ts'
import { Result } from '#ui/core/result.ts'
import { DEFAULT_LIVE_CONTEXT_OOTB_FOLDER_ID } from '#ui/data/folders.ts'
import { fetchLiveContexts, findLiveContextsByIds, insertLiveContexts } from '#ui/data/tools/liveContexts.ts'
import { liveContextFolders } from '#ui/data/tools/toolboxFolders.ts'
import { makeUniqueName } from '#ui/data/tools/uniqueName.ts'
import { fetchLiveContextsRegistry } from './liveContextsRegistry.ts'
import { guessToolCategory, toolCategoryIcon } from './toolCategories.ts'

/** The copy has a name of its own, and is no longer marked as built in. */
export function cloneLiveContext(id: string): Promise<Result<LiveContextRow>> {
  return Result.from(async () => {
    const [source] = (await findLiveContextsByIds([id])).unwrap()
    if (!source)
      throw new Error('Failed to find liveContext')
    const names = (await fetchLiveContexts()).unwrap().map(({ name }) => name)
    // The copy must not carry the id and creation time of its source.
    const { id: _, createdAt: __, extras, ...values } = source
    // Only the type is dropped from the extras: { type: 'ootb', mode: 'pull' } becomes { mode:
    // 'pull' }. Extras that are null give an empty object.
    const { type: ___, ...own } = extras ?? {}
    const [copy] = (await insertLiveContexts([{ ...values, name: makeUniqueName(source.name, names), extras: own }])).unwrap()
    return copy!
  })
}

/** The row of a live context that is offered ready-made. */
export function rowOfBuiltIn({ name, type, notes, prompt, payload, extras, tags = extras?.tags as string[] | undefined }: RegistryLiveContext): NewLiveContext {
  // Tags of the entry itself win over those in its extras. The type comes after the spread, so the
  // extras of an entry cannot replace 'ootb'.
  return {
    name,
    type,
    notes: notes ?? null,
    prompt: prompt ?? null,
    payload,
    colorIcon: { name: toolCategoryIcon(guessToolCategory({ name, notes, tags })) },
    folderId: DEFAULT_LIVE_CONTEXT_OOTB_FOLDER_ID,
    extras: { ...extras, type: 'ootb', tags },
  }
}

/** Live contexts whose name is taken are ignored. */
export function importOOTBLiveContexts(): Promise<Result<{ liveContexts: LiveContextRow[], ignoredCount: number }>> {
  return Result.from(async () => {
    const { liveContexts: entries } = await fetchLiveContextsRegistry()
    // The new rows point to a default folder, so the default folders are ensured before the
    // insert.
    await Result.orThrow(liveContextFolders.ensureDefaults())
    const names = new Set((await fetchLiveContexts()).unwrap(rows => rows.map(({ name }) => name), () => []))
    // add returns the set, which is truthy, so a name is noted as it passes and its second entry
    // is dropped too. With A taken, the entries A, B and B insert one B and count two as ignored.
    const missing = entries.filter(({ name }) => !names.has(name) && names.add(name))
    const liveContexts = (await insertLiveContexts(missing.map(rowOfBuiltIn))).unwrap()
    return { liveContexts, ignoredCount: entries.length - liveContexts.length }
  })
}
