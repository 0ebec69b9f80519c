import type { FooterEntry } from '#ui/core/room.ts'
import { computed, ref } from 'vue'
import { createOrder } from '#shared/createOrder.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { additions } from '#ui/core/room.ts'
import { fetchSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { fitArrangement, keepUnshown } from './footerArrangement.ts'

const KEYS = {
  visible: 'shellFooterNav.visibleItems',
  hidden: 'shellFooterNav.hiddenItems',
  isHiddenExpanded: 'shellFooterNav.isHiddenExpanded',
} as const
type Well = 'visible' | 'hidden'

/** The areas of the program, in their first order. */
export const railEntries = (): FooterEntry[] => additions('footer').sort((a, b) => a.order - b.order)
const sidebarEntries = () => railEntries().filter(({ sidebarEntry }) => !sidebarEntry)

const isEntryShown = ({ desktopOnly }: FooterEntry): boolean => !desktopOnly || isRunningAsApp

/** Known from one page to the next: rows that come late would take their room from the list above, which would lose its place. */
const wells = ref<Record<Well, string[]>>({ visible: [], hidden: [] })
const isHiddenExpanded = ref(false)

/** The sidebar's list of areas as the user arranged it: a well that always shows, and one that folds away. */
export function useShellFooterNav(entries: FooterEntry[] = sidebarEntries()) {
  const settings = useSettingsStore()
  const knownIds = entries.map(({ id }) => id)
  const shownIds = entries.filter(isEntryShown).map(({ id }) => id)
  const isReady = ref(false)
  const inOrder = createOrder()

  const saveFlag = () => settings.setSetting(KEYS.isHiddenExpanded, isHiddenExpanded.value ? '1' : '0', false)

  /** One save after another, so that the last drag is what stays. */
  function saveWells(): Promise<unknown> {
    const { visible, hidden } = wells.value
    return inOrder(async () => {
      await settings.setSetting(KEYS.visible, JSON.stringify(visible), false)
      await settings.setSetting(KEYS.hidden, JSON.stringify(hidden), false)
    })
  }

  async function load(): Promise<void> {
    const stored = Result.all(await Promise.all([KEYS.visible, KEYS.hidden, KEYS.isHiddenExpanded].map(key => fetchSettingValueByKey(key))))
    if (stored.isErr) {
      // Stays unready: an arrangement that could not be read must not be replaced.
      wells.value = { visible: knownIds, hidden: [] }
      return logWarn('The arrangement of the areas could not be read', stored.error)
    }
    const [visible, hidden, flag] = stored.value
    try {
      if (visible && hidden) {
        wells.value = fitArrangement({ visible: JSON.parse(visible), hidden: JSON.parse(hidden) }, knownIds)
        isHiddenExpanded.value = flag === '1'
        isReady.value = true
        await saveWells()
        return
      }
    }
    catch (error) {
      logWarn('Failed to parse shell footer nav state, using defaults', error)
    }
    wells.value = { visible: knownIds, hidden: [] }
    isHiddenExpanded.value = false
    isReady.value = true
    await Promise.all([saveWells(), saveFlag()])
  }

  const listOf = (well: Well) => computed({
    get: () => wells.value[well].flatMap(id => entries.find(entry => entry.id === id && isEntryShown(entry)) ?? []),
    set(dragged: FooterEntry[]) {
      wells.value = { ...wells.value, [well]: keepUnshown(dragged.map(({ id }) => id), wells.value[well], shownIds) }
      if (isReady.value)
        void saveWells()
    },
  })

  return {
    visibleItems: listOf('visible'),
    hiddenItems: listOf('hidden'),
    isHiddenExpanded,
    /** With a single entry there is nothing to arrange. */
    canArrange: shownIds.length > 1,
    load,
    async toggleHiddenExpanded(): Promise<void> {
      isHiddenExpanded.value = !isHiddenExpanded.value
      await saveFlag()
    },
  }
}
