/*
 * Holds one selection of live contexts per scope in memory and announces its changes on the
 * SYNC_LIVE_CONTEXTS bus. Loading sets the value silently, while the two updaters compare first
 * and pass real differences to one function that stores and then emits. Nothing here listens to
 * the bus.
 */
import type { LiveContextsInfo } from '#ui/data/schema/selections.ts'
import { useEventBus } from '@vueuse/core'
import { ref } from 'vue'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { areIdsEqual, normalizeIds } from './idLists.ts'
import { defineScopedStore } from './scopedStore.ts'

/** The live contexts that a split takes into its requests. */
export const useLiveContextsStore = defineScopedStore((scopeId) => {
  const liveContextsInfo = ref<LiveContextsInfo | null>(null)
  const bus = useEventBus(BUS_MESSAGES.SYNC_LIVE_CONTEXTS)

  function change(info: LiveContextsInfo): void {
    liveContextsInfo.value = info
    // Emitted after the value is set, because listeners run at once and may read this store. The
    // originId lets a listener recognise the sender.
    bus.emit({ liveContextsInfo: info, originId: scopeId })
  }

  return {
    liveContextsInfo,
    loadLiveContextsInfo(info?: LiveContextsInfo | null): void {
      if (info)
        liveContextsInfo.value = info
    },
    updateLiveContexts(liveContexts: { id: string }[] | null): void {
      const ids = normalizeIds(liveContexts?.map(({ id }) => id))
      const info = liveContextsInfo.value
      // Clearing what was never set stays silent: with no info and no ids nothing is emitted.
      if ((info || ids) && !areIdsEqual(info?.liveContextIds, ids ?? []))
        change({ ...info, liveContextIds: ids ?? [] })
    },
    /** Without a mode each live context follows its own. */
    setMode(mode: LiveContextsInfo['mode'] | null): void {
      const info = liveContextsInfo.value
      if ((info || mode) && info?.mode !== (mode ?? undefined))
        change({ liveContextIds: [], ...info, mode: mode ?? undefined })
    },
  }
})
