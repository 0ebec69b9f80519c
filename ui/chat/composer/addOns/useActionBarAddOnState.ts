import type { ComposerAddOn } from '../composerAdditions.ts'
import { createGlobalState } from '@vueuse/core'
import { computed, reactive, readonly, ref } from 'vue'
import { tryParseJson } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { composerAddOns } from '../composerAdditions.ts'

type Well = 'visible' | 'hidden'

const KEYS = SETTINGS_KEYS.ACTION_BAR_ADD_ONS

const defaultsOf = (well: Well) => composerAddOns().filter(({ defaultVisible }) => defaultVisible === (well === 'visible')).map(({ id }) => id)

/** Which add-ons lie in which well, in every split alike. Ids of add-ons that this build lacks keep their place. */
export const useActionBarAddOnState = createGlobalState(() => {
  const settings = useSettingsStore()
  const state = reactive({ visibleAddOns: defaultsOf('visible'), hiddenAddOns: defaultsOf('hidden'), isHiddenWellVisible: false })
  const listOf = (well: Well) => well === 'visible' ? state.visibleAddOns : state.hiddenAddOns
  const isLoaded = ref(false)

  async function saveState(): Promise<void> {
    if (!isLoaded.value)
      return
    // Stores both wells at once, so that an add-on that moved is in exactly one of them.
    await Promise.all([
      settings.setSetting(KEYS.VISIBLE, JSON.stringify(state.visibleAddOns)),
      settings.setSetting(KEYS.HIDDEN, JSON.stringify(state.hiddenAddOns)),
      settings.setSetting(KEYS.HIDDEN_WELL_VISIBLE, state.isHiddenWellVisible ? '1' : '0'),
    ])
  }

  function takeStored(visible: string, hidden: string): void {
    const lists = [tryParseJson(visible), tryParseJson(hidden)]
    if (!lists.every(Array.isArray))
      return logError('Failed to parse saved addon state, using defaults', { visible, hidden })
    const [visibleIds, hiddenIds] = lists as string[][]
    const isNew = (id: string) => !visibleIds!.includes(id) && !hiddenIds!.includes(id)
    state.visibleAddOns = [...visibleIds!, ...defaultsOf('visible').filter(isNew)]
    state.hiddenAddOns = [...hiddenIds!, ...defaultsOf('hidden').filter(isNew)]
  }

  async function initializeState(): Promise<void> {
    const [visible, hidden, isOpen] = await Promise.all([
      settings.findSetting(KEYS.VISIBLE, ''),
      settings.findSetting(KEYS.HIDDEN, ''),
      settings.findSetting(KEYS.HIDDEN_WELL_VISIBLE, '0'),
    ])
    if (visible && hidden)
      takeStored(visible, hidden)
    state.isHiddenWellVisible = isOpen === '1'
    isLoaded.value = true
  }
  const loaded = initializeState()

  /** The add-ons of a well that this build has. Writing the list, as dragging does, keeps the ids of absent add-ons at its end. */
  const metadataOf = (well: Well) => computed({
    get: () => listOf(well).flatMap(id => composerAddOns().find(addOn => addOn.id === id) ?? []),
    set(addOns: ComposerAddOn[]) {
      const known = new Set(composerAddOns().map(({ id }) => id))
      const ids = [...addOns.map(({ id }) => id), ...listOf(well).filter(id => !known.has(id))]
      if (well === 'visible')
        state.visibleAddOns = ids
      else
        state.hiddenAddOns = ids
      void saveState()
    },
  })

  return {
    state,
    isLoaded: readonly(isLoaded),
    visibleAddOnsMetadata: metadataOf('visible'),
    hiddenAddOnsMetadata: metadataOf('hidden'),
    /** Opens the well in which an add-on lies, until the next start. */
    revealAddOn(id: string): void {
      if (state.hiddenAddOns.includes(id))
        state.isHiddenWellVisible = true
    },
    async toggleHiddenWell(): Promise<void> {
      await loaded
      state.isHiddenWellVisible = !state.isHiddenWellVisible
      await settings.setSetting(KEYS.HIDDEN_WELL_VISIBLE, state.isHiddenWellVisible ? '1' : '0')
    },
  }
})
