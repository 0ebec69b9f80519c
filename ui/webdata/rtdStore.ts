import type { SearchInfo } from './searchInfo.ts'
import { computed, watch } from 'vue'
import { defineScopedStore } from '#ui/chat/split/scopedStore.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { useSearchDefaultsStore } from './searchDefaultsStore.ts'

/** How one split, or a form under an id of its own, searches the web. */
export const useRTDStore = defineScopedStore((splitId) => {
  const choices = useSplitChoices(splitId)
  const defaults = useSearchDefaultsStore()
  void defaults.ensureLoaded()
  const rtdInfo = computed(() => (choices.chosen.rtdInfo ?? defaults.rtdInfo) as SearchInfo)

  // A split that searches keeps its own settings; one that does not takes the new default.
  watch(() => defaults.changes, () => choices.chosen.rtdInfo?.isEnabled === false && void choices.load('rtdInfo', null))

  async function saveRTDInfo(changes: Partial<SearchInfo>): Promise<void> {
    await Promise.all([defaults.ensureLoaded(), choices.untilLoaded()])
    const next = { ...rtdInfo.value, ...changes, isDefaultConfigured: true }
    if (JSON.stringify(next) !== JSON.stringify(choices.chosen.rtdInfo))
      await choices.choose('rtdInfo', next)
  }

  return {
    rtdInfo,
    ensureLoaded: defaults.ensureLoaded,
    /** Also tells the splits in sync. */
    saveRTDInfo,
    toggleEnabled: () => saveRTDInfo({ isEnabled: !rtdInfo.value.isEnabled }),
  }
})
