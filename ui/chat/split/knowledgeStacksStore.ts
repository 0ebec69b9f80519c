/*
 * Keeps the knowledge stacks chosen for one split and tells others about changes over the bus.
 * Loading sets a record as it is and emits nothing; updating merges into the present record and
 * emits the result with the split's id as its origin.
 */
import type { KnowledgeStacksInfo } from '#ui/data/schema/selections.ts'
import type { KnowledgeStackQuerySettings } from './knowledgeStacksInfo.ts'
import { useEventBus } from '@vueuse/core'
import { ref } from 'vue'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { normalizeIds } from './idLists.ts'
import { comparableKnowledgeStacksInfo, CUSTOM_QUERY_DEFAULTS, hasKnowledgeStackQuerySettings, QUERY_FIELDS, resolveKnowledgeStacksQuerySettingsMode } from './knowledgeStacksInfo.ts'
import { defineScopedStore } from './scopedStore.ts'

/** The knowledge stacks that a split searches, and how. */
export const useKnowledgeStacksStore = defineScopedStore((scopeId) => {
  const knowledgeStacksInfo = ref<KnowledgeStacksInfo | null>(null)
  const bus = useEventBus(BUS_MESSAGES.SYNC_KNOWLEDGE_STACKS)

  function updateKnowledgeStacksInfo({ knowledgeStacks, settings = {} }: { knowledgeStacks?: { id: string }[] | null, settings?: KnowledgeStackQuerySettings }): void {
    const current = knowledgeStacksInfo.value
    // Without a list the chosen stacks stay; an empty list removes them.
    const knowledgeStackIds = normalizeIds(knowledgeStacks ? knowledgeStacks.map(({ id }) => id) : current?.knowledgeStackIds) ?? []
    // A given mode wins. Query settings alone switch to 'custom', while choosing stacks keeps the
    // present mode.
    const querySettingsMode = settings.querySettingsMode
      ?? (!knowledgeStacks && hasKnowledgeStackQuerySettings(settings) ? 'custom' : resolveKnowledgeStacksQuerySettingsMode(current))
    // Given value, then present one, then default: numberOfChunks stays 8 if it was 8 and is
    // otherwise 15. A given 0 or false counts as a value.
    const queryValues = Object.fromEntries(QUERY_FIELDS.map(field => [field, settings[field] ?? current?.[field] ?? ({ promptPrefix: undefined, ...CUSTOM_QUERY_DEFAULTS })[field]]))
    const next: KnowledgeStacksInfo = { knowledgeStackIds, querySettingsMode, ...querySettingsMode === 'custom' && queryValues }
    // An update that changes nothing emits nothing.
    if (JSON.stringify(comparableKnowledgeStacksInfo(next)) === JSON.stringify(comparableKnowledgeStacksInfo(current)))
      return
    knowledgeStacksInfo.value = next
    bus.emit({ knowledgeStacksInfo: next, originId: scopeId })
  }

  return {
    knowledgeStacksInfo,
    loadKnowledgeStacksInfo(info?: KnowledgeStacksInfo | null): void {
      knowledgeStacksInfo.value = info ?? null
    },
    updateKnowledgeStacksInfo,
  }
})
