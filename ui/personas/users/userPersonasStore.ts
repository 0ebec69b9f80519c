/*
 * Keeps the list of user personas and the id of the default one in memory, as a copy of the
 * database. Writes go to the database first and are followed by a new reading, so the list is
 * replaced as a whole and not patched. Readings wait for one another, which keeps an older result
 * from covering a newer one. When personas are deleted, the store also clears them from the splits
 * of the active conversation.
 */
import type { Result } from '#ui/core/result.ts'
import type { UserPersonaRow } from '#ui/data/schema/schema.ts'
import { defineStore } from 'pinia'
import { onScopeDispose, ref, shallowRef } from 'vue'
import { createOrder } from '#shared/createOrder.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { logError } from '#ui/core/log/log.ts'
import { addUserPersona, addUserPersonaMemory, addUserPersonaVersion, deleteUserPersonaRecords, deleteUserPersonaVersion, listUserPersonas, moveUserPersonaRecords, setActiveUserPersonaVersion, updateUserPersonaVersion } from '#ui/data/personas/userPersonas.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'

const DEFAULT_KEY = SETTINGS_KEYS.CONVERSATION.DEFAULT_USER_PERSONA_ID

/** Who the user can be in a chat, each in its version in force. What is written through the store shows everywhere at once. */
export const useUserPersonasStore = defineStore('userPersonasStore', () => {
  const settings = useSettingsStore()
  const userPersonas = shallowRef<readonly UserPersonaRow[]>([])
  const defaultUserPersonaId = ref<string | null>(null)
  const isLoaded = ref(false)
  const findLoaded = (id: string) => userPersonas.value.find(persona => persona.id === id)

  // The setting is written first, so a failed write leaves the old default in force.
  async function setDefaultUserPersona(id: string | null): Promise<Result<unknown>> {
    const saved = await settings.setSetting(DEFAULT_KEY, id, false)
    if (saved.isOk)
      defaultUserPersonaId.value = id
    return saved
  }

  /** A failed reading keeps the list, which would otherwise look as if all had been deleted. */
  async function read(): Promise<boolean> {
    const [rows, defaultId] = await Promise.all([listUserPersonas(), settings.findSetting(DEFAULT_KEY, null)])
    // After a failed reading this is false even if a list is still there, so the next `load` tries
    // again.
    isLoaded.value = rows.isOk
    if (rows.isErr) {
      logError('Failed to read the user personas', rows.error)
      return false
    }
    userPersonas.value = rows.value
    defaultUserPersonaId.value = defaultId
    // A default that is no longer in the list is removed from the settings too. This has to come
    // after the new list is set, because `findLoaded` looks there.
    if (defaultId && !findLoaded(defaultId))
      await setDefaultUserPersona(null)
    return true
  }

  /** Reads one after the other, so that the newest rows stay. */
  const inTurn = createOrder()
  const reload = () => inTurn(read)
  /** Reads the user personas once. Answers whether they are loaded. */
  const load = () => inTurn(() => isLoaded.value || read())

  // Wraps a write so that its caller finds the new state in the list once the promise resolves. A
  // failed write is handed back without a reading.
  const thenReload = <Args extends unknown[], T>(write: (...args: Args) => Promise<Result<T>>) => async (...args: Args): Promise<Result<T>> => {
    const written = await write(...args)
    if (written.isOk)
      await reload()
    return written
  }

  // Deleting is not wrapped in `thenReload`, because this handler reads the list again. It does so
  // before it empties the splits, so the deleted persona is already gone from the list when their
  // choice becomes null.
  onScopeDispose(onDeleted('userPersona', async (ids) => {
    await reload()
    const holders = useActiveTextConversationSession().availableSplits.filter(({ userPersonaInfo }) => userPersonaInfo && ids.includes(userPersonaInfo.id))
    await Promise.all(holders.map(({ id }) => useSplitChoices(id).load('userPersonaInfo', null)))
  }))

  return {
    /** By name. */
    userPersonas,
    /** The user persona of new chats. */
    defaultUserPersonaId,
    isLoaded,
    load,
    findLoaded,
    // An id that is missing from a loaded list causes one more reading, as its row may have been
    // written past this store.
    async findUserPersonaById(id: string): Promise<UserPersonaRow | undefined> {
      await load()
      if (!findLoaded(id))
        await reload()
      return findLoaded(id)
    },
    setDefaultUserPersona,
    addUserPersona: thenReload(addUserPersona),
    moveUserPersonas: thenReload(moveUserPersonaRecords),
    deleteUserPersonas: deleteUserPersonaRecords,
    addMemory: thenReload(addUserPersonaMemory),
    addVersion: thenReload(addUserPersonaVersion),
    updateVersion: thenReload(updateUserPersonaVersion),
    deleteVersion: thenReload(deleteUserPersonaVersion),
    setActiveVersion: thenReload(setActiveUserPersonaVersion),
  }
})
