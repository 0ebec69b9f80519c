/*
 * Gives a split's knowledge stack choice as a computed value and merges partial updates into it.
 * An update may bring stacks, settings or both; what it leaves out is taken from the current
 * choice. The result goes to the split's choices, which store it and tell the neighbours.
 */
import type { KnowledgeStacksInfo } from '#ui/data/schema/selections.ts'
import type { SplitQuerySettings } from './knowledgeStacksInfo.ts'
import { computed } from 'vue'
import { normalizeIds } from './idLists.ts'
import { comparableKnowledgeStacksInfo, CUSTOM_QUERY_DEFAULTS, hasKnowledgeStackQuerySettings, QUERY_FIELDS, resolveKnowledgeStacksQuerySettingsMode } from './knowledgeStacksInfo.ts'
import { defineScopedStore } from './scopedStore.ts'
import { useSplitChoices } from './splitChoices.ts'

/** The knowledge stacks that a split searches, and how. */
export const useSplitKnowledgeStacksStore = defineScopedStore((scopeId) => {
  const choices = useSplitChoices(scopeId)
  const knowledgeStacksInfo = computed(() => choices.chosen.knowledgeStacksInfo)

  function updateKnowledgeStacksInfo({ knowledgeStacks, settings = {} }: { knowledgeStacks?: { id: string }[] | null, settings?: SplitQuerySettings }): void {
    const current = knowledgeStacksInfo.value
    // Null or missing stacks keep the current ids; only an empty list clears them.
    const knowledgeStackIds = normalizeIds(knowledgeStacks ? knowledgeStacks.map(({ id }) => id) : current?.knowledgeStackIds) ?? []
    // An explicit mode wins. Otherwise query settings that come without stacks switch to 'custom',
    // and anything else keeps the mode resolved from the current choice.
    const querySettingsMode = settings.querySettingsMode
      ?? (!knowledgeStacks && hasKnowledgeStackQuerySettings(settings) ? 'custom' : resolveKnowledgeStacksQuerySettingsMode(current))
    // Each field falls back from the new setting to the current one, then to the default.
    const queryValues = Object.fromEntries(
      QUERY_FIELDS.map(field => [field, settings[field] ?? current?.[field] ?? ({ promptPrefix: undefined, ...CUSTOM_QUERY_DEFAULTS })[field]]),
    )
    // Outside 'custom' the query values are dropped, not kept for later.
    const next: KnowledgeStacksInfo = { knowledgeStackIds, querySettingsMode, ...querySettingsMode === 'custom' && queryValues }
    if (JSON.stringify(comparableKnowledgeStacksInfo(next)) !== JSON.stringify(comparableKnowledgeStacksInfo(current)))
      void choices.choose('knowledgeStacksInfo', next)
  }

  return {
    knowledgeStacksInfo,
    updateKnowledgeStacksInfo,
  }
})
