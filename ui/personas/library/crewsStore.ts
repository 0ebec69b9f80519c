import type { NewCrewFolder } from '#ui/data/personas/crewFolders.ts'
import type { CrewChanges, CrewRecord } from '#ui/data/personas/crews.ts'
import type { CrewFolderRow, CrewPersonaRow } from '#ui/data/schema/schema.ts'
import { defineStore } from 'pinia'
import { onScopeDispose, ref, shallowRef } from 'vue'
import { shareRun } from '#shared/shareRun.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { deleteCrewFolder, fetchCrewFolders, saveCrewFolder, updateCrewFolder } from '#ui/data/personas/crewFolders.ts'
import { addPersonaToCrew, createCrew, deleteCrews, fetchCrews, moveCrews, orderCrewMembers, removePersonaFromCrew, setMembersRespond, updateCrew } from '#ui/data/personas/crews.ts'

/** Personas that answer together, and the folders they are filed in. */
export const useCrewsStore = defineStore('crewsStore', () => {
  const crews = shallowRef<readonly CrewRecord[]>([])
  const folders = shallowRef<readonly CrewFolderRow[]>([])
  const isLoaded = ref(false)

  /** A failed reading keeps the list. Answers whether it could be read. */
  async function forceLoadCrews(): Promise<boolean> {
    const before = crews.value
    const read = Result.all([await fetchCrews(), await fetchCrewFolders()])
    isLoaded.value = read.isOk
    if (read.isErr) {
      logError('crewsStore: forceLoadCrews', read.error)
      return false
    }
    // The rows may lack a change that was made meanwhile: read again.
    if (crews.value !== before) {
      return forceLoadCrews()
    }[crews.value, folders.value] = read.value
    return true
  }

  const loadOnce = shareRun(forceLoadCrews)
  /** Reads the crews once; after a failure, the next call tries again. */
  const loadCrews = async (): Promise<boolean> => isLoaded.value || await loadOnce()

  // A deleted persona has left its crews.
  for (const kind of ['crew', 'persona'] as const)
    onScopeDispose(onDeleted(kind, () => isLoaded.value && forceLoadCrews()))

  async function thenReload<T>(written: Promise<Result<T>>): Promise<Result<T>> {
    const result = await written
    if (result.isOk)
      await forceLoadCrews()
    return result
  }

  const findCrewById = (id: string) => crews.value.find(crew => crew.id === id)

  function show(id: string, change: (crew: CrewRecord) => Partial<CrewRecord>): void {
    crews.value = crews.value.map(crew => crew.id === id ? { ...crew, ...change(crew) } : crew)
  }

  /** Shows the change at once and takes it back when it cannot be stored. */
  async function changeCrew(id: string, changes: CrewChanges) {
    const before = findCrewById(id)
    show(id, () => changes)
    const written = await updateCrew(id, changes)
    if (written.isErr && before) {
      const isStill = (key: string, crew: CrewRecord) => crew[key as keyof CrewChanges] === changes[key as keyof CrewChanges]
      show(id, crew => Object.fromEntries(Object.keys(changes).filter(key => isStill(key, crew)).map(key => [key, before[key as keyof CrewChanges]])))
    }
    return written
  }

  /** Shows at once which members answer when nobody is mentioned. */
  async function setShouldRespond(crewId: string, chosen: readonly CrewPersonaRow[], shouldRespond: boolean): Promise<Result<void>> {
    const ids = chosen.filter(member => member.shouldRespond !== shouldRespond).map(({ id }) => id)
    const showAs = (value: boolean) =>
      show(crewId, ({ personas }) => ({ personas: personas.map(member => ids.includes(member.id) ? { ...member, shouldRespond: value } : member) }))
    showAs(shouldRespond)
    const written = await setMembersRespond(ids, shouldRespond)
    if (written.isErr)
      showAs(!shouldRespond)
    return written
  }

  return {
    /** By name. */
    crews,
    /** The newest one first. */
    folders,
    isLoaded,
    loadCrews,
    findCrewById,
    createCrew: (crew: Parameters<typeof createCrew>[0]) => thenReload(createCrew(crew)),
    updateCrew: changeCrew,
    moveCrewsToFolder: (ids: string[], folderId: string) => thenReload(moveCrews(ids, folderId)),
    deleteCrews,
    addPersonaToCrew: (crewId: string, personaId: string) => thenReload(addPersonaToCrew(crewId, personaId)),
    removePersonaFromCrew: (memberId: string) => thenReload(removePersonaFromCrew(memberId)),
    reorderCrewPersonas: (memberIds: string[]) => thenReload(orderCrewMembers(memberIds)),
    setShouldRespond,

    saveFolder: (folder: NewCrewFolder) => thenReload(saveCrewFolder(folder)),
    updateFolder: (id: string, changes: Partial<NewCrewFolder>) => thenReload(updateCrewFolder(id, changes)),
    /** Also deletes its crews. */
    deleteFolder: (id: string) => thenReload(deleteCrewFolder(id)),
  }
})
