import { defineStore } from 'pinia'
import { shallowRef } from 'vue'
import { z } from 'zod'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { fetchSettingAsJson, saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'

const SETTING_KEY = SETTINGS_KEYS.SIDEBAR_CONVERSATIONS
/** More than are shown: some are archived later, and a new chat that stayed empty is never stored. */
const MAX_REMEMBERED = 30

const listsSchema = z.object({
  pinnedIds: z.array(z.string()).catch([]),
  recentIds: z.array(z.string()).catch([]),
  lastOpenedId: z.string().optional().catch(undefined),
})
type Lists = z.infer<typeof listsSchema>

/** Which conversations the user pinned and opened last, kept in the workspace. */
export const useSidebarConversationsStore = defineStore('sidebarConversationsStore', () => {
  const settings = useSettingsStore()
  const lists = shallowRef<Lists>({ pinnedIds: [], recentIds: [] })
  let loading: Promise<void> | undefined

  async function load(): Promise<void> {
    const stored = await fetchSettingAsJson(SETTING_KEY)
    if (stored.isOk)
      lists.value = listsSchema.catch({ pinnedIds: [], recentIds: [] }).parse(stored.value)
    else
      loading = undefined
  }

  const ensureLoaded = (): Promise<void> => loading ??= load()

  async function change(changes: (current: Lists) => Partial<Lists>, isChosen = false): Promise<void> {
    await ensureLoaded()
    lists.value = { ...lists.value, ...changes(lists.value) }
    // Lists that could not be read are not replaced, but read again next time.
    if (!loading)
      return
    // Only what the user has chosen is worth a word when it cannot be stored.
    await (isChosen ? settings.setSettingAsJson(SETTING_KEY, lists.value, false) : saveSettingValueByKey(SETTING_KEY, JSON.stringify(lists.value)))
  }

  return {
    lists,
    ensureLoaded,
    isPinned: (id: string) => lists.value.pinnedIds.includes(id),
    togglePinned: (id: string) => change(({ pinnedIds }) => ({
      pinnedIds: pinnedIds.includes(id) ? pinnedIds.filter(other => other !== id) : [...pinnedIds, id],
    }), true),
    noteOpened: (id: string) => change(({ recentIds }) => ({
      lastOpenedId: id,
      recentIds: [id, ...recentIds.filter(other => other !== id)].slice(0, MAX_REMEMBERED),
    })),
    forget: (ids: readonly string[]) => change(({ pinnedIds, recentIds, lastOpenedId }) => ({
      pinnedIds: pinnedIds.filter(id => !ids.includes(id)),
      recentIds: recentIds.filter(id => !ids.includes(id)),
      lastOpenedId: lastOpenedId && ids.includes(lastOpenedId) ? undefined : lastOpenedId,
    })),
  }
})
