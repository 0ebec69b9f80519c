import { defineStore } from 'pinia'
import { computed, shallowRef } from 'vue'
import { z } from 'zod'
import { once } from '#shared/once.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'

const stickyPrompt = z.object({
  payload: z.object({ prompt: z.string() }),
  isEnabled: z.boolean(),
  /** The split that set it. */
  originator: z.string().optional(),
  /** Only the originator shows it. */
  originatorOnly: z.boolean().optional(),
})

export type StickyPrompt = z.infer<typeof stickyPrompt>

/** A text that stands before every prompt while it is pinned. There is one for the whole program. */
export const useStickyPromptStore = defineStore('stickyPromptStore', () => {
  const settings = useSettingsStore()
  const stored = shallowRef<StickyPrompt>()

  async function load(): Promise<void> {
    const found = await settings.findSettingAsJson<unknown>(SETTINGS_KEYS.STICKY_PROMPT_PAYLOAD, null)
    stored.value ??= stickyPrompt.safeParse(found).data ?? { payload: { prompt: '' }, isEnabled: false }
  }

  return {
    stickyPromptPayload: computed(() => stored.value),
    ensureLoaded: once(load),
    async setStickyPromptPayload(payload: StickyPrompt): Promise<void> {
      const checked = stickyPrompt.safeParse(payload)
      if (!checked.success)
        throw new Error('Invalid sticky prompt payload')
      stored.value = checked.data
      await settings.setSettingAsJson(SETTINGS_KEYS.STICKY_PROMPT_PAYLOAD, checked.data)
    },
  }
})
