/*
 * Gives the live context part of a split's choices and changes it through them, keeping no copy of
 * its own. A changed value is stored by the choices, announced to neighbours in sync and read back
 * through the computed value.
 */
import type { LiveContextsInfo } from '#ui/data/schema/selections.ts'
import { computed } from 'vue'
import { areIdsEqual, normalizeIds } from './idLists.ts'
import { defineScopedStore } from './scopedStore.ts'
import { useSplitChoices } from './splitChoices.ts'

/** The live contexts that a split takes into its requests. */
export const useSplitLiveContextsStore = defineScopedStore((scopeId) => {
  const choices = useSplitChoices(scopeId)
  const liveContextsInfo = computed(() => choices.chosen.liveContextsInfo)

  return {
    liveContextsInfo,
    updateLiveContexts(liveContexts: { id: string }[] | null): void {
      const ids = normalizeIds(liveContexts?.map(({ id }) => id))
      const info = liveContextsInfo.value
      // Null clears the ids but keeps the mode, as the rest of the info is spread in first.
      if ((info || ids) && !areIdsEqual(info?.liveContextIds, ids ?? []))
        void choices.choose('liveContextsInfo', { ...info, liveContextIds: ids ?? [] })
    },
    /** Without a mode each live context follows its own. */
    setMode(mode: LiveContextsInfo['mode'] | null): void {
      const info = liveContextsInfo.value
      // Null and a missing mode count as the same, so resetting an unset mode stores nothing.
      if ((info || mode) && info?.mode !== (mode ?? undefined))
        void choices.choose('liveContextsInfo', { liveContextIds: [], ...info, mode: mode ?? undefined })
    },
  }
})
