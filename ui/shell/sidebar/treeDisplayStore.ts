/*
 * Keeps the display settings of the conversation tree as one object under a single settings key.
 * Stored values pass through a schema that replaces an unusable field by its default, so readers
 * get a complete object. A change is merged into what is shown, and saved only after a successful
 * read.
 */
import { defineStore } from 'pinia'
import { ref } from 'vue'
import { z } from 'zod'
import { fetchSettingAsJson } from '#ui/data/settings/settingRows.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'

const SETTING_KEY = 'shellSidebar.display'

/**
 * A missing or invalid field falls back by itself: { projectSortBy: 'size', showRecents: false }
 * keeps showRecents and sorts by 'none'.
 */
const displaySchema = z.object({
  projectSortBy: z.enum(['none', 'name', 'createdAt']).catch('none'),
  projectSortDir: z.enum(['asc', 'desc']).catch('asc'),
  conversationSortBy: z.enum(['none', 'title', 'createdAt', 'lastActivityAt']).catch('none'),
  conversationSortDir: z.enum(['asc', 'desc']).catch('desc'),
  pinnedFirst: z.boolean().catch(false),
  bookmarkedFirst: z.boolean().catch(false),
  foldersFirst: z.boolean().catch(true),
  showRecents: z.boolean().catch(true),
  showArchive: z.boolean().catch(true),
})
export type TreeDisplay = z.infer<typeof displaySchema>

const defaults = displaySchema.parse({})

/** How the conversation tree is sorted, and what it shows besides the projects. */
export const useTreeDisplayStore = defineStore('treeDisplayStore', () => {
  const settings = useSettingsStore()
  const display = ref<TreeDisplay>(defaults)
  let isRead = false

  async function load(): Promise<void> {
    const stored = await fetchSettingAsJson(SETTING_KEY)
    isRead = stored.isOk
    if (stored.isOk)
      display.value = displaySchema.catch(defaults).parse(stored.value)
  }

  return {
    display,
    /** Not stored: ends with the page. */
    bookmarksOnly: ref(false),
    load,
    async change(changes: Partial<TreeDisplay>): Promise<void> {
      // Settings that could not be read are not replaced, but read again.
      if (!isRead)
        await load()
      // A new object, because `display` starts out wrapping `defaults`, which must stay unchanged
      // as the fallback in load.
      display.value = { ...display.value, ...changes }
      if (isRead)
        await settings.setSettingAsJson(SETTING_KEY, display.value, false)
    },
  }
})
