import type { RegistryPersona } from '#registries/personas.ts'
import type { Result } from '#ui/core/result.ts'
import type { NewPersona } from '#ui/data/personas/personas.ts'
import type { PersonaRow } from '#ui/data/schema/schema.ts'
import { defineStore } from 'pinia'
import { onScopeDispose, ref, shallowRef } from 'vue'
import { shareRun } from '#shared/shareRun.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { logError } from '#ui/core/log/log.ts'
import { addPersona, clonePersonaRecord, deletePersonaRecords, installRegistryPersonas, listPersonas, movePersonaRecords, updatePersonaRecord } from '#ui/data/personas/personas.ts'
import { invalidateTagFilters } from '#ui/kit/search/tagSource.ts'
import { usePersonaFoldersStore } from './personaFoldersStore.ts'

/** The personas that can answer, as they are edited. Chats take the version in force: `resolvePersonaVersion`. */
export const usePersonasStore = defineStore('personasStore', () => {
  const foldersStore = usePersonaFoldersStore()
  const personas = shallowRef<readonly PersonaRow[]>([])
  const isLoaded = ref(false)

  /** Also for rows that were written without this store. A failed reading keeps the list. Answers whether it could be read. */
  async function forceLoadPersonas(): Promise<boolean> {
    const before = personas.value
    const rows = await listPersonas()
    isLoaded.value = rows.isOk
    if (rows.isErr) {
      logError('personasStore: forceLoadPersonas', rows.error)
      return false
    }
    // The rows may lack a change that was made meanwhile: read again.
    if (personas.value !== before)
      return forceLoadPersonas()
    personas.value = rows.value
    return true
  }

  const loadOnce = shareRun(forceLoadPersonas)
  /** Reads the personas once; after a failure, the next call tries again. */
  const loadPersonas = async (): Promise<boolean> => isLoaded.value || await loadOnce()

  // Personas can be deleted outside this store, too.
  onScopeDispose(onDeleted('persona', forceLoadPersonas))

  async function thenReload<T>(written: Promise<Result<T>>): Promise<Result<T>> {
    const result = await written
    if (result.isOk) {
      await forceLoadPersonas()
      // The folder "Misc" may have been made for these personas.
      if (personas.value.some(({ folderId }) => folderId && !foldersStore.findFolder(folderId)))
        await foldersStore.loadFolders()
    }
    return result
  }

  /** Reading thousands again takes seconds, and only a new name changes their order. */
  async function updatePersona(id: string, changes: Partial<NewPersona>): Promise<Result<PersonaRow>> {
    const written = await updatePersonaRecord(id, changes)
    const isKnown = (known: PersonaRow) => written.isOk && known.id === id && known.name === written.value.name
    if (!personas.value.some(isKnown))
      return thenReload(Promise.resolve(written))
    personas.value = personas.value.map(known => isKnown(known) ? written.unwrap() : known)
    return written
  }

  return {
    /** By name. */
    personas,
    isLoaded,
    loadPersonas,
    forceLoadPersonas,
    savePersona: (persona: NewPersona) => thenReload(addPersona(persona)),
    updatePersona,
    deletePersonas: deletePersonaRecords,
    bulkMovePersonas: (ids: string[], folderId: string) => thenReload(movePersonaRecords(ids, folderId)),
    async clonePersona(persona: PersonaRow) {
      const clone = await thenReload(clonePersonaRecord(persona))
      invalidateTagFilters()
      return clone
    },
    installPersonas: (entries: readonly RegistryPersona[], folderId?: string | null) => thenReload(installRegistryPersonas(entries, folderId)),
  }
})
